import type { LinearEditor } from "./linear_editor.ts";
import { endOfText } from "./points.ts";
import { LinearEditorSelection } from "./selection.ts";

export interface VisualBoundaryOptions {
  extend?: boolean;
  /** A caret that stands at the boundary already goes on to the start or end of the whole text. */
  jump?: boolean;
}

/** Moves the caret to where the line begins or ends on the screen. */
export function moveToVisualLineBoundary(
  editor: LinearEditor,
  boundary: "start" | "end",
  { extend = false, jump = false }: VisualBoundaryOptions = {},
): void {
  const { selection, view } = editor;
  if (!selection || !view || view.moveToLineBoundary(boundary, extend) || !jump) return;
  const target = boundary === "end" ? endOfText(editor) : { path: 0, offset: 0 };
  editor.setSelection(new LinearEditorSelection(extend ? selection.anchor : target, target));
}

/** Answers false when the target line lies outside the editor: the caller then leaves it. */
export function moveByVisualLines(editor: LinearEditor, lines: number, extend = false): boolean {
  const { selection, view } = editor;
  if (!selection || !view) return false;
  const target = view.lineNumberOfTheNativeSelection("focus") + lines;
  const caret = view.getAccurateNativeSelectionBoundingRect("focus");
  if (!caret || target < 1 || target > view.lineWrapDetailsForEditor().length) return false;
  const point = view.getNearestHorizontalPointOnEditor(target, caret.left);
  if (!point) return false;
  editor.setSelection(new LinearEditorSelection(extend ? selection.anchor : point, point));
  return true;
}
