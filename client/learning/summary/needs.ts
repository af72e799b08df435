import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** The window around a summary. */
export const summaryWindow = service<{
  /** In the pane in use. Answers the pane. */
  open(source: ZibObject, slug: string): string | undefined;
  /** In place of the summary in that pane. */
  openSource(source: ZibObject, paneId: string): void;
  openNotes(source: ZibObject, paneId: string): void;
  /** Reactive. */
  hasNotesBeside(paneId: string): boolean;
  /** The questions about what is read, in the right sidebar. On a phone they come only when somebody has asked for them. */
  openQuestions(options?: { isAsked?: boolean }): void;
  /** Reactive. */
  areQuestionsOpen(): boolean;
  closeSidebar(): void;
  continueToQuiz(documentZibId: string, cardIds: readonly string[]): void;
}>("summaryWindow", {
  open: () => undefined,
  openSource() {},
  openNotes() {},
  hasNotesBeside: () => false,
  openQuestions() {},
  areQuestionsOpen: () => false,
  closeSidebar() {},
  continueToQuiz() {},
});

/** A piece of a line on a page. Its place and size are shares of those of the page. */
export interface PageWords {
  text: string;
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The pages of a PDF as pictures, until they are let go. */
export interface PagePictures {
  /** Fitted into that size, as an address. In the colours in which the source is read, or in its own. */
  pictureOf(
    page: number,
    width: number,
    height: number,
    jpegQuality?: number,
    look?: { isThemed: boolean },
  ): Promise<string | undefined>;
  wordsOn(page: number): Promise<PageWords[]>;
  /** Its width, by its height. */
  shapeOf(page: number): number;
  close(): void;
}

export const pagePictures = service<{
  /** Nothing for a source without pages, or when its file is out of reach. */
  open(source: ZibObject): Promise<PagePictures | undefined>;
}>("pagePictures", { open: async () => undefined });

/** A study deck that somebody else has made, as it was saved here. */
export interface SavedStudyDeck {
  /** By its author. Empty when there is none. */
  summary: string;
  /** The cards to practise. They are written the first time. */
  ensureFlashcards(): Promise<ZibObject>;
}

export const savedStudyDecks = service<{
  isOne(source: ZibObject): boolean;
  fetch(source: ZibObject): Promise<SavedStudyDeck | undefined>;
}>("savedStudyDecks", { isOne: () => false, fetch: async () => undefined });
