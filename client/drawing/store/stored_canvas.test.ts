/*
 * Checks how drawings travel between the notes and open canvases, with real stores on a small test
 * outline. Each call of `open` stands for one window: a store, a coordinator that gathers what
 * changed in it, and a `StoredCanvas` that writes those records and takes in what others wrote.
 * Two windows on the same document share nothing else, so what one saves reaches the other through
 * the document's change events. A later `open` of the same document shows what was really stored.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { spreadOverHolders } from "#client/model/payloads/drawing_saves.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { stroke } from "../items/test_items.ts";
import { DrawingCanvasStore } from "./canvas_store.ts";
import { DrawingSaveCoordinator } from "./save_coordinator.ts";
import { StoredCanvas } from "./stored_canvas.ts";

beforeEach(() => registerBuiltInPowerups([]));

/** As a window opens it. It saves only when it is told to: on a busy computer its pause would end in the middle of a test. */
async function open(document: ZibObject) {
  const store = new DrawingCanvasStore();
  // The two need each other: the coordinator writes through `stored`, and `stored` asks the
  // coordinator which items are newer here. That works because `write` reads `stored` when a save
  // runs, by which time it is assigned.
  const coordinator: DrawingSaveCoordinator = new DrawingSaveCoordinator({
    store,
    // Keeps the idle timer from writing until a change is thirty seconds old.
    // `flushPendingSaveWork` does not ask it, so `save` still writes at once.
    mustWait: () => true,
    write: (record) => stored.write(record),
  });
  const stored = new StoredCanvas(
    document,
    store,
    (id) => coordinator.isDirty(id),
    (info) => store.setPagesInfo(info.pagesInfo),
  );
  await stored.load();
  const ids = () =>
    store
      .getItemsArray()
      .map(({ _id }) => _id)
      .sort()
      .join("");
  return { store, coordinator, stored, ids, save: () => coordinator.flushPendingSaveWork() };
}

test("two windows draw on one canvas: each gets what the other has saved, and keeps what it has not", async () => {
  const document = (await openOutline("doc\n  a line"))("doc");
  const [a, b] = [await open(document), await open(document)];
  a.store.addItem(stroke("a"));
  b.store.addItem(stroke("b"));
  await a.save();
  // Window b takes in "a" beside its own unsaved "b", while a knows nothing of "b" until b saves.
  expect([a.ids(), b.ids()]).toEqual(["a", "ab"]);
  await b.save();
  expect([a.ids(), b.ids()]).toEqual(["ab", "ab"]);

  // Both windows now have unsaved work on the same item. When the deletion arrives, b passes over
  // it because "a" is dirty there, so x stays 40. Its own save then brings the item back for both.
  b.store.updateItem("a", { x: 40 });
  a.store.removeItem("a");
  await a.save();
  expect(b.store.getItem("a")).toMatchObject({ x: 40 });
  await b.save();
  expect([a.ids(), (await open(document)).ids()]).toEqual(["ab", "ab"]);
});

test("another window's page stays when this one draws", async () => {
  const document = (await openOutline("doc"))("doc");
  const [a, b] = [await open(document), await open(document)];
  a.store.setPagesInfo([{}, {}]);
  // `setPagesInfo` alone marks nothing as unsaved; without this call the record would carry no
  // pages.
  a.coordinator.markPagesChanged();
  await a.save();
  b.store.addItem(stroke("b"));
  // This record has no `pagesInfo`, and the save of a has already stamped both versions, so the
  // page info is not written again.
  await b.save();
  expect([b.store.getPagesInfo().length, document.getExtraDrawingInfo().pagesInfo.length]).toEqual([2, 2]);
});

test("what cannot be read is left as it is stored, and a hundred strokes add no line to the outline", async () => {
  const unknown = { _id: "u", type: "hologram" };
  const broken = { ...stroke("n"), x: null };
  const zib = await openOutline("doc\n  a line", {
    doc: { drawing_items: { u: { i: unknown }, n: { i: broken }, s: { i: stroke("s") } } } as object,
  });
  const canvas = await open(zib("doc"));
  expect(canvas.ids()).toBe("s");
  // With "s" that makes 151 items. The outline ends up with two children: the visible line, and
  // one hidden holder.
  canvas.store.addItems(Array.from({ length: 150 }, (_, i) => stroke(`new${i}`)));
  await canvas.save();
  const children = await zib("doc").childrenZibAsync();
  expect(children.map((child) => !!child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR])).toEqual([false, true]);
  // A record names just the items that changed or were deleted in the store. These two never got
  // into it, so no save touches them.
  expect(zib("doc").drawing_items).toMatchObject({ u: { i: unknown }, n: { i: { x: null } } });
  expect((await open(zib("doc"))).store.size).toBe(151);
});

