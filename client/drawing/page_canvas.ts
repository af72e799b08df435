import type { EventHub } from "#client/runtime/signals/event_hub.ts";
import type { FrameScheduler } from "./canvas/frame_scheduler.ts";
import type { DrawingZoomModule } from "./canvas/zoom_module.ts";
import type { DrawingItem } from "./items/drawing_item.ts";
import type { DCWorkspaceFrameRect } from "./items/points.ts";
import type { DrawingCanvasStore } from "./store/canvas_store.ts";
import type { DrawingUndoRedoModule } from "./store/undo_redo.ts";
import type { DrawingCanvasMode, ToolName } from "./tools/canvas_tool.ts";
import type { DrawingSelectionMode } from "./tools/select_tool.ts";

export interface PageCanvasOptions {
  knowledgeBaseId: string;
  /** The note that the canvas belongs to. */
  documentId?: string;
  readOnly?: boolean;
}

/** What a canvas offers to a feature that draws below its items or on them, such as the reader of PDFs. */
export interface PageCanvas {
  readonly options: PageCanvasOptions;
  readonly element: HTMLElement;
  /** Items, bounds and pages. Whatever is changed here is shown, saved and can be undone. */
  readonly store: DrawingCanvasStore;
  /** What part is shown, and every way from a point on the screen to one on a page. */
  readonly zoomModule: DrawingZoomModule;
  readonly frameScheduler: FrameScheduler;
  readonly undoRedo: DrawingUndoRedoModule;
  readonly selectionMode: DrawingSelectionMode;
  /** All stored items are in the store. */
  readonly whenLoaded: Promise<void>;
  readonly modeChanges: EventHub;
  getCurrentMode(): ToolName;
  setMode(name: ToolName): void;
  /** A tool that only this canvas has. */
  addMode(name: ToolName, mode: DrawingCanvasMode): void;

  /** One for each page, in their order. */
  getBoundedPagesWorkspaceFrameRects(): readonly DCWorkspaceFrameRect[];
  getDrawingItemsSortedByZIndex(): readonly DrawingItem[];
  getNewItemId(): string;

  /** Below all items. What is put there is moved and scaled with them: its pixels are workspace units. */
  readonly underlay: HTMLElement;
  /** Above all items, moved in the same way. */
  readonly overlay: HTMLElement;
}
