import type { ShortcutActionId } from "#client/editor/keys/default_keys.ts";
import type { FrameScheduler } from "../canvas/frame_scheduler.ts";
import type { InkOverlay } from "../canvas/ink_overlay.ts";
import type { PointerTarget } from "../canvas/pointer_input.ts";
import type { SelectionView } from "../canvas/selection_view.ts";
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import type { DrawingUndoRedoModule } from "../store/undo_redo.ts";
import type { ToolSettingsManager } from "./tool_settings.ts";

/** What every tool works with. One that needs more says so in options of its own. */
export interface ToolContext {
  store: DrawingCanvasStore;
  zoomModule: DrawingZoomModule;
  frameScheduler: FrameScheduler;
  undoRedo: DrawingUndoRedoModule;
  toolSettingsManager: ToolSettingsManager;
  inkOverlay: InkOverlay;
  view: SelectionView;
  isDark(): boolean;
}

export interface DrawingCanvasMode extends PointerTarget {
  /** The look of the pointer over the canvas, as in a style sheet. */
  getCursor(): string;
  /** Answers whether the key was for it. */
  onKeyDown?(event: KeyboardEvent): boolean;
  onModeExit?(): void;
}

export const toolNames = [
  "pen",
  "highlight",
  "erase",
  "select",
  "text",
  "shape",
  "arrow",
  "mindmap",
  "occlusion_tape",
  "occlusion_box",
  "move",
  // On a picture
  "crop",
  "oob_occlusion_review",
  // These two are the reader's.
  "pdf_text",
  "pdf_area",
] as const;
export type ToolName = (typeof toolNames)[number];

/** Nothing is selected while it is in the hand: handles would lie below that. */
export const selectsNothing = (tool: ToolName): boolean =>
  ["pen", "highlight", "erase", "pdf_text", "move"].includes(tool);

/** The keys of the tools, while the canvas has the focus. */
export const keysOfTools: Partial<Record<ToolName, ShortcutActionId>> = {
  select: "SelectTool",
  pen: "PenTool",
  highlight: "HighlightTool",
  erase: "EraseTool",
  text: "TextTool",
  shape: "ShapeTool",
  arrow: "ArrowTool",
  occlusion_box: "OcclusionBoxTool",
  occlusion_tape: "OcclusionTapeTool",
  crop: "CropTool",
  pdf_text: "PDFTextSelectTool",
  pdf_area: "PDFAreaSelectTool",
};
