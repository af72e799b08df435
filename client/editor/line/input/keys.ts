/*
 * Takes each key pressed in a line and decides who acts on it. The selection is read from the
 * browser first, then the plugins are asked, and only a key that none of them claims reaches the
 * line's own handling of Enter, undo and redo, and the arrows. Whatever is handled here is kept
 * from the browser; the rest is left to it, such as moving the caret within a text.
 */
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { isTextItem, itemLength } from "../items/items.ts";
import { dropEmptyMarks } from "../items/marks.ts";
import { MoveUnit } from "../items/move_units.ts";
import { pointToOffset } from "../items/points.ts";
import { LinearEditorSelection } from "../items/selection.ts";
import type { LineEditor } from "../line_editor.ts";

const arrows = { ArrowUp: "up", ArrowDown: "down", ArrowLeft: "left", ArrowRight: "right" } as const;

/**
 * These keys move the caret away or change the text around it, so what was prepared at the caret
 * is dropped before they act.
 */
const leavesPlace: ReadonlySet<string> = new Set([
  ...["ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Home", "End", "PageUp", "PageDown"],
  ...["Backspace", "Delete", "Enter"],
]);

export function handleKeyDown(line: LineEditor, event: KeyboardEvent): void {
  // 229: the input method has taken this key, also the one that ends its composition.
  if (event.isComposing || event.keyCode === 229) return;
  // All that follows goes by core.selection, so it has to be brought up to date before anything
  // else.
  line.captureSelection();
  if (leavesPlace.has(event.key)) {
    dropEmptyMarks(line.core, { keepsCaretItem: false });
    line.core.correctedId = undefined;
  }
  const browserSelection = line.core.selection;
  // On Windows, AltGr also reports Ctrl and Alt as pressed. Without the last test, a sign typed
  // with it would count as a shortcut.
  const isCombination = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState("AltGraph");
  // What the key does is a step of its own.
  if (isCombination) line.endTyping();
  const pressed = { key: event.key.toLowerCase(), browserSelection };
  if (line.offer((plugin) => plugin.onKeyDown?.(event, pressed))) {
    event.preventDefault();
    event.stopPropagation();
    return;
  }
  // The default may have been prevented without any plugin claiming the key; the line then adds
  // nothing of its own.
  if (event.defaultPrevented) return;
  if (event.key === "Enter" && !event.shiftKey) pressEnter(line, event);
  else if (isCombination && !isByWord(event)) undoOrRedo(line, event);
  else if (event.key in arrows) pressArrow(line, event, arrows[event.key as keyof typeof arrows]);
}

function pressEnter(line: LineEditor, event: KeyboardEvent): void {
  const { onPressedEnter } = line.inputs;
  if (!onPressedEnter) return;
  event.preventDefault();
  // After "ignore" the browser still does nothing with Enter, but the key travels on to outer
  // listeners.
  if (onPressedEnter(event) !== "ignore") event.stopPropagation();
}

/** The browser offers its own undo only after its own edits, so the keys are taken here. */
function undoOrRedo(line: LineEditor, event: KeyboardEvent): void {
  const key = letterOfKey(event);
  const isRedo = (key === "z" && event.shiftKey) || (key === "y" && event.ctrlKey);
  // Other combinations, such as Alt with an arrow, also end up here and pass through untouched.
  if (event.altKey || (!isRedo && key !== "z")) return;
  event.preventDefault();
  event.stopPropagation();
  if (isRedo) line.redo();
  else line.undo();
}

/**
 * Ctrl with a sideways arrow must get past undoOrRedo to pressArrow, so that it can leave the line
 * at its edge. Elsewhere stepSideways hands it back to the browser for the jump by word.
 */
function isByWord({ altKey, ctrlKey, key, metaKey }: KeyboardEvent): boolean {
  return ctrlKey && !altKey && !metaKey && (key === "ArrowLeft" || key === "ArrowRight");
}

function pressArrow(line: LineEditor, event: KeyboardEvent, direction: "up" | "down" | "left" | "right"): void {
  const isVertical = direction === "up" || direction === "down";
  const isHandled = isVertical ? leaveVertically(line, event, direction) : stepSideways(line, event, direction);
  if (isHandled) {
    event.preventDefault();
    event.stopPropagation();
  }
}

function leaveVertically(line: LineEditor, event: KeyboardEvent, direction: "up" | "down"): boolean {
  const { onLeave } = line.inputs;
  if (!onLeave || event.shiftKey) return false;
  const caret = line.view.getAccurateNativeSelectionBoundingRect("focus");
  if (!caret) return false;
  const visualLine = line.view.lineNumberOfTheNativeSelection("focus");
  // In a line wrapped into three rows, "down" leaves only from row 3 and "up" only from row 1; in
  // between the browser moves the caret.
  const isLast = direction === "up" ? visualLine === 1 : visualLine === line.view.lineWrapDetailsForEditor().length;
  return isLast && onLeave(direction, caret.left);
}

/**
 * Inside a text the browser moves the caret. At its edge it would stop at places that look the same: before and after
 * an empty text, at the end of one item and the start of the next.
 */
function stepSideways(line: LineEditor, event: KeyboardEvent, direction: "left" | "right"): boolean {
  const { core, inputs } = line;
  if (!core.selection) return false;
  const { anchor, focus } = core.selection;
  const isLeftToRight = getComputedStyle(line.element).direction !== "rtl";
  // In right-to-left text the left arrow goes forward: false === false gives true.
  const isForward = (direction === "right") === isLeftToRight;
  const offset = pointToOffset(core, focus);
  if (offset === (isForward ? core.length : 0)) {
    const caret = line.view.getAccurateNativeSelectionBoundingRect("focus");
    const isLeaving = !event.shiftKey && core.selection.isCollapsed();
    return isLeaving && inputs.onLeave?.(isForward ? "forward" : "back", caret?.left ?? 0) === true;
  }
  if (event.ctrlKey) return false;
  const item = core.text[focus.path];
  const isInside = isTextItem(item) && (isForward ? focus.offset < itemLength(item) : focus.offset > 0);
  // Without Shift, an arrow on a selection only collapses it, which the browser does itself.
  if (isInside || (!event.shiftKey && !core.selection.isCollapsed())) return false;
  const target = core.selection.moveEdges(core, 0, isForward ? 1 : -1, MoveUnit.CHARACTER).focus;
  // With Shift the anchor stays and the selection grows or shrinks; otherwise both ends land on
  // the target.
  core.setSelection(new LinearEditorSelection(event.shiftKey ? anchor : target, target));
  return true;
}
