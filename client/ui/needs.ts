import type { ComponentType } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import { service } from "#libs/shared/service.ts";
import type { ButtonKind } from "./controls/button.tsx";

/** Where the focused text is edited. */
// Filled in client/editor/outline/notes/zib_notes.ts
export const focusedEditor = service<{
  /** Takes the note's text anew, over what the editor has of its own. */
  refresh(zibId: string): void;
}>("focusedEditor", { refresh() {} });

/** The window around the screens. */
// Filled in client/start/page_services.ts
export const surroundingWindow = service<{
  pathForRouteName(name: string, parameters?: Record<string, string>): string;
  /** Without loading the page anew. */
  goToPath(path: string, options?: { inNewTab: boolean }): void;
  getLastFocusedPaneComponentFocusId(): FocusId;
}>("surroundingWindow");

/** A message to support about one thing, such as a lesson. */
export interface IssueReport {
  anchor?: string;
  /** Above the text: what one would like to hear. */
  description?: string;
  /** Where it came from: the user is asked whether support may see the file. */
  pdfZib?: ZibObject;
  /** What stands in the text besides the description, by its names for the user. */
  enclosed?: readonly string[];
  prepare(): Promise<string> | string;
}

/** Without a backend nobody is there to read a report. */
// Filled in client/support/provide_support.ts
export const issueReports = service<{ open?(report: IssueReport): Promise<{ opened: boolean }> }>("issueReports", {});

/** Views that features lend to the kit. It does without each of them. */
// Filled in client/support/provide_support.ts
export const lentViews = service<{
  /** The form that comes before a conversation with support. */
  MessageSupport?: ComponentType<{ onClose(): void }>;
  ReportIssueButton?: ComponentType<{ errorMessage: string; pdfZib?: ZibObject; kind?: ButtonKind; label?: string }>;
}>("lentViews", {});

/** Where the person chooses how the application behaves. */
// Filled in client/pages/settings/provide_settings.ts
export const settingsPage = service<{
  /** Without arguments an open page stays as it is. A `search` shows the rows found in place of the pane. */
  open(pane?: string, state?: { group?: string }, search?: string): void;
  close(): Promise<void>;
}>("settingsPage", { open() {}, async close() {} });

/** Records a sound for a line. Without a microphone there is no such view. */
// Filled in client/start/feature_places/recorder_place.ts
export const inlineRecorder = service<{
  /** `onStart`: sound comes in. */
  View?: ComponentType<{ lineId: string; onStart?(): void; onDone?(): void }>;
}>("inlineRecorder", {});

export interface FolderQuestion {
  initialFolder?: ZibObject;
  /** Nothing stands for the top level. */
  onSelectFolder(folder: ZibObject | undefined): unknown;
  /** Called in any case. */
  onBack(): void;
}

/** Asks where something new belongs. Without it nobody is asked, and it stays where it is. */
// Filled in client/pages/phone/start_phone.ts
// Filled in client/start/feature_places/recorder_place.ts
export const folderQuestions = service<{
  /** On a phone. The upload is on screen in the end, whatever the answer. */
  ofUpload?(upload: ZibObject): void;
  /** Of a recording that is still to be saved. */
  ofRecording?(question: FolderQuestion): void;
  /** Of files that are still to be chosen. */
  ofFiles?(question: FolderQuestion): void;
}>("folderQuestions", {});

/**
 * Where files belong: in a folder, or as sources to a document. What is global goes to the folder for uploads, unless another
 * one is named; null stands for the top level.
 */
export type UploadPlace =
  { context: "global"; target?: ZibObject | null } | { context: "folder" | "document"; target: ZibObject };

/** Makes documents of files, and answers those that are there already: some kinds ask first. Without it nobody takes any. */
// Filled in client/import_export/provide_import_export.ts
export const fileImport = service<{
  /** `entries`: of a drop, where folders are only to be seen there. */
  uploadFiles?(files: File[], place: UploadPlace, entries?: readonly (FileSystemEntry | null)[]): Promise<ZibObject[]>;
  /** Where files go for which nobody has named a place. It is made when it is not there yet. */
  getDefaultFolder?(knowledgeBaseId: string): Promise<ZibObject>;
  /** Nothing where it is still to be made. */
  findDefaultFolder?(knowledgeBaseId: string): Promise<ZibObject | undefined>;
}>("fileImport", {});

