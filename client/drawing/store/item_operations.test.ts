/*
 * Each test fills a store of its own with a few items, runs the operations on it and compares the
 * ids that come back, order included.
 */
import { expect, test } from "vitest";
import type { DrawingItem, ImageItem } from "../items/drawing_item.ts";
import { box } from "../items/test_items.ts";
import { DrawingCanvasStore } from "./canvas_store.ts";
import { arrangeItems, copiesOf, frameAround, withBranches, withItemsInGroups } from "./item_operations.ts";

const picture = (_id: string, fields: Partial<ImageItem> = {}): ImageItem => ({
  ...{
    _id,
    type: "image",
    url: "",
    createdAt: 1,
    x: 0,
    y: 0,
    width: 200,
    height: 200,
    rotation: 0,
    opacity: 1,
    zIndex: 1,
  },
  ...fields,
});

test("covers go with the picture below them, and not with a copy that lies over it", () => {
  const store = new DrawingCanvasStore();
  const cover = (_id: string, x: number) => box(_id, { x, y: 100, zIndex: 2, occlusionCard: { cId: _id } });
  store.addItems([picture("leaf"), cover("vein", 40), cover("beside", 300), box("words", { y: 100, zIndex: 3 })]);
  const goingWith = (id: string) => withItemsInGroups([id], store).map(({ _id }) => _id);
  expect(goingWith("leaf")).toEqual(["leaf", "vein"]);
  // The store's highest number is 3, so the copied leaf gets 4 and the copied vein 5. The middle
  // of vein now lies on both pictures, and the highest one below the cover decides: leaf (1) for
  // vein (2), the copied leaf (4) for the copied vein (5).
  const copies = copiesOf(withItemsInGroups(["leaf"], store), store, { x: 20, y: 20 });
  store.addItems(copies);
  expect(goingWith("leaf")).toEqual(["leaf", "vein"]);
  expect(goingWith(copies[0]!._id)).toEqual(copies.map(({ _id }) => _id));
});

test("in a drawing from before there were numbers, a group lies below all, and an item passes one neighbour", () => {
  const store = new DrawingCanvasStore();
  store.addItems(["a", "b", "c", "d"].map((id, i) => ({ ...box(id), createdAt: i, zIndex: undefined })));
  const order = () => store.getItemsSortedByZIndex().map(({ _id }) => _id);
  const group = frameAround(store.getItemsArray(), store)!;
  store.addItem(group);
  // The group came in at -1, one below a missing number taken as 0. Moving forward first numbers
  // all items from 1 to 5, so b has 3, c 4 and d 5. Then b goes halfway between c and d, to 4.5.
  arrangeItems(store, new Set(["b"]), "forward");
  expect(order()).toEqual([group._id, "a", "c", "b", "d"]);
});

test("a node goes with the nodes below it, and a picture on its branch stays with its own", () => {
  const store = new DrawingCanvasStore();
  const node = (_id: string) => ({ ...box(_id), type: "mindmap" }) as unknown as DrawingItem;
  const line = (tail: string, head: string) =>
    ({
      ...box(`${tail}-${head}`),
      ...{ type: "arrow", arrowType: "line", snapTailOntoItemId: tail, snapHeadOntoItemId: head },
    }) as unknown as DrawingItem;
  // The tail is the parent and the head its child. The photo is dropped as a child of wall because
  // it is no node, so the walk never reaches the caption behind it. The frame is no node either,
  // so its line to cell brings nothing along.
  store.addItems([
    ...["cell", "wall", "wood", "caption"].map(node),
    ...[picture("photo"), box("frame")],
    ...[line("cell", "wall"), line("wall", "wood"), line("wall", "photo"), line("photo", "caption")],
    line("frame", "cell"),
  ]);
  const goingWith = (id: string) => withBranches([store.getItem(id)!], store).map(({ _id }) => _id);
  expect(goingWith("cell")).toEqual(["cell", "wall", "wood"]);
  expect(goingWith("frame")).toEqual(["frame"]);
});
