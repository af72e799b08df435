/*
 * Lets a student skip a question that the course does not ask for, and save a rule so that similar
 * ones are skipped later. The menu asks for fitting categories when it opens, and choosing one
 * stores a rule, skips the question and shows a message with an undo. The second component draws
 * nothing: it matches the fields of a running test against the saved rules and passes over those
 * that are covered. Both first look up the scope of the source.
 */
import { type ReactElement, useEffect, useState } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { SkipIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type {
  CourseScopeMatchesProps,
  CourseScopeMenuProps,
  CourseScopeRule,
} from "#client/ui/registries/course_scope.ts";
import { addCourseScopeRule, type CourseScope, resolveCourseScope } from "./course_scope.ts";
import { courseScopeCategories } from "./scope_categories.ts";
import { suggestCourseScopeCategories } from "./scope_matching.ts";
import { useCourseScopeFieldMatches } from "./use_scope_matches.ts";

/** "Don’t need to know this for my course": skips a question, and those like it from now on. */
export function CourseScopeMenu({ compact, sourceId, ...asked }: CourseScopeMenuProps): ReactElement | null {
  const scope = useCourseScope(sourceId);
  const [categoryIds, setCategoryIds] = useState<readonly string[]>([]);
  // Stands after the hooks, because React needs the same hooks in each render.
  if (!scope) return null;
  const {
    answer,
    lessonKey,
    onRuleSaved,
    onSkip,
    question,
    ruleSource,
    tellSaved = showSaved(scope, lessonKey !== undefined),
  } = asked;
  // Runs when the menu opens, so questions whose menu stays closed cost no AI call.
  const suggest = async () => {
    const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
    const args = { question, answer, courseName: scope.courseName };
    // Without AI only this one question can be skipped.
    if (source) setCategoryIds(await suggestCourseScopeCategories(args, [source]).catch(() => []));
  };
  // The label is saved as the text of the rule, but matching uses the description of the category
  // as long as its id is known.
  const save = (categoryId: string, label: string) => {
    const rule: CourseScopeRule = { categoryId, text: label, sourceQuestion: question, lessonKey, source: ruleSource };
    const undo = addCourseScopeRule(scope, rule);
    onSkip();
    onRuleSaved?.(rule);
    tellSaved({ scopeName: scope.courseName, rule: label, undo });
  };
  // Filtering the full list gives the entries its fixed order, not that of their probability.
  const categories = courseScopeCategories().filter(({ id }) => categoryIds.includes(id));
  // The plain skip is there from the start, so the menu is usable while the suggestions are still
  // loading or when they fail.
  const options: MenuEntry[] = [
    ...categories.map(({ id, label }) => ({ label, action: () => save(id, label) })),
    ...(categories.length > 0 ? (["divider"] as const) : []),
    { label: translate("Just skip this question"), action: onSkip },
  ];
  const label = translate("Don’t need to know this for my course");
  return (
    <Menu options={options} onOpen={() => void suggest()}>
      {compact ? (
        <IconButton icon={SkipIcon} label={label} />
      ) : (
        <Button kind="quiet" size="small" startEnhancer={SkipIcon}>
          {label}
        </Button>
      )}
    </Menu>
  );
}

/**
 * Takes the scope first and the saved rule later, so the result fits where a caller may pass a
 * tellSaved of its own.
 */
const showSaved =
  ({ kind }: CourseScope, isInLesson: boolean): NonNullable<CourseScopeMenuProps["tellSaved"]> =>
  ({ rule, scopeName, undo }) => {
    const consequence = {
      course: translate("Lessons in this course won’t ask about: {{rule}}", { rule }),
      folder: translate("Lessons in this folder won’t ask about: {{rule}}", { rule }),
      pdf: translate("Lessons from this source won’t ask about: {{rule}}", { rule }),
    }[kind];
    // Outside a lesson the last entry is false, and the filter below drops it.
    const lines = [
      translate("Saved to {{scope}}", { scope: scopeName }),
      consequence,
      isInLesson && translate("Matching questions later in this lesson will offer to skip."),
    ];
    const run = trackClick("activity", "CourseScopeMenu", "onClick:control", undo);
    toast.success(lines.filter(Boolean).join("\n"), { action: { label: translate("Undo"), run } });
  };

/** Nothing until it is known. */
function useCourseScope(sourceId: string): CourseScope | undefined {
  return useAsync(async () => {
    // A failed lookup ends like an unknown source: without a scope the menu is not drawn and no
    // rules are matched.
    try {
      const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
      return source && (await resolveCourseScope(source));
    } catch (error) {
      console.error("Loading the quiz course scope failed", error);
      return undefined;
    }
  }, [sourceId]);
}

/** Draws nothing: skips the questions that the course does not ask for, and tells of them. */
export function CourseScopeMatches(props: CourseScopeMatchesProps): null {
  const { enabled, fields, lessonKey, onAutoSkip, onMatches, sourceId, test } = props;
  const scope = useCourseScope(sourceId);
  const matches = useCourseScopeFieldMatches({ scope, fields, lessonKey, enabled });
  useEffect(() => onMatches?.(matches), [matches, onMatches]);
  // Without a dependency list this runs after every render, and so sees whichever field is active
  // by then.
  useEffect(() => {
    // A field that already has a result is left alone, so an answer is not replaced by a skip.
    const fieldId = test?.phase === "testing" && !test.activeResult && test.activeField?.id;
    if (!fieldId || !enabled || !matches.autoSkipIds.has(fieldId)) return;
    // An empty answer marked as skipped is recorded before the test moves on, while this field is
    // still the active one.
    test.recordResult(fieldId, { studentAnswer: "", skipped: true });
    test.next();
    onAutoSkip?.(fieldId);
  });
  return null;
}
