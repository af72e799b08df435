import { useEffect, useState } from "react";
import { z } from "zod";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { CardItem } from "../../queue_items.ts";

/** What the backend is told of a card that is forgotten again and again. */
export interface LeechRewriteInput extends Record<string, unknown> {
  /** The names of what the card stands in. */
  context: string;
  question: string;
  answer: string;
  kind: string;
}

const leechRewrite = z.object({
  diagnosis: z.string(),
  tip: z.string(),
  question: z.string().trim().min(1),
  answer: z.string().trim().min(1),
});
export type LeechRewrite = z.infer<typeof leechRewrite>;

export type LeechRewriteState =
  | { status: "off" }
  | { status: "loading" }
  | { status: "done"; output: LeechRewrite }
  | { status: "error"; message: string };

/** Names that are still loading, and several lines that are written one after the other, make one request. */
const SETTLING_MS = 300;

/** Asks anew whenever the input differs. Without one nothing is asked. */
export function useLeechCardRewrite(input: LeechRewriteInput | undefined, item: CardItem): LeechRewriteState {
  const key = JSON.stringify(input);
  const [shown, setShown] = useState<{ key?: string; state: LeechRewriteState }>({ state: { status: "off" } });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says all of the input
  useEffect(() => {
    if (!input) return;
    const stop = new AbortController();
    void runLeechRewrite(input, item, stop.signal).then((state) => {
      if (!stop.signal.aborted) setShown({ key, state });
    });
    return () => stop.abort();
  }, [key, item]);
  if (!input) return { status: "off" };
  return shown.key === key ? shown.state : { status: "loading" };
}

async function runLeechRewrite(
  input: LeechRewriteInput,
  { card, q }: CardItem,
  signal: AbortSignal,
): Promise<LeechRewriteState> {
  try {
    await sleep(SETTLING_MS, signal);
    const { PromptPipelineRunConnection } = await import("#client/ai_calls/runs/run_connection.ts");
    // What makes a note private may stand far above it, and is looked for in memory only.
    await q.getAncestorsAsync();
    signal.throwIfAborted();
    const run = new PromptPipelineRunConnection("leech-card-rewrite", {
      input: { ...input, history: historyOf(card.refind({ reactive: false }) ?? card) },
      about: [q],
    });
    signal.addEventListener("abort", () => run.stop());
    const { data, success } = leechRewrite.safeParse(await run.runUntilDone());
    if (success) return { status: "done", output: data };
    return { status: "error", message: translate("The suggestion for this card was empty.") };
  } catch (error) {
    const message = error instanceof Error && error.message;
    return { status: "error", message: message || translate("The server did not say what went wrong.") };
  }
}

/** Of each answer: how many days after the one before. */
function historyOf({ history }: CardItem["card"]): { score: number; days: number }[] {
  const answers = history.filter(({ score }) => isGradeScore(score));
  return answers.map(({ date, score }, i) => {
    const days = i > 0 ? (date - answers[i - 1]!.date) / 86_400_000 : 0;
    return { score, days: Math.round(days * 10) / 10 };
  });
}
