import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { Semaphore } from "#client/runtime/waiting/some_at_once.ts";
import { mayLearnWithAi, runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";

/** Cases begin alike: cut to a line, nobody could tell one from the next. */
const LONG_QUESTION = 160;
const calls = new Semaphore(3);

const summaries = new PromiseMap<string, string | undefined>();

/** A few words for a long question. Nothing for others, and when none could be had. */
export function summarizeQuestion(source: ZibObject, question: string): Promise<string | undefined> {
  if (question.length < LONG_QUESTION) return Promise.resolve(undefined);
  const summary = summaries.getOrAsk(question, () => ask(source, question));
  return summary.catch(() => undefined);
}

async function ask(source: ZibObject, question: string): Promise<string | undefined> {
  if (!(await mayLearnWithAi(source))) return undefined;
  return calls.run(async () => {
    const { output } = await runLearningPrompt(source, {
      promptName: "summarize_question",
      promptVersion: 1,
      args: { question, languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()) },
    });
    return output.trim().split("\n")[0] || undefined;
  });
}