test("what was written on a sticky note of an old drawing stays above it, and below what comes later", async () => {
  const ink = (id: string) => ({ i: { ...stroke(id), zIndex: undefined }, ",u": 1 });
  const drawing = { b: ink("b"), note: { i: stroke("note", { zIndex: 5 }), ",u": 1 }, a: ink("a") };
  const document = (await openOutline("doc", { doc: { drawing_items: drawing } as object }))("doc");
  const { save, store, stored } = await open(document);
  // Must come before the new stroke asks for its number. "b" and "a" get the next free numbers
  // above the note's 5, and "new" then lands above those.
  stored.numberOldItems({ isKept: true });
  store.addItem(stroke("new", { zIndex: store.getZIndexForNewItem() }));
  await save();
  const again = await open(document);
  // Does nothing here, as the save has stamped the order version. The order below therefore rests
  // on stored numbers: had "b" and "a" still none, they would lie beneath the note.
  again.stored.numberOldItems({ isKept: true });
  expect(again.store.getItemsSortedByZIndex().map(({ _id }) => _id)).toEqual(["note", "b", "a", "new"]);
});

test("an item that lies on two holders is one, and is gone only when it lives on neither", async () => {
  const area = { ...stroke("area"), occlusionCard: { cId: "c" } };
  const many = Object.fromEntries(Array.from({ length: 60 }, (_, i) => [`s${i}`, { i: stroke(`s${i}`), ",u": 1 }]));
  // The dead copy of "area" was written later (2 against 1) but lies on another holder, so it does
  // not count against the live one. Of the two live copies of "s0", the one with time 3 wins over
  // time 1, hence x is 7.
  const zib = await openOutline("doc\n  one\n  two", {
    doc: { drawing_items: { area: { i: area, ",u": 1 } } } as object,
    one: {
      applied_powerups: { dr: { v: true } },
      drawing_items: { area: { i: { ...area, deletedAt: 2 }, ",u": 2 }, ...many },
    } as object,
    two: {
      applied_powerups: { dr: { v: true } },
      drawing_items: { s0: { i: stroke("s0", { x: 7 }), ",u": 3 } },
    } as object,
  });
  const { store, save } = await open(zib("doc"));
  expect([store.size, store.getItem("s0")!.x, store.getItem("area")?._id]).toEqual([61, 7, "area"]);
  // Sixty strokes and the area make 61; a second "s0" left in the spatial search would make 62.
  expect(store.queryRect({ x: 0, y: 0, width: 500, height: 500 })).toHaveLength(61);
  expect((await zib("doc").getAllAliveDrawingItems()).filter(({ _id }) => _id === "s0")).toMatchObject([{ x: 7 }]);
  store.removeItems(["area", "s0"]);
  await save();
  // 61 less two. "s0" lived on two holders, so a deletion that missed one copy would bring it back
  // here.
  expect((await open(zib("doc"))).store.size).toBe(59);
});

test("strokes that move to other holders stay on an open canvas", async () => {
  const many = Array.from({ length: 250 }, (_, i) => [`s${i}`, { i: stroke(`s${i}`), ",u": 1 }]);
  const zib = await openOutline("doc", { doc: { drawing_items: Object.fromEntries(many) } as object });
  const { store } = await open(zib("doc"));
  await spreadOverHolders(zib("doc"), zib("doc"));
  expect(await zib("doc").getDrawingItemChildrenZibs()).toHaveLength(2);
  // The canvas takes changes in a microtask; a timer lets that finish before the count.
  await new Promise((done) => setTimeout(done));
  expect(store.size).toBe(250);
});

test("what another window writes while this one still writes the same item is shown afterwards", async () => {
  const document = (await openOutline("doc"))("doc");
  const a = await open(document);
  a.store.addItem(stroke("a"));
  await a.save();
  a.store.updateItem("a", { x: 1 });
  const write = document.setDrawingItemDiffs__RUNS_IN_WORKER__.bind(document);
  // The foreign change to x 2 comes while "a" still counts as being written. The timer inside lets
  // the canvas notice it and set it aside before the write resolves.
  vi.spyOn(document, "setDrawingItemDiffs__RUNS_IN_WORKER__").mockImplementationOnce(async (diffs) => {
    await write(diffs);
    await document.update({ "drawing_items.a.i": stroke("a", { x: 2 }) });
    await new Promise((done) => setTimeout(done));
  });
  await a.save();
  // The holder that was set aside is looked at again in a timer after the write, so the value may
  // come a little after `save` resolves.
  await vi.waitFor(() => expect(a.store.getItem("a")!.x).toBe(2));
});

test("erased strokes are forgotten after a month, once they outnumber the others", async () => {
  const now = Date.now();
  const dead = (_id: string, deletedAt: number) => ({ i: { ...stroke(_id), deletedAt }, ",u": 1 });
  // Two erased strokes stand against one live one, which is enough for the clearing at the end of
  // `load`. The one erased 40 days ago loses its content, the one erased a second ago keeps it.
  const drawing_items = {
    old: dead("old", now - 40 * 86_400_000),
    new: dead("new", now - 1000),
    a: { i: stroke("a") },
  };
  const document = (await openOutline("doc", { doc: { drawing_items } as object }))("doc");
  const { store, save } = await open(document);
  expect(document.drawing_items).toMatchObject({
    old: { i: null },
    new: { i: { _id: "new" } },
    a: { i: { _id: "a" } },
  });
  store.addItem(stroke("b"));
  await save();
  expect((await open(document)).ids()).toBe("ab");
});
