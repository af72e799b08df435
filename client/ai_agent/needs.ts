import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/** The window around the chat. */
// Filled in client/start/feature_places/agent_place.ts
export const agentWindow = service<{
  /** The documents on screen, the one in use first. */
  openDocumentIds(): readonly string[];
  /** The lines that are selected there. */
  selectedZibIds(): readonly string[];
  /** Of the document in use. */
  documentOutline(): HierarchyEditorTreeController | undefined;
  /** In the sidebar, or by itself on screens that have none. */
  showChat(): void;
  /** Also closes it. */
  toggleChat(): void;
  showChatFullScreen(): void;
  /** With everything around it: panes that show the document, and the way back. */
  deleteDocument(document: ZibObject): Promise<void>;
  /** Opens a message that begins with this text. The user sends it. Each topic has a draft of its own. */
  messageSupport(text: string, topic: string): Promise<void>;
  /** For whoever has no account: the server answers nobody else. */
  askToSignUp(): Promise<void>;
}>("agentWindow", {
  openDocumentIds: () => [],
  selectedZibIds: () => [],
  documentOutline: () => undefined,
  showChat() {},
  toggleChat() {},
  showChatFullScreen() {},
  async deleteDocument() {},
  async messageSupport() {},
  async askToSignUp() {},
});

/** The words of PDFs. */
// Filled in client/start/feature_places/agent_place.ts
export const pdfPages = service<{
  /** From page to page, counted from 1 and both included. Each stands below "PAGE 1:" and so on. Of many it reads only the first. */
  read(
    pdf: ZibObject,
    from: number,
    to: number,
  ): Promise<{ text: string; pageCount: number; endPage: number; isCut: boolean }>;
  show(pdf: ZibObject, page: number): Promise<void>;
  /** What the user sees of it now. Nothing when it is not open. */
  inView(pdf: ZibObject): Promise<{ page?: number; selectedText?: string } | undefined>;
  /** As a data URL, with what the user has drawn on it. Nothing for what cannot be shown. */
  draw(pdf: ZibObject, page: number, width: number, height: number): Promise<string | undefined>;
  /** The pages on which the user has drawn or written something. */
  drawnPages(pdf: ZibObject): Promise<readonly number[]>;
}>("pdfPages", {
  read: async () => ({ text: "", pageCount: 0, endPage: 0, isCut: false }),
  async show() {},
  inView: async () => undefined,
  draw: async () => undefined,
  drawnPages: async () => [],
});

/** All words of PDFs, web pages, recordings and videos. What has no pages is cut into places, which are numbered like them. */
// Filled in client/start/feature_places/agent_place.ts
export const sourceWords = service<{
  /** Fails for what has none. */
  read(source: ZibObject): Promise<string>;
  /** Leads to a sentence on a page, or plays from where it is said. Of several that are the same, the text around it tells which. */
  show(
    source: ZibObject,
    page: number,
    sentence: string,
    context: { contextBefore?: string; contextAfter?: string },
  ): Promise<void>;
  /** "04:00" for a recording. Nothing for a source with pages. */
  nameOfPlace(source: ZibObject, page: number): Promise<string | undefined>;
}>("sourceWords", { read: async () => "", async show() {}, nameOfPlace: async () => undefined });

/** How the tutor speaks. It is the voice that also reads texts aloud. */
// Filled in client/start/feature_places/agent_place.ts
export const tutorVoice = service<{
  /** From 0 to 1. Reactive. */
  volume(): number;
  setVolume(volume: number): void;
  /** 1 is how it speaks by itself. Reactive. */
  rate(): number;
  setRate(rate: number): void;
  /** Whether lessons are read aloud. Reactive. */
  readsContentAloud(): boolean;
  setReadsContentAloud(reads: boolean): void;
  /** The microphone that the user has chosen. Nothing for that of the system. */
  microphoneId(): Promise<string | null>;
}>("tutorVoice", {
  volume: () => 1,
  setVolume() {},
  rate: () => 1,
  setRate() {},
  readsContentAloud: () => false,
  setReadsContentAloud() {},
  microphoneId: async () => null,
});

/** Where studying begins that a press on a card leads to. What is missing is not offered. */
// Filled in client/learning/provide_learning.ts
// Filled in client/learning/quizzes/provide_quizzes.ts
// Filled in client/learning/reading/summary/provide_summary.ts
// Filled in client/start/feature_places/agent_place.ts
export const studyPlaces = service<{
  /** For notes, or for a text with its name. */
  setUpPracticeExam?(source: { zibs: readonly ZibObject[] } | { title: string; text: string }): Promise<void>;
  /** Without a deck the user chooses one. */
  openExamSetup?(deck?: ZibObject): Promise<void>;
  openStudyGuide?(source: ZibObject): Promise<void>;
  /** All that can be learnt from a source, beside it. */
  openLearnMode?(source: ZibObject): Promise<void>;
  /** What can be done with a source, by the name that the model uses. */
  activities?: readonly { name: string; label: string }[];
  startActivity?(source: ZibObject, activity: string): Promise<void>;
}>("studyPlaces", {});

/** A period of guided study. */
export interface StudySession {
  id: string;
  courseId?: string;
  /** The to-do that it works on. */
  homeworkId?: string;
}

/** A course, as the tutor's model reads it. */
export interface CourseText {
  title: string;
  lectures: readonly { lecture_id: string; title: string; day?: string; file_ids: readonly string[] }[];
  /** What has a day. */
  deadlines: readonly { title: string; kind: string; day: string }[];
}

// Filled in client/start/feature_places/agent_place.ts
export const studySession = service<{
  /** One that is under way. */
  current(): StudySession | undefined;
  /** What the tutor is to know of it. */
  describe(): string;
  readCourse(course: ZibObject): Promise<CourseText>;
  /** The session goes on. */
  goHome(): void;
  openHomework(): void;
  /** Asks the user whether the work is done. */
  finish(): void;
  setTiming(phase: "study" | "break" | "pause" | "resume"): Promise<void>;
}>("studySession", {
  current: () => undefined,
  describe: () => "",
  readCourse: async () => ({ title: "", lectures: [], deadlines: [] }),
  goHome() {},
  openHomework() {},
  finish() {},
  async setTiming() {},
});
