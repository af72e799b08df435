import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type SavedStudyDeck, savedStudyDecks } from "../../needs.ts";
import { useAsked } from "./enrichments/use_asked.ts";
import { type LearnSummaryVariant, useLearnSummaryFromOutline, type WrittenSummary } from "./summary_request.ts";

interface Options {
  source: ZibObject;
  outline: string;
  summaryVariant: LearnSummaryVariant;
  mayAsk: boolean;
  dontReadCache: boolean;
  onSuccess(): void;
}

export interface SummaryToRead extends WrittenSummary {
  /** A person has written it. */
  isAuthored: boolean;
  deck?: SavedStudyDeck;
}

/** The text of the summary: that of its author for a study deck which somebody else has made, else that of a model. */
export function useWrittenSummary({ source, mayAsk, ...request }: Options): SummaryToRead {
  const isAuthored = savedStudyDecks().isOne(source);
  const byModel = useLearnSummaryFromOutline({ source, ...request, shouldRun: mayAsk && !isAuthored });
  const { answer, error, askAgain } = useAsked(
    "Summary study deck load failed",
    isAuthored ? source._id : undefined,
    async () => ({ deck: await savedStudyDecks().fetch(source) }),
  );
  if (!isAuthored) return { ...byModel, isAuthored };
  const text = answer?.deck?.summary.trim() ?? "";
  return { text, done: answer !== undefined || error !== undefined, askAgain, isAuthored, deck: answer?.deck };
}
