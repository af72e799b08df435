/*
 * Changes settings on three covers that stand in a row and checks what each cover ends up with,
 * and how many areas the store then holds. Store sizes count covers and areas together, so areas
 * that appear or vanish show up as numbers. The second test follows one area through moving,
 * copying and removal of its covers.
 */
import { expect, test } from "vitest";
import { settingsAround } from "#client/model/payloads/cover_areas.ts";
import { box } from "../items/test_items.ts";
import { DrawingCanvasStore } from "../store/canvas_store.ts";
import { copiesOf, removeItems, withItemsInGroups } from "../store/item_operations.ts";
import { changeCoverSettings } from "./cover_settings.ts";

const usual = { typeInLabelsInQueue: false, autoZoomInQueue: false, hideAllTestOne: true };

function open() {
  const store = new DrawingCanvasStore();
  const covers = ["a", "b", "c"].map((cId, i) => box(cId, { x: 200 * i, occlusionCard: { cId } }));
  store.addItems(covers);
  // `ids` is a string of one-letter ids, so "ab" picks the covers a and b.
  const change = (ids: string, changed: Parameters<typeof changeCoverSettings>[2]) =>
    changeCoverSettings(
      store,
      covers.filter(({ _id }) => ids.includes(_id)),
      changed,
      usual,
    );
  const zoomed = () =>
    covers.flatMap(({ _id }) => (settingsAround(store.getItemsArray(), _id).autoZoomInQueue ? _id : [])).join("");
  return { store, change, zoomed };
}

test("settings of covers count for these alone, and the last ones count where areas overlap", () => {
  const { store, change, zoomed } = open();
  change("a", { autoZoomInQueue: true });
  change("ab", { hideAllTestOne: false });
  expect(zoomed()).toBe("a");
  expect(settingsAround(store.getItemsArray(), "a")).toMatchObject({ autoZoomInQueue: true, hideAllTestOne: false });
  // Changes the area around a and b, which outweighs the one around a alone; there zoom stays on
  // but no longer counts.
  change("ab", { autoZoomInQueue: false });
  expect(zoomed()).toBe("");
  change("c", { autoZoomInQueue: true });
  // Three covers and three areas: around a, around a and b, and around c.
  expect([zoomed(), store.size]).toEqual(["c", 6]);
  // False is the usual value, so the area around c would say nothing more and is removed.
  change("c", { autoZoomInQueue: false });
  expect(store.size).toBe(5);
});

test("an area with settings goes where all of its covers go", () => {
  const { store, change } = open();
  change("ab", { autoZoomInQueue: true });
  const numMoving = (...ids: string[]) => withItemsInGroups(ids, store).length;
  expect([numMoving("a"), numMoving("a", "b")]).toEqual([1, 3]);
  // Beside the others, with an area that lies across both.
  const copies = copiesOf(withItemsInGroups(["a", "b"], store), store, { x: 20, y: 15 });
  store.addItems(copies);
  expect(numMoving("a", "b")).toBe(3);
  // Four items and three copies make 7. Two go, and each area stays, as one of its covers is still
  // there.
  removeItems(store, ["a", copies[0]!._id]);
  expect(store.size).toBe(5);
  // The last cover of the first area takes that area along, so 5 becomes 3.
  removeItems(store, ["b"]);
  expect(store.size).toBe(3);
});
