/*
 * Collects the rules that count for a source and hands them to a quiz in two forms: a text for the
 * prompt, and a check of finished questions. Both come from one reading of the rules, so later
 * changes need a new call.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { CourseRulesForQuiz } from "#client/ui/registries/course_scope.ts";
import { resolveCourseScope, rulesInForce } from "./course_scope.ts";
import { matchCourseScopeRules } from "./scope_matching.ts";
import { toMatchedRule } from "./use_scope_matches.ts";

/** More the request for a quiz does not take. */
const MOST_RULES = 30;
const LONGEST_PROMPT = 4000;

/** Those that are nearest to the source come first. */
export async function getCourseRulesForQuiz(source: ZibObject): Promise<CourseRulesForQuiz> {
  const scope = await resolveCourseScope(source);
  const rules = Tracker.nonreactive(() => rulesInForce(scope))
    .map(toMatchedRule)
    .slice(0, MOST_RULES);
  const matchTexts = rules.map(({ text }) => text);
  let promptText = matchTexts.length > 0 ? "The course does not ask for this:" : "";
  for (const text of matchTexts) {
    const line = `\n- ${text}`;
    // A line that doesn't fit is passed over, and a shorter one after it may still get in. The
    // check uses the rule either way.
    if (promptText.length + line.length <= LONGEST_PROMPT) promptText += line;
  }
  return {
    promptText,
    matchTexts,
    // A check that fails counts as no match, so the question stays.
    check: (questions) =>
      Promise.all(
        questions.map(
          async (question) => (await matchCourseScopeRules(question, rules, [source]).catch(() => [])).length > 0,
        ),
      ),
  };
}
