import type { FocusId, FocusProps } from "#client/records/focus_id.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { PortalHiddenState } from "#client/records/stored_codes.ts";
import type { DocumentCollection } from "#client/storage/documents/document_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { service } from "#libs/shared/service.ts";
import type { ZibObject } from "./zib/zib_object.ts";

/** Reads Markdown and HTML. Loaded on first use: most sessions never need it. */
// Filled in client/editor/outline/provide_outline.ts
export const richTextParser = service<{
  load(): Promise<{
    parseText(text: string, knowledgeBaseId: string): Promise<RichText>;
    /** The text of every block, a block's own before those inside it. */
    textsOfHTML(html: string, options?: Record<string, unknown>): string[];
  }>;
}>("richTextParser");

/** Runs a method of a Zib in the heavy worker, on its object of the same Zib. */
// Filled in client/start/page_services.ts
export const heavyWorkerMethods = service<{
  call(owner: string, zibId: string, method: string, args: unknown[]): Promise<unknown>;
}>("heavyWorkerMethods");

interface ToastOptions {
  /** A new message takes the place of an older one with the same id. */
  id?: string;
  /** How long it stays, in milliseconds. */
  autoClose?: number;
}

/** Short messages to the user. */
// Filled in client/model/window_toasts.ts
// Filled in client/ui/provide_services.ts
export const toasts = service<{
  warning(text: string, options?: ToastOptions): void;
  error(text: string, options?: ToastOptions): void;
  success(text: string, options?: ToastOptions): void;
  info(text: string, options?: ToastOptions): void;
}>("toasts", { warning: (text) => console.warn(text), error: (text) => console.error(text), success() {}, info() {} });

/** Questions before a removal. Without a screen the answer is no. */
// Filled in client/window/documents/note_questions.ts
export const removalDialogs = service<{
  confirmLargeRemoval(zibs: readonly ZibObject[], count: number): Promise<boolean>;
  /** Which of the Zibs that would have no visible place any more go too. Nothing when the user gives up. */
  chooseAbandoned(knowledgeBaseId: string, zibIds: ReadonlySet<string>): Promise<ReadonlySet<string> | undefined>;
  /**
   * For notes that others may read, themselves or what stands below; with `alsoAround`, what they stand in too. Nothing where nobody
   * does. Else it asks whether that shall end, and answers whether the notes may go.
   */
  unsharingQuestion?(zibs: readonly ZibObject[], alsoAround?: boolean): Promise<(() => Promise<boolean>) | undefined>;
}>("removalDialogs", { confirmLargeRemoval: async () => false, chooseAbandoned: async () => undefined });

/** What an active filter shows of a document or portal, in place of what is stored. Kept in memory, reactive. */
export interface FilteredView {
  includedIds(): string[];
  setIncluded(zibId: string, isIncluded: boolean): void;
  isExpanded(zibId: string): boolean;
  setExpanded(zibId: string, isExpanded: boolean): void;
  /** Only those that were found are to be seen below that Zib. */
  leavesOutChildren(zibId: string): boolean;
  hiddenState(zibId: string): PortalHiddenState | undefined;
  setHiddenState(zibId: string, state: PortalHiddenState): void;
}

/** Plugins hear of changes. Some slots of their powerups are shown to the user as properties. */
// Filled in client/start/feature_places/plugin_places.ts
export const pluginHost = service<{
  emit(
    event: "ZibChanged" | "GlobalZibChanged" | "PowerupSlotChanged" | "SetTodoStatus",
    subject: string | undefined,
    payload: Record<string, unknown>,
  ): void;
  isUserVisibleSlot(powerupCode: string, slotCode: string): boolean;
  powerupInstanceAdded(powerupZib: ZibObject): Promise<void>;
}>("pluginHost", { emit() {}, isUserVisibleSlot: () => false, async powerupInstanceAdded() {} });

/**
 * Brings a file that notes name and that only other devices of the user have. Answers whether it is here now. One that may be on
 * its way, because the note came first, is waited for. `anew`: also over a copy that is here, and damaged.
 */
// Filled in client/import_export/provide_import_export.ts
export const filesElsewhere = service<{
  fetch(url: string, knowledgeBaseId: string, options?: { mayBeOnItsWay?: boolean; anew?: boolean }): Promise<boolean>;
}>("filesElsewhere", { fetch: async () => false });

/** Names this installation in histories that several devices write. */
// Filled in client/start/shared_services.ts
export const device = service<{ getDeviceId(): Promise<string> }>("device", { getDeviceId: async () => "0" });

/** Asks which of several Zibs' values stays. Without a screen the merge is given up. */
// Filled in client/window/documents/note_questions.ts
export const mergeDialogs = service<{ chooseValue(zibs: readonly ZibObject[]): Promise<ZibObject | undefined> }>(
  "mergeDialogs",
  { chooseValue: async () => undefined },
);

/** The outlines that show Zibs in ways of their own. */
// Filled in client/editor/outline/provide_outline.ts
export const outlineViews = service<{
  filteredView(contextId: string): FilteredView | undefined;
  /** The practice queue keeps its own record of what is expanded. */
  isPracticeQueue(contextId: string): boolean;
}>("outlineViews", { filteredView: () => undefined, isPracticeQueue: () => false });

export interface WrittenNote {
  collection: DocumentCollection;
  id: string;
  before: ChangeSet | undefined;
  after: ChangeSet | undefined;
}

/** Where the user was, so that undo and redo go back there, unless the user has gone on since the key was pressed. */
// Filled in client/editor/outline/provide_outline.ts
export const undoFocus = service<{
  take(): unknown;
  /** `written`: what the step has changed, for one that was made where no document was on screen. */
  restore(focus: unknown, atKey?: unknown, written?: readonly WrittenNote[]): void;
}>("undoFocus", {
  take: () => undefined,
  restore() {},
});

/** The application's focus, for methods that also run in the heavy worker: there nothing has it. */
// Filled in client/ui/provide_services.ts
export const lazyFocusManager = service<{
  getFocusedElementId(): FocusId | undefined;
  getFocusProps(): FocusProps | undefined;
  setFocusedElementId(path: FocusId | undefined): void;
  setFocusedElementProps(props: FocusProps | undefined): void;
}>("lazyFocusManager", {
  getFocusedElementId: () => undefined,
  getFocusProps: () => undefined,
  setFocusedElementId() {},
  setFocusedElementProps() {},
});
