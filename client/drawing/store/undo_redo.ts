import { dequal } from "dequal/lite";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { DrawingPageInfo } from "../items/pages.ts";
import type { DrawingCanvasStore } from "./canvas_store.ts";
import { type DrawingItemDiff, idOfDiff, reverseDiffs } from "./item_diffs.ts";

/** Something outside the canvas that its undo takes back too, such as a highlight in a PDF. */
export interface ForeignStep {
  undo(): Promise<void>;
  redo(): Promise<void>;
}

interface ItemStep {
  diffs: readonly DrawingItemDiff[];
  /** As it stood before the step. */
  selectedItems: readonly string[];
  /** Those before the step, if it has changed them: another window may have other pages by now. */
  pagesInfo?: readonly DrawingPageInfo[];
}

type Step = ItemStep | ForeignStep;
/** What goes and comes back together. */
type DrawingUndoEntry = readonly Step[];

export interface HistoryEvent {
  name: "undo-requested" | "undo-empty" | "undo-applied";
  undoDepth: number;
  redoDepth: number;
}

const MOST_STEPS = 1000;

/**
 * The history of one canvas, for as long as it is open. All that changes between two calls of `closeStep` is one step. It
 * keeps what has changed, never the whole canvas.
 */
export class DrawingUndoRedoModule {
  readonly canUndo = new ReactiveVar<boolean>(false, Object.is, "canUndo");
  readonly canRedo = new ReactiveVar<boolean>(false, Object.is, "canRedo");

  private undoStack: DrawingUndoEntry[] = [];
  private redoStack: DrawingUndoEntry[] = [];
  private before: Required<Omit<ItemStep, "diffs">>;
  /** One at a time: a second press must not overtake the first. */
  private running: Promise<void> = Promise.resolve();

  constructor(
    private readonly store: DrawingCanvasStore,
    private readonly setPages: (pagesInfo: readonly DrawingPageInfo[]) => void,
    /** For whoever looks for a lost stroke later. */
    private readonly record: (event: HistoryEvent) => void = () => {},
    private readonly canSelect = () => true,
  ) {
    this.before = this.present();
  }

  /** Ends the step in progress. A mere change of the selection is none. */
  closeStep(): void {
    const diffs = withoutPassing(this.store.takeDiffs());
    const hasOtherPages = !dequal(this.before.pagesInfo, this.store.getPagesInfo());
    const { selectedItems, pagesInfo } = this.before;
    if (diffs.length > 0 || hasOtherPages) this.push([{ diffs, selectedItems, ...(hasOtherPages && { pagesInfo }) }]);
    this.before = this.present();
  }

  /** The pages were read, or another window has changed them: that is no step of this canvas. */
  acceptPages(): void {
    this.before = { ...this.before, pagesInfo: this.store.getPagesInfo() };
  }

  addForeignStep(step: ForeignStep): void {
    this.closeStep();
    this.push([step]);
  }

  /** All that `run` does, with its waits, goes back in one step. */
  async runAsSingleUndoStep(run: () => Promise<void> | void): Promise<void> {
    this.closeStep();
    const depth = this.undoStack.length;
    try {
      await run();
    } finally {
      this.closeStep();
      const steps = this.undoStack.splice(depth).flat();
      if (steps.length > 0) this.push(steps);
    }
  }

  undo(): Promise<void> {
    return this.enqueue(async () => {
      // What no save has closed yet is the latest step.
      this.closeStep();
      const isEmpty = this.undoStack.length === 0;
      this.note(isEmpty ? "undo-empty" : "undo-requested");
      if (isEmpty) return;
      await this.move(this.undoStack, this.redoStack, "undo");
      this.note("undo-applied");
    });
  }

  redo(): Promise<void> {
    return this.enqueue(async () => {
      this.closeStep();
      await this.move(this.redoStack, this.undoStack, "redo");
    });
  }

  private note(name: HistoryEvent["name"]): void {
    this.record({ name, undoDepth: this.undoStack.length, redoDepth: this.redoStack.length });
  }

  private enqueue(run: () => Promise<void>): Promise<void> {
    const result = this.running.then(run).finally(() => this.updateFlags());
    // Whoever asked for it hears of it, not the next one.
    this.running = result.catch(() => {});
    return result;
  }

  private push(entry: DrawingUndoEntry): void {
    this.undoStack.push(entry);
    if (this.undoStack.length > MOST_STEPS) this.undoStack.shift();
    this.redoStack = [];
    this.updateFlags();
  }

  private async move(from: DrawingUndoEntry[], to: DrawingUndoEntry[], way: "undo" | "redo"): Promise<void> {
    const entry = from.pop();
    if (!entry) return;
    // A step outside the canvas takes a moment, and the next key may already be for its way back.
    (way === "undo" ? this.canRedo : this.canUndo).set(true);
    const opposite: Step[] = [];
    for (const step of way === "undo" ? entry.toReversed() : entry) {
      const back = "diffs" in step ? this.oppositeOf(step) : step;
      if ("diffs" in step) this.apply(step, way);
      else await step[way]();
      if (way === "undo") opposite.unshift(back);
      else opposite.push(back);
    }
    to.push(opposite);
    this.before = this.present();
  }

  private oppositeOf({ diffs, pagesInfo }: ItemStep): ItemStep {
    const present = this.present();
    return { diffs, selectedItems: present.selectedItems, ...(pagesInfo && { pagesInfo: present.pagesInfo }) };
  }

  private apply({ diffs, selectedItems, pagesInfo }: ItemStep, way: "undo" | "redo"): void {
    const { store } = this;
    store.withoutDiffTracking(() => {
      for (const diff of way === "undo" ? reverseDiffs(diffs) : diffs) {
        // Another window may have deleted or restored the item meanwhile.
        if (diff.type === "add") store.addItem(diff.item);
        else if (diff.type === "delete") store.removeItem(diff.item._id);
        else store.updateItem(diff.itemId, diff.changes.after);
      }
    });
    if (pagesInfo && !dequal(store.getPagesInfo(), pagesInfo)) this.setPages(pagesInfo);
    store.selectItems(this.canSelect() ? selectedItems : []);
  }

  private present(): Required<Omit<ItemStep, "diffs">> {
    return { selectedItems: this.store.getSelectedItemIds(), pagesInfo: this.store.getPagesInfo() };
  }

  private updateFlags(): void {
    this.canUndo.set(this.undoStack.length > 0);
    this.canRedo.set(this.redoStack.length > 0);
  }
}

/** What came and went within one step, such as a text that was left empty, is nothing to take back. */
function withoutPassing(diffs: readonly DrawingItemDiff[]): readonly DrawingItemDiff[] {
  const added = new Set(diffs.flatMap((diff) => (diff.type === "add" ? diff.item._id : [])));
  const passing = new Set(
    diffs.flatMap((diff) => (diff.type === "delete" && added.has(diff.item._id) ? diff.item._id : [])),
  );
  return passing.size === 0 ? diffs : diffs.filter((diff) => !passing.has(idOfDiff(diff)));
}
