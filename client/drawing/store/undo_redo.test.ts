/*
 * Checks the undo history of one canvas against a real store, along with the operations that
 * remove, move and copy items. The store gathers diffs, and `closeStep` turns those since the last
 * call into one step; a test that forgets it gets its actions merged. Undo and redo are
 * asynchronous and queue up, so their promises must be awaited before the store is looked at.
 */
import { expect, test } from "vitest";
import type { DrawingItem } from "../items/drawing_item.ts";
import { box, stroke } from "../items/test_items.ts";
import { DrawingCanvasStore } from "./canvas_store.ts";
import { copiesOf, moveItems, removeItems } from "./item_operations.ts";
import { DrawingUndoRedoModule } from "./undo_redo.ts";

function open() {
  const store = new DrawingCanvasStore();
  const undoRedo = new DrawingUndoRedoModule(store, (pages) => store.setPagesInfo(pages));
  // Closes the step at once, so each stroke is an entry of its own.
  const draw = (id: string) => {
    store.addItem(stroke(id));
    undoRedo.closeStep();
  };
  const ids = () =>
    store
      .getItemsArray()
      .map(({ _id }) => _id)
      .join("");
  return { store, undoRedo, draw, ids };
}

test("steps go back and come again in their order, also when the keys are faster", async () => {
  const { undoRedo, draw, ids } = open();
  for (const id of "abc") draw(id);
  // The second undo is asked for before the first has run. Queued, they take away "c" and then
  // "b".
  await Promise.all([undoRedo.undo(), undoRedo.undo()]);
  expect(ids()).toBe("a");
  await Promise.all([undoRedo.redo(), undoRedo.redo()]);
  expect(ids()).toBe("abc");
  await undoRedo.undo();
  // A new step empties the redo stack, so the redo that follows finds nothing and "c" stays away.
  draw("d");
  await undoRedo.redo();
  expect(ids()).toBe("abd");
});

test("whoever takes back what takes a moment can ask for it again at once, unless it fails", async () => {
  const { undoRedo } = open();
  const seen: boolean[] = [];
  const look = () => seen.push(undoRedo.canRedo.getNonReactive());
  for (const isWritten of [true, false]) {
    const undo = async () => {
      look();
      if (!isWritten) throw new Error("not written");
    };
    // Adding a step clears what could be redone, so the second round starts with `canRedo` false
    // again.
    undoRedo.addForeignStep({ undo, redo: async () => {} });
    // The failure reaches whoever called `undo`, so it is caught here. The entry is already off
    // the undo stack and is not put on the other one, which is why the last flag is false.
    await undoRedo.undo().catch(() => {});
    look();
  }
  expect(seen).toEqual([true, true, true, false]);
});

test("an item that another window has deleted meanwhile does not end undo", async () => {
  const { store, undoRedo, draw, ids } = open();
  for (const id of "ab") draw(id);
  store.updateItem("a", { x: 50 });
  undoRedo.closeStep();
  // Comes in as a change from storage, so it makes no step. The undo after it meets a change of an
  // item that is gone, and must neither fail nor bring "a" back.
  store.applyFromStorage(() => store.removeItem("a"));
  await undoRedo.undo();
  draw("c");
  await undoRedo.undo();
  expect(ids()).toBe("b");
});

test("several steps of one action go back together, with the pages and the arrows", async () => {
  const { store, undoRedo } = open();
  const arrow = { ...box("arrow"), type: "arrow" as const, arrowType: "single", shape: "straight" as const };
  store.addItems([box("box"), { ...arrow, snapHeadOntoItemId: "box", snapHeadEdge: "left" }]);
  undoRedo.closeStep();
  const before = store.getItem("arrow");
  // The inner `closeStep` makes two steps, the removal and the pages. They are joined into one
  // entry, so a single undo reverses both, the later first.
  await undoRedo.runAsSingleUndoStep(() => {
    removeItems(store, ["box"]);
    undoRedo.closeStep();
    store.setPagesInfo([{ background: "blank" }]);
  });
  expect(store.getItem("arrow")).not.toHaveProperty("snapHeadOntoItemId");
  await undoRedo.undo();
  // Undo writes to the arrow again, so its `updatedAt` may differ while all else must match.
  expect([store.getItem("arrow"), store.getPagesInfo()]).toEqual([{ ...before, updatedAt: expect.any(Number) }, []]);
});

test("a text that was left empty is no step", async () => {
  const { store, undoRedo, draw, ids } = open();
  draw("a");
  store.addItem(box("b"));
  store.removeItem("b");
  // Adding and deleting "b" cancel out within the step, so nothing is pushed and the undo takes
  // away "a".
  undoRedo.closeStep();
  await undoRedo.undo();
  expect(ids()).toBe("");
});

test("pages that came from elsewhere stay when a stroke goes back", async () => {
  const { store, undoRedo, draw, ids } = open();
  const show = (count: number) => {
    store.setPagesInfo(Array.from({ length: count }, () => ({})));
    // Makes these pages the state to compare with. Without it the next `closeStep` would see
    // changed pages and record them as part of a step.
    undoRedo.acceptPages();
  };
  show(3);
  draw("a");
  show(4);
  await undoRedo.undo();
  expect([ids(), store.getPagesInfo().length]).toEqual(["", 4]);
  await undoRedo.redo();
  expect([ids(), store.getPagesInfo().length]).toEqual(["a", 4]);
});

test("arrows follow a box that the keys move, and go back with it", async () => {
  const { store, undoRedo } = open();
  const arrow = {
    ...box("arrow", { y: 25, width: 100 }),
    type: "arrow" as const,
    arrowType: "single",
    shape: "straight",
  };
  store.addItems([
    box("box", { x: 100 }),
    { ...arrow, snapHeadOntoItemId: "box", snapHeadEdge: "left" } as DrawingItem,
  ]);
  undoRedo.closeStep();
  moveItems(store, new Set(["box"]), { x: 10, y: 0 });
  undoRedo.closeStep();
  // The arrow's head sits on the box's left edge, which goes from 100 to 110. Its tail stays at 0,
  // so the width grows by 10.
  expect(store.getItem("arrow")).toMatchObject({ x: 0, width: 110 });
  await undoRedo.undo();
  expect(store.getItem("arrow")).toMatchObject({ x: 0, width: 100 });
});

test("copies make cards of their own, and a highlight of a PDF has none", () => {
  const { store } = open();
  const area = (id: string) => box(id, { occlusionCard: { cId: "card" } });
  const highlight = { ...box("highlight"), type: "pdf_area_highlight", zibId: "note" } as unknown as DrawingItem;
  const copies = copiesOf([area("a"), highlight, area("b")], store, { x: 5, y: 0 });
  const cards = copies.map(({ occlusionCard }) => occlusionCard!.cId);
  // Two copies, as the highlight is left out; they share one new card, just as their originals
  // shared "card".
  expect([copies.length, new Set(cards).size, cards.includes("card")]).toEqual([2, 1, false]);
});

test("a cover that was cut comes back with its card, but not beside itself", () => {
  const { store } = open();
  const cover = box("cover", { occlusionCard: { cId: "card" } });
  // The last argument names the cards that were cut. A copy may keep such a card as long as no
  // item in the store has it, which ends once the first paste is added.
  const paste = () => copiesOf([cover], store, { x: 0, y: 0 }, new Set(["card"]));
  const [pasted] = paste();
  expect(pasted!.occlusionCard!.cId).toBe("card");
  store.addItem(pasted!);
  expect(paste()[0]!.occlusionCard!.cId).not.toBe("card");
});