/** The note that stands for a video on the web, where it can be watched. Nothing for an address that leads to none. */
// Filled in client/reader/provide_reader.ts
export const webVideos = service<{ noteOf?(address: string, knowledgeBaseId: string): Promise<ZibObject | undefined> }>(
  "webVideos",
  {},
);

export interface TextsToRead {
  /** Names what is read. */
  key: string;
  /** Says it to the user. */
  label: string;
  /** With formulas between dollar signs. */
  texts: readonly string[];
  /** Such as "es", for a text in a language that is known. */
  languageIso?: string;
  /** Its turn has come. */
  onText?(index: number): void;
  /** What shows the text, and maybe more: the word or formula that is being said is marked there. */
  showIn?(index: number): Element | null | undefined;
  /** Whose words these are. Those of private notes never leave this computer. */
  about: AboutNotes;
  /** The tutor says it: on a computer it has a voice of its own. */
  isTutor?: boolean;
  /** It ends with the last source on screen (`registries/speech_sources.ts`). */
  needsSpeechSource?: boolean;
  onDone?(): void;
}

/** Reads notes aloud, with a voice of this computer or of a server. Nobody does without it. */
// Filled in client/audio/provide_audio.ts
export const readingAloud = service<{
  /** Whether the user wants this note read: it, its document, its column or all of them. Reactive. */
  isEnabledFor(zib: ZibObject | undefined): boolean;
  isEnabledForAll(): boolean;
  setForAll(isOn: boolean): Promise<void>;
  /** Whether there is a voice. Where there is none, the user is told. */
  canRead(): Promise<boolean>;
  /** Without being asked. Reactive. */
  startsByItself(): boolean;
  /** One text after the other. Whatever was read before falls silent. */
  read(texts: TextsToRead): void;
  /** With a key only when it is that which is read. */
  stop(key?: string): void;
  /** Whoever speaks: also lessons, which have a voice of their own. */
  stopAll(): void;
}>("readingAloud", {
  isEnabledFor: () => false,
  isEnabledForAll: () => false,
  async setForAll() {},
  canRead: async () => false,
  startsByItself: () => false,
  read() {},
  stop() {},
  stopAll() {},
});

/** Kinds of places whose words people can have explained. Settings decide for some of them where known terms are underlined. */
export type ConceptSurface = "editor" | "queue" | "ai-chat" | "ai-explanation" | "mcat-text" | "video-learning-page";

export interface ExplainedText {
  surface: ConceptSurface;
  /** The note that the text comes from. Nothing for a text of the chat, or where `noteAt` tells. */
  zib: ZibObject | undefined;
  /** Tells more than the text itself what it is about: of a card, both sides. */
  contextText?: string;
  /** Terms to be underlined in place of those that are known everywhere. */
  conceptNames?: readonly string[];
  /** A press on other words means something else there. */
  onlyTerms?: boolean;
  /** A press on other words selects their sentence. */
  selectsSentences?: boolean;
  /** Leads to the place in a PDF that selected words come from. */
  showSource?(words: string): void;
  /** Where several notes stand together: the one with this element, and what shows its text. */
  noteAt?(element: Element): { zib: ZibObject; line: HTMLElement } | undefined;
}

/** Underlines terms in the text of an element, and explains words that are pressed. Nobody does without a server. */
// Filled in client/ai/provide_ai.ts
export const textExplanations = service<{
  /** Follows the text as it changes, until the answered function is called. */
  attach(element: HTMLElement, read: () => ExplainedText): () => void;
}>("textExplanations", { attach: () => () => {} });

export interface SpeechListeners {
  /** `interim` may still change; `final` is new and stays. */
  onResults(interim: string, final: string): void;
  /** As browsers name them, such as "not-allowed". */
  onError?(kind: string): void;
  onSpeechStart?(): void;
  onSpeechEnd?(): void;
  /** Nobody has said anything for a while. */
  onNoSpeech?(): void;
}

export type SpeechRecognizer = (
  language: string,
  /** Into which the words go. Of private ones nothing is sent to be heard. */
  about: AboutNotes,
  listeners: Required<Omit<SpeechListeners, "onNoSpeech">>,
) => { stop(): void };

/** Hears what somebody says, and writes it down. */
// Filled in client/audio/provide_audio.ts
export const speechRecognition = service<{ listen?: SpeechRecognizer }>("speechRecognition", {});
