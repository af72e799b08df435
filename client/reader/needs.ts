import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { FocusId } from "#client/records/focus_id.ts";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { service } from "#libs/shared/service.ts";

/** The notes beside a source. The window knows where there is room for them. */
// Filled in client/start/feature_places/reader_panes.ts
export const notesBeside = service<{
  /** With the caret in the line. */
  show(source: ZibObject, line: ZibObject): Promise<void>;
}>("notesBeside", { show: (_, line) => line.goToZib() });

interface PaneOfFocus {
  paneId: string;
  /** It shows an outline. */
  isEditor: boolean;
}

/** Where sources open. Without panes they open as documents do. */
// Filled in client/start/feature_places/reader_panes.ts
export const readerPanes = service<{
  paneOf(focusId: FocusId | undefined): PaneOfFocus | undefined;
  isOpen(zibId: string): boolean;
  /** Brings it forward where the window has no room for all panes. Answers false when it is not open. */
  showOpened(zibId: string): boolean;
  /** In a pane of its own, with this share of the room of both, in percent. */
  openBeside(source: ZibObject, paneId: string, place: { isFirst: boolean; share: number }): void;
  openIn(source: ZibObject, paneId: string): void;
  /** `pairedWith`: the document whose source it is. */
  open(source: ZibObject, options: { inOtherPane: boolean; pairedWith?: ZibObject }): void;
  /** On which side the notes stand, if the user has said so. */
  sideOfEditor(): "left" | "right" | undefined;
}>("readerPanes", {
  paneOf: () => undefined,
  isOpen: () => false,
  showOpened: () => false,
  openBeside: (source) => void source.zoomIntoZib({ openInNewPane: true }),
  openIn: (source) => void source.zoomIntoZib(),
  open: (source, { inOtherPane }) => void source.zoomIntoZib({ openInNewPane: inOtherPane }),
  sideOfEditor: () => undefined,
});

/** Plays the recording that belongs to a PDF, over its pages. Nothing where nobody plays any. */
// Filled in client/start/feature_places/recorder_place.ts
export const linkedRecordings = service<{ Player?: ComponentType<{ audioRecordingZibId: string }> }>(
  "linkedRecordings",
  {},
);

/** Records what is said while a document is written. Nothing where nobody can. */
// Filled in client/start/feature_places/recorder_place.ts
export const documentRecorder = service<{ record?(document: ZibObject): Promise<unknown> }>("documentRecorder", {});

/** Asks for a tag. Only where the lines of a document have no place for its tags. */
// Filled in client/start/feature_places/reader_panes.ts
export const documentTags = service<{ choose?(document: ZibObject): void }>("documentTags", {});

/** Has a model write flashcards. Nobody does without a server. */
// Filled in client/start/feature_places/card_places.ts
export const flashcardWriting = service<{
  /** Whether it may be offered for texts of this source. Reactive. */
  isOffered(source: ZibObject): boolean;
  /** Each part gets cards of its own. They go below the source. */
  write(
    source: ZibObject,
    title: string,
    parts: readonly { title: string; text: string }[],
    mode?: "flashcards" | "quiz",
  ): Promise<void>;
  /** Of a whole PDF, of which people choose chapters. */
  writeOfPages(source: ZibObject, texts: readonly string[]): Promise<void>;
}>("flashcardWriting", { isOffered: () => false, write: async () => {}, writeOfPages: async () => {} });

/** What learning from a source adds to the menu of its reader. */
// Filled in client/start/feature_places/learning_place.ts
export const studyPlans = service<{ menuEntries(source: ZibObject): readonly MenuEntry[] }>("studyPlans", {
  menuEntries: () => [],
});
