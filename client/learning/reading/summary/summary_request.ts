import { useEffect, useState } from "react";
import { type AiCallError, makeAiCallError, silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isRefusal, spaceAfterFormulas, tidySummary } from "./text/summary_markdown.ts";

export type LearnSummaryVariant = "compact" | "detailed";

interface SummaryRequest {
  source: ZibObject;
  /** Without the lines that name pages. */
  outline: string;
  summaryVariant: LearnSummaryVariant;
}

const requestOf = ({ source, outline, summaryVariant }: SummaryRequest, languageSpec: string) => ({
  promptName: "learn_page_create_summary_to_read_from_outline_v2",
  promptVersion: 1,
  modelType: summaryVariant === "compact" ? "compact" : "default",
  args: { outline, languageSpec },
  about: [source] as const,
  // The page shows the failure in the text's place.
  errorHandlers: silentAiErrors,
});

export interface WrittenSummary {
  /** So far, and only of this request: nothing that was on screen for another one. */
  text: string;
  done: boolean;
  error?: AiCallError;
  askAgain(): void;
}

/** The summary of a section, while it is being written. */
export function useLearnSummaryFromOutline(
  request: SummaryRequest & { shouldRun: boolean; dontReadCache: boolean; onSuccess?(): void },
): WrittenSummary {
  const { outline, shouldRun, summaryVariant, dontReadCache, onSuccess } = request;
  const languageSpec = useReactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage(), [], "languageSpec");
  // A request that is taken back for a moment is made anew.
  const [isTakenBack, setTakenBack] = useState(false);
  useEffect(() => {
    if (isTakenBack) setTakenBack(false);
  }, [isTakenBack]);
  // The answer that was refused is remembered too.
  const [isAskedAgain, setAskedAgain] = useState(false);
  // Who compares the short text with the long one waits once for each.
  const [finished, setFinished] = useState<ReadonlyMap<string, string>>(new Map());
  const key = JSON.stringify([summaryVariant, outline, languageSpec]);
  const kept = finished.get(key);
  const { text, done, error } = useAIPromptStream({
    ...requestOf(request, languageSpec),
    shouldRun: shouldRun && outline !== "" && !isTakenBack && kept === undefined,
    dontReadCache: dontReadCache || isAskedAgain,
    waitForConnectionBeforeRetry: true,
    onSuccess,
  });
  useEffect(() => {
    if (!done || error || !text || isRefusal(text, outline)) return;
    setFinished((before) => new Map(before).set(key, text));
    setAskedAgain(false);
  }, [done, error, text, key, outline]);
  const askAgain = () => {
    setAskedAgain(true);
    setTakenBack(true);
  };
  if (kept !== undefined) return { text: spaceAfterFormulas(tidySummary(kept)), done: true, askAgain };
  // It has been read already, and stays.
  const refused = done && !error && isRefusal(text, outline) ? makeAiCallError("unknown", "No summary") : error;
  return { text: spaceAfterFormulas(tidySummary(text)), done, error: refused, askAgain };
}
