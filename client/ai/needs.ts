import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { AiFeature } from "#client/settings/ai_features.ts";
import { service } from "#libs/shared/service.ts";

/** So far, or at its end. */
export interface SourceSummary {
  outline: string;
  headers?: readonly string[];
  /** Of a finished one. */
  language?: string;
  outputTokens?: number;
  maxOutputTokens?: number;
}

/** A document, video or recording that somebody learns from. `hash` names the text that its kept summary was made of. */
export interface SummarisedSource {
  zib: ZibObject;
  cachedHash?: string | number;
  /** Somebody has asked for the summary. */
  isRequested: boolean;
  isRecording: boolean;
  /** The switched-off feature without which it gets none. */
  disabledFeature?: AiFeature;
}

export interface SourceSentences {
  sentencesByNumber: readonly string[];
  textWithSentenceNumbers: string;
}

/** Summaries of whole sources, written and kept by learning. */
// Filled in client/learning/reading/source_summary/provide_source_summary.ts
export const sourceSummaries = service<{
  /** The source that is open. Reactive. */
  openSource(): SummarisedSource | undefined;
  request(sourceId: string): void;
  /** Whether it gets a summary without being asked for. */
  shouldGenerate(source: ZibObject): Promise<boolean>;
  /** `areCited`: by a summary, which counts them in the text as a model has repaired it. Else it is as the source has it. */
  sentencesOf(source: ZibObject, options?: { areCited: boolean }): Promise<SourceSentences>;
  /**
   * Writes it, or takes the one that is kept. A failure rejects with an error whose `code` says what was wrong. Answers the hash under which
   * the summary is kept now.
   */
  write(
    source: ZibObject,
    run: { signal: AbortSignal; onPartial(summary: SourceSummary): void; onRegeneratingWithoutHeadings(): void },
  ): Promise<SourceSummary & { cachedHash?: string | number }>;
}>("sourceSummaries", {
  openSource: () => undefined,
  request() {},
  shouldGenerate: async () => false,
  sentencesOf: async () => ({ sentencesByNumber: [], textWithSentenceNumbers: "" }),
  write: async () => ({ outline: "" }),
});

/** Practice with flashcards, which stands beside this folder. Reactive. */
// Filled in client/start/feature_places/tutor_places.ts
export const practiceOnScreen = service<{ isOpen(): boolean; isRedesigned(): boolean }>("practiceOnScreen", {
  isOpen: () => false,
  isRedesigned: () => false,
});

/** The chat with the tutor, which stands on this folder. */
// Filled in client/start/feature_places/agent_place.ts
export const tutorQuestions = service<{
  /** Reactive. */
  isOffered(): boolean;
  /** Asks at once. The question is about the quoted text, which begins in this note. */
  ask(question: string, quoted: string, note: ZibObject): Promise<void>;
}>("tutorQuestions", { isOffered: () => false, async ask() {} });

/** What cards were made of. */
// Filled in client/start/feature_places/card_places.ts
export const cardSources = service<{
  /** Opens it at the sentence that the card comes from. */
  show(card: ZibObject): Promise<void>;
  /** A highlight of the sentence, in an open PDF. Nothing where it has none like it. */
  mark(source: ZibObject, sentence: string): Promise<{ zib: ZibObject; isNew: boolean } | undefined>;
  /**
   * To be called in the write of the cards: the keys for undo take them back on the source too. `marks`: highlights that were made for
   * them alone go along.
   */
  followCards(source: ZibObject, marks: readonly ZibObject[]): Promise<() => void>;
  /** The document that has the notes on a source. Where there is none, the source itself. */
  notesOn(source: ZibObject): Promise<ZibObject>;
  /** Asks which cards are to be made of what a file says itself. Answers false for a document that has lines only. */
  makeCards(document: ZibObject): Promise<boolean>;
}>("cardSources", {
  async show() {},
  mark: async () => undefined,
  followCards: async () => () => {},
  notesOn: async (source) => source,
  makeCards: async () => false,
});
