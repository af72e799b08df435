import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { service } from "#libs/shared/service.ts";
import type { RecordedWords } from "./player/recorded_words.ts";

export interface OpenReaderOptions {
  /** Never in the pane in which the user is. */
  forceOtherPane?: boolean;
  /** The document that has it as a source. */
  fromDocumentSourcePill?: ZibObject;
  newPaneIsFirst?: boolean;
}

/** Opens files, web pages and recordings beside the notes. Without it they open as documents do. */
// Filled in client/start/feature_places/reader_panes.ts
export const sourceReaders = service<{
  openPDFOrWebOrAudioReader(source: ZibObject, focusId?: FocusId, options?: OpenReaderOptions): Promise<void>;
  /** Wherever it is shown. */
  close?(source: ZibObject): void;
  /** Shows notes beside a source, with the caret in a new last line. Whoever writes elsewhere goes on there. */
  writeBeside?(notes: ZibObject): Promise<void>;
}>("sourceReaders", {
  openPDFOrWebOrAudioReader: (source, _, { forceOtherPane, fromDocumentSourcePill } = {}) =>
    source.zoomIntoZib({ openInNewPane: forceOtherPane || !!fromDocumentSourcePill }),
});

interface TranscriptHighlightsProps {
  source: ZibObject;
  text: HTMLElement;
  /** Of the recording in its pane. */
  focusId: FocusId;
  /** Which of its texts is shown. Nothing for the outline. */
  representation?: string;
  /** Somebody wants to see a highlight in another one. */
  onShow(representation: string | undefined): void;
}

/** Lets one mark passages of what was said, and look for words in it. Nobody can without it. */
// Filled in client/start/feature_places/recorder_place.ts
export const transcriptHighlights = service<{
  View?: ComponentType<TranscriptHighlightsProps>;
  /** False when there are no words. */
  find?(recording: ZibObject): Promise<boolean>;
}>("transcriptHighlights", {});

/** The words of a PDF, each page below "PAGE 1:" and so on. */
// Filled in client/start/feature_places/recorder_place.ts
export const pdfWords = service<{ read?(pdf: ZibObject): Promise<string> }>("pdfWords", {});

/** The pages of a PDF that is not on screen. */
export interface SlidePages {
  texts: readonly string[];
  /** Its address. It fits into this size, in pixels. */
  getPicture(pageNumber: number, width: number, height: number): Promise<string | undefined>;
  close(): void;
}

/** Shows pages of the slides of a lecture. Without it they have only their name. */
// Filled in client/start/feature_places/recorder_place.ts
export const slidePages = service<{
  open?(slides: ZibObject): Promise<SlidePages>;
  /** Beside the recording. */
  show?(slides: ZibObject, pageNumber: number): void;
}>("slidePages", {});

/** Where the recorder stands beside the notes. Without such a place the small bar alone shows a recording. */
// Filled in client/pages/phone/recorder_on_phone.ts
// Filled in client/start/feature_places/recorder_place.ts
export const recorderPlace = service<{
  /** `recorderDocumentId` says for which notes. */
  open(): void;
  close(): void;
  /** Whether it may open by itself. Who asks for it gets it anyway. */
  hasRoom(): boolean;
  /** Whoever looks at a course records for it. */
  courseOnScreen?(): ZibObject | undefined;
}>("recorderPlace", { open() {}, close() {}, hasRoom: () => true });

/** On a phone a recording has pages of its own. */
// Filled in client/pages/phone/recorder_on_phone.ts
export const phoneScreens = service<{
  /** Begins one. `folderId`: where its notes go. */
  showStart?(folderId?: string): void;
  /** How far it is on its way to a transcript. */
  showProcessing?(recordingId: string): void;
  goHome?(): void;
  /** Flashcards are on screen. */
  isPractising?(): boolean;
  /** Answers false when nothing is recorded that has notes, or the user stays where they are. */
  expandRecorder?(): Promise<boolean>;
}>("phoneScreens", {});

/** Keeps the outline of a recording as its summary, where sources have one. */
// Filled in client/start/feature_places/learning_place.ts
export const recordingSummaries = service<{ keep?(recording: ZibObject, outline: string): Promise<void> }>(
  "recordingSummaries",
  {},
);

/** Writes down what was said. Nobody does without a server. */
// Filled in client/audio/provide_audio.ts
export const recordingWords = service<{
  /** Begins with a segment of a recording and ends with it. */
  listen?(segment: { stream: MediaStream; audioFileName: string }): { stop(): Promise<void> };
  /** What is in these files of a recording. */
  writeDown?(recording: ZibObject, audioFileNames: readonly string[]): Promise<void>;
  /** Texts for the player, by the names of the files. */
  read?(recording: ZibObject, audioFileNames: readonly string[]): Promise<RecordedWords>;
}>("recordingWords", {});
