import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { mayLearnWithAi, runLearningPrompt } from "../../pipeline/learning_prompt.ts";

/** Cases begin alike: cut to a line, nobody could tell one from the next. */
const LONG_QUESTION = 160;
const CALLS_AT_ONCE = 3;

const summaries = new Map<string, Promise<string | undefined>>();

/** A few words for a long question. Nothing for others, and when none could be had. */
export function summarizeQuestion(source: ZibObject, question: string): Promise<string | undefined> {
  if (question.length < LONG_QUESTION) return Promise.resolve(undefined);
  let summary = summaries.get(question);
  if (!summary) {
    summary = ask(source, question, summaries.size % CALLS_AT_ONCE).catch(() => {
      summaries.delete(question);
      return undefined;
    });
    summaries.set(question, summary);
  }
  return summary;
}

async function ask(source: ZibObject, question: string, turn: number): Promise<string | undefined> {
  if (!(await mayLearnWithAi(source))) return undefined;
  return withLock(`summarizeQuestion${turn}`, async () => {
    const { output } = await runLearningPrompt(source, {
      promptName: "summarize_question",
      promptVersion: 1,
      args: { question, languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()) },
    });
    return output.trim().split("\n")[0] || undefined;
  });
}
