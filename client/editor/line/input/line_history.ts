/*
 * Keeps undo and redo for one editor as snapshots of its items and selection. The current state
 * stands in neither list: a change moves it to the past, and undo and redo pass it from one list
 * to the other. It relies on note being called after each change.
 */
import type { LinearItem } from "../items/items.ts";
import type { LinearEditor } from "../items/linear_editor.ts";

/** Typing without a longer pause is one step. */
const PAUSE_MS = 700;
const MAX_STEPS = 200;

interface Step {
  text: readonly LinearItem[];
  selection?: { anchor: number; focus: number };
}

/** Undo for a field that belongs to no note: the browser's own undo knows nothing of the items. */
export class LineHistory {
  private readonly past: Step[] = [];
  private future: Step[] = [];
  private now: Step;
  private lastChange = Number.NEGATIVE_INFINITY;

  constructor(private readonly editor: LinearEditor) {
    this.now = this.snapshot();
  }

  /** The text has just changed. */
  note(): void {
    // Compared by identity, so a call without a new list of items adds no step and keeps the redo
    // list.
    if (this.editor.text === this.now.text) return;
    const time = performance.now();
    // The pause counts from the last change, not from the start of the step: changes at 0, 500 and
    // 1100 ms are one step, as the gaps are 500 and 600.
    if (time - this.lastChange > PAUSE_MS) {
      this.past.push(this.now);
      if (this.past.length > MAX_STEPS) this.past.shift();
    }
    this.lastChange = time;
    this.future = [];
    this.now = this.snapshot();
  }

  endStep(): void {
    // Any later time is more than a pause away from this, so the next change begins a new step.
    this.lastChange = Number.NEGATIVE_INFINITY;
  }

  undo(): void {
    this.go(this.past, this.future);
  }

  redo(): void {
    this.go(this.future, this.past);
  }

  forget(): void {
    this.past.length = 0;
    this.future = [];
    this.now = this.snapshot();
    this.endStep();
  }

  private go(from: Step[], to: Step[]): void {
    const step = from.pop();
    if (!step) return;
    to.push(this.now);
    this.now = step;
    this.endStep();
    const { editor } = this;
    editor.setText(step.text, { dontOnChange: true });
    // The editor's own list is taken over before onChange runs, so that a note called from there
    // finds nothing new and leaves the redo list alone.
    this.now = { ...step, text: editor.text };
    if (step.selection) editor.setSelection(editor.selectionAt(step.selection.anchor, step.selection.focus));
    editor.onChange();
  }

  private snapshot(): Step {
    return { text: this.editor.text, selection: this.editor.selectionOffsets() };
  }
}
