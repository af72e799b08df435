import { runAIDecisionCallAsync } from "#client/ai_calls/calls/decisions.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { Semaphore } from "#client/runtime/waiting/some_at_once.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import type { AskedQuestion } from "#client/ui/registries/course_scope.ts";
import { categoriesToOffer } from "./scope_categories.ts";

export interface MatchedRule {
  text: string;
  sourceQuestion: string;
}

const ENOUGH = 0.75;
/** A list of questions and one of rules multiply. */
const calls = new Semaphore(6);

/** For the life of the page. */
const categoriesByQuestion = new PromiseMap<string, string[]>();
const matchesByQuestion = new PromiseMap<string, number[]>();

export function suggestCourseScopeCategories(
  args: AskedQuestion & { courseName: string },
  about: AboutNotes,
): Promise<string[]> {
  return categoriesByQuestion.getOrAsk(JSON.stringify(args), async () => {
    const call = { promptName: "course_scope_categories", feature: AiFeature.LearnPDF, args, about };
    return categoriesToOffer((await runAIDecisionCallAsync(call)).answers);
  });
}

/**
 * Which of the rules cover the question. The one that was made from it does without AI, and counts also when the others can't be asked.
 * Rejects when nothing is known.
 */
export function matchCourseScopeRules(
  { answer, question }: AskedQuestion,
  rules: readonly MatchedRule[],
  about: AboutNotes,
): Promise<number[]> {
  const key = JSON.stringify([question, answer, rules]);
  return matchesByQuestion.getOrAsk(key, async () => {
    const covers = ({ sourceQuestion, text }: MatchedRule): boolean | Promise<boolean> => {
      if (sourceQuestion.trim() === question.trim()) return true;
      const args = { question, answer, rule: text, ruleSourceQuestion: sourceQuestion };
      const call = { promptName: "course_scope_rule_match", feature: AiFeature.LearnPDF, args, about };
      return calls.run(async () => ((await runAIDecisionCallAsync(call)).answers.covered?.noul ?? 0) >= ENOUGH);
    };
    const results = await Promise.allSettled(rules.map(covers));
    const found = results.flatMap((result, index) => (result.status === "fulfilled" && result.value ? index : []));
    const failure = results.find((result) => result.status === "rejected");
    if (failure && found.length === 0) throw failure.reason;
    // Something may be missing: it is asked again next time.
    if (failure) matchesByQuestion.delete(key);
    return found;
  });
}
