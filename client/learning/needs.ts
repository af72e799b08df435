import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** An entry of a PDF's own table of contents. */
export interface PdfBookmark {
  title: string;
  /** From 1. Nothing where it leads to no page of the file. */
  page?: number;
  entries: PdfBookmark[];
}

/** A PDF that somebody reads for its text. To be closed. */
export interface ReadablePdf {
  pageCount: number;
  /** In the order asked for. */
  readPages(pageNumbers: readonly number[]): Promise<string[]>;
  /** `pageLabels`: how the pages are numbered in print, where the file says so. `producer`: the program that has written it. */
  readStructure(): Promise<{ bookmarks: PdfBookmark[]; pageLabels?: string[]; producer?: string }>;
  close(): void;
}

/** Of what is said in a recording or a video. */
export interface SpokenLine {
  /** Since its beginning. */
  seconds: number;
  text: string;
}

/** The readers of files, recordings and web pages. Nothing can be read without them. */
// Filled in client/start/feature_places/learning_place.ts
export const sourceReading = service<{
  openPdf?(source: ZibObject): Promise<ReadablePdf>;
  /** Of a PDF whose letters are garbled, as a model reads them. Nothing where nothing can be read. */
  repairTexts?(source: ZibObject, texts: readonly string[]): Promise<readonly string[]>;
  /** Has a server recognise the text. A copy with it takes the place of the file. */
  recogniseText?(source: ZibObject): Promise<void>;
  /** Until nobody recognises its text any more, whether that has succeeded or not. */
  waitForRecognition?(source: ZibObject): Promise<void>;
  /** Of a drawing, by its pages. What was read before comes first, and stays as it was. */
  readHandwriting?(source: ZibObject): Promise<readonly { page: number; text: string }[]>;
  /** Of a recording. */
  readTranscript?(source: ZibObject): Promise<SpokenLine[]>;
  /** Why there is nothing to learn from a web page. Reactive. */
  reasonOfProtectedPage?(sourceId: string): string | undefined;
  /** Of a recording or a video. */
  playFrom?(source: ZibObject, timestampMs: number): Promise<void>;
  /** Or at the place with that number, where the source has no pages. `words`: marked for a moment where the page has something like them. */
  openAtPage(source: ZibObject, page: number, words?: string): Promise<void>;
}>("sourceReading", { openAtPage: (source) => source.zoomIntoZib() });

/** Where the panel of a source stands: beside it. */
// Filled in client/pages/phone/learning_on_phone.ts
// Filled in client/start/feature_places/learning_place.ts
export const learningPlace = service<{
  /** Reactive. The source that is on screen, the one in use first. */
  currentSource(): ZibObject | undefined;
  /** Shows the source too, if it is on no screen. */
  open(sourceId: string): Promise<void>;
  /** From a page that was opened there: with all that stood beside the source. */
  backTo(sourceId: string): Promise<void>;
  close(): void;
  /** For what needs the window: the panel is there again when the source is. */
  hideUntilBack(): void;
  /** At the end of the practice that has just been opened. */
  offerAfterPractice(offer: { title?: string; label: string; description: string; run(): void }): Promise<void>;
  /** Asks for a file or an address to learn from. */
  begin?(): void;
}>("learningPlace", {
  currentSource: () => undefined,
  async open() {},
  async backTo() {},
  close() {},
  hideUntilBack() {},
  async offerAfterPractice() {},
});

/** The course to which a source belongs. */
export interface CourseOfSource {
  folder: ZibObject;
  /** On screen. It may name a private note. */
  title: string;
  lectureCount: number;
  examCount: number;
  /** Of the next one, when it is near. */
  daysUntilExam?: number;
  /** What can be studied in it, the source too. */
  files: readonly ZibObject[];
  open(): void;
}

/** Others who attend the same course. */
export interface ClassOfSource {
  classId: string;
  name: string;
}

// Filled in client/start/feature_places/course_tools.ts
export const coursesOfSources = service<{
  /** Reactive. */
  courseOf(source: ZibObject): CourseOfSource | undefined;
  /** The one whose page is open. */
  onScreen?(): ZibObject | undefined;
  /** Reactive. Nothing where nothing can be shared. */
  classOf?(source: ZibObject): ClassOfSource | undefined;
  /** Gives the class the plan of the source. Answers why not, or nothing when it has it. */
  sharePlan?(source: ZibObject, classId: string): Promise<string | undefined>;
}>("coursesOfSources", { courseOf: () => undefined });

// Filled in client/community/provide_community.ts
export const sharedArticles = service<{
  /** What somebody has shared is there for as long as `read` takes. */
  read<T>(articleId: string, read: (article: ZibObject) => Promise<T>): Promise<T>;
}>("sharedArticles");

/** The window around a summary. */
// Filled in client/start/feature_places/summary_place.ts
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
  /** For a chat with the tutor in the right sidebar. */
  widenForExplanation(): void;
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
  widenForExplanation() {},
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

// Filled in client/start/feature_places/summary_place.ts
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

// Filled in client/community/provide_community.ts
export const savedStudyDecks = service<{
  isOne(source: ZibObject): boolean;
  fetch(source: ZibObject): Promise<SavedStudyDeck | undefined>;
}>("savedStudyDecks", { isOne: () => false, fetch: async () => undefined });

/** What the window shows of a source, for the summary beside it. */
// Filled in client/pages/phone/learning_on_phone.ts
// Filled in client/start/feature_places/summary_place.ts
export const sourceOnScreen = service<{
  /** A PDF, an article or a recording; the one in use first. Reactive. */
  current(): ZibObject | undefined;
  /** More of it is coming. Reactive. */
  isRecording(source: ZibObject): boolean;
  /** Brings a sentence into view and marks it for a moment. */
  showSentence(source: ZibObject, sentence: string): Promise<void>;
  /** Of an article, in their order. `level`: from 1 to 6. */
  headingsOf(source: ZibObject): Promise<readonly { title: string; level: number }[]>;
  showHeading(source: ZibObject, index: number): Promise<void>;
}>("sourceOnScreen", {
  current: () => undefined,
  isRecording: () => false,
  async showSentence() {},
  headingsOf: async () => [],
  async showHeading() {},
});
