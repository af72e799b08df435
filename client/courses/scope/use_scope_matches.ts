/*
 * Matches the questions of a lesson or quiz against the rules in force and sorts the hits into
 * those to skip at once and those to offer for skipping. Rules and fields are turned into one
 * text, which starts a new round of checks when it changes. Each answer is added as it arrives,
 * and answers of an older round are dropped.
 */
import { useEffect, useMemo, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { AskedField, CourseScopeRule, ScopeFieldMatches } from "#client/ui/registries/course_scope.ts";
import { type CourseScope, rulesInForce } from "./course_scope.ts";
import { courseScopeCategories } from "./scope_categories.ts";
import { type MatchedRule, matchCourseScopeRules } from "./scope_matching.ts";

interface ScopeMatchOptions {
  scope: CourseScope | undefined;
  fields: readonly AskedField[];
  lessonKey?: string;
  enabled: boolean;
}

/** Which questions of a lesson or quiz the course does not ask for. */
export function useCourseScopeFieldMatches({
  enabled,
  fields,
  lessonKey,
  scope,
}: ScopeMatchOptions): ScopeFieldMatches {
  const rules = useReactive(() => (scope && enabled ? rulesInForce(scope) : []), [scope, enabled], "scopeRules");
  // A string compares by its content, so new arrays with the same rules and fields don't start the
  // checks again.
  const request = JSON.stringify({
    rules: rules.map(toMatchedRule),
    fields: fields.map(({ answer, id, question }) => ({ id, question, answer })),
  });
  // Keeps the request beside its matches, to tell whether they still belong to the current rules.
  const [found, setFound] = useState({ request, matches: new Map<string, readonly number[]>() });
  useEffect(() => {
    setFound({ request, matches: new Map() });
    const asked: { rules: MatchedRule[]; fields: ScopeMatchOptions["fields"] } = JSON.parse(request);
    const source = getZibCollection(currentKnowledgeBaseId()).findOne(scope?.ruleZibIds[0], { reactive: false });
    let isWanted = asked.rules.length > 0 && source !== undefined;
    for (const field of isWanted ? asked.fields : []) {
      if (!field.question.trim()) continue;
      // Not awaited, so one slow or failing question doesn't hold up the others.
      matchCourseScopeRules(field, asked.rules, [source!]).then(
        (indexes) => {
          if (!isWanted || indexes.length === 0) return;
          // A copy of the map, since React ignores a state that is still the same object.
          setFound(({ matches }) => ({ request, matches: new Map(matches).set(field.id, indexes) }));
        },
        (error) => console.error("Course scope rule check failed", error),
      );
    }
    return () => {
      isWanted = false;
    };
  }, [request, scope]);
  // Matches are positions in the list of rules. In the render after a change the old ones would
  // point at wrong rules, so they count as none.
  return useMemo(
    () => sortMatches(found.request === request ? found.matches : new Map(), rules, lessonKey),
    [found, request, rules, lessonKey],
  );
}

function sortMatches(
  matches: ReadonlyMap<string, readonly number[]>,
  rules: readonly CourseScopeRule[],
  lessonKey: string | undefined,
): ScopeFieldMatches {
  const autoSkipIds = new Set<string>();
  const lessonRuleByFieldId = new Map<string, CourseScopeRule>();
  for (const [id, indexes] of matches) {
    const matched = indexes.flatMap((index) => rules[index] ?? []);
    const isOfLesson = (rule: CourseScopeRule) => lessonKey !== undefined && rule.lessonKey === lessonKey;
    // One matching rule from outside this lesson is enough to skip the question. If all come from
    // this lesson, the first is kept for an offer.
    if (!matched.every(isOfLesson)) autoSkipIds.add(id);
    else if (matched[0]) lessonRuleByFieldId.set(id, matched[0]);
  }
  return { autoSkipIds, lessonRuleByFieldId };
}

export function toMatchedRule({ categoryId, sourceQuestion, text }: CourseScopeRule): MatchedRule {
  // With the category "dates" the check gets "Questions that ask for dates or years". Without a
  // known category it gets the rule's own text.
  const category = courseScopeCategories().find(({ id }) => id === categoryId);
  return { text: category?.description ?? text, sourceQuestion: sourceQuestion ?? "" };
}
