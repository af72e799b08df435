/*
 * Runs PageManager on a real store and undo module and checks what happens to items when pages are
 * moved, deleted, cleared or added. The view and the question about removal are stubs. Results are
 * read right after a page change, so an undo step has to apply it before the call returns.
 */
import { expect, test } from "vitest";
import type { DrawingItem } from "../items/drawing_item.ts";
import { PAGE_GAP } from "../items/pages.ts";
import { stroke } from "../items/test_items.ts";
import { DrawingCanvasStore } from "../store/canvas_store.ts";
import { DrawingUndoRedoModule } from "../store/undo_redo.ts";
import { PageManager } from "./page_manager.ts";

/**
 * Lets everything go, so deletePage gets back as many items as it asked about and carries on.
 */
const removable = async (items: readonly DrawingItem[]) => items;

test("what lies on a page goes where it goes, whatever the sizes of the others", async () => {
  const pages = [{ height: 1100 }, { height: 600, width: 1250 }, { height: 1100 }];
  const store = new DrawingCanvasStore(undefined, pages);
  const setPages = store.setPagesInfo.bind(store);
  const undoRedo = new DrawingUndoRedoModule(store, setPages);
  const shown: number[] = [];
  const zoomModule = {
    getVisibleWorkspaceRect: () => ({ x: 0 }),
    alignTopLeftOfCanvasToWorkspacePoint: ({ y }: { y: number }) => shown.push(y),
  };
  const manager = new PageManager({ store, undoRedo, setPages, removable, zoomModule: zoomModule as never });
  const placeOf = (id: string) => [store.getItem(id)?.x, store.getItem(id)?.y];
  // The second begins in the gap below the first page.
  store.addItems([stroke("first", { x: 200, y: 20 }), stroke("gap", { x: 200, y: 1105 }), stroke("wide", { y: 1110 })]);
  // The page tops become 0, 610 and 1720, so both strokes of the moved page go down by 1720.
  manager.reorderPages(0, 2);
  expect(["first", "gap", "wide"].map(placeOf)).toEqual([
    [200, 1740],
    [200, 2825],
    [0, 0],
  ]);
  // Whoever moves it once more has to see it.
  expect(shown).toEqual([1720 - PAGE_GAP]);
  // Takes "wide" along. Without the page of 1250 the others start at x 0 instead of 200, and
  // "first" shifts with its page.
  await manager.deletePage(0);
  expect(["first", "wide"].map(placeOf)).toEqual([
    [0, 1130],
    [undefined, undefined],
  ]);
});

test("pages are missing where something lies below the last one", async () => {
  const store = new DrawingCanvasStore(undefined, [{}]);
  const setPages = store.setPagesInfo.bind(store);
  const undoRedo = new DrawingUndoRedoModule(store, setPages);
  // An empty view will do: the index is passed in below, and adding missing pages does not scroll.
  const manager = new PageManager({ store, undoRedo, setPages, removable, zoomModule: {} as never });
  store.addItem(stroke("lost", { y: 2500 }));
  expect(manager.countMissingPages()).toBe(2);
  // Has to spare the stroke below the last page: without it no page would be missing any more.
  await manager.clearCurrentPage(0);
  manager.addMissingPages();
  expect([manager.getPageCount(), manager.countMissingPages()]).toEqual([3, 0]);
});

test("a page stays when something on it is to stay", async () => {
  const store = new DrawingCanvasStore(undefined, [{}, {}]);
  const setPages = store.setPagesInfo.bind(store);
  const undoRedo = new DrawingUndoRedoModule(store, setPages);
  const options = { store, undoRedo, setPages, zoomModule: {} as never };
  const manager = new PageManager({ ...options, removable: async (items) => items.slice(1) });
  store.addItems([stroke("noted", { y: 20 }), stroke("other", { y: 40 })]);
  // Only one of the two may go, so the page and both items stay; clearing then removes just that
  // one.
  await manager.deletePage(0);
  expect([manager.getPageCount(), store.size]).toEqual([2, 2]);
  await manager.clearCurrentPage(0);
  expect(store.getItemsArray().map(({ _id }) => _id)).toEqual(["noted"]);
});
