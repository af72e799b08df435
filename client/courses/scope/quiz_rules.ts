import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { resolveCourseScope, rulesInForce } from "./course_scope.ts";
import { type AskedQuestion, matchCourseScopeRules } from "./scope_matching.ts";
import { toMatchedRule } from "./use_scope_matches.ts";

/** What whoever writes a quiz about a source has to leave out. */
export async function getCourseRulesForQuiz(source: ZibObject) {
  const scope = await resolveCourseScope(source);
  const rules = Tracker.nonreactive(() => rulesInForce(scope)).map(toMatchedRule);
  const texts = rules.map(({ text }) => text);
  return {
    promptText:
      texts.length > 0 ? `The course does not ask for this:\n${texts.map((text) => `- ${text}`).join("\n")}` : "",
    matchTexts: texts,
    /** For each question, whether a rule covers it. One that can't be checked stays. */
    check: (questions: readonly AskedQuestion[]): Promise<boolean[]> =>
      Promise.all(
        questions.map(
          async (question) => (await matchCourseScopeRules(question, rules, [source]).catch(() => [])).length > 0,
        ),
      ),
  };
}
