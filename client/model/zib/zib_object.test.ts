/*
 * Runs Zib methods against small collections that `openOutline` builds from indented text, where
 * `zib("a")` looks up the line of that name. Most tests write through one method and then read the
 * live Zib again, so they cover both the stored result and the fact that a held object follows it.
 * The later tests deal with moves, sorting and copies, whose expected values are whole child lists
 * in order. Spies on the graph count loads, and spies on `console` keep refused changes quiet.
 */
import { expect, test, vi } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { LazyCacheFields, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { idsOf, openOutline } from "./test_zibs.ts";
import { MakeZibObject, PortalView } from "./zib_object.ts";

test("a held Zib shows what is written later, and keeps its identity", async () => {
  const zib = await openOutline("a");
  const held = zib("a");
  // The update names another `_id` as well, yet only `key` changes: the Zib is still found under
  // "a", as the same object.
  await held.update({ _id: "z", owner: "o", key: ["new"] });
  expect(held.key).toEqual(["new"]);
  expect(zib("a")).toBe(held);
  expect([held._id, held.owner]).toEqual(["a", zib("a").owner]);
});

test("a record from elsewhere keeps unknown keys, but none hides a method", () => {
  // `remove`, `update` and `constructor` are all reachable through the prototype, so
  // `MakeZibObject` deletes them from the document, while `strange` is not and stays.
  const zib = MakeZibObject({ _id: "a", strange: 1, remove: 2, update: "x", constructor: 3 } as never);
  expect(zib).toMatchObject({ strange: 1 });
  expect(typeof zib.update).toBe("function");
});

test("looking at all fields of a Zib starts no load", async () => {
  const zib = await openOutline("a\n  b");
  const load = vi.spyOn(zib("a").getTinyGraph(), "getBackKeyReferencesAsync");
  // Spreading and stringifying read every enumerable field. A lazy cache that was enumerable would
  // be read here too and begin to load.
  JSON.stringify({ ...zib("a") });
  expect(Object.keys(zib("a"))).not.toContain(LazyCacheFields.KEY_REFERENCES_LAZY_CACHE);
  expect(load).not.toHaveBeenCalled();
  // A lazy cache that is not listed among the keys still answers when it is asked for by name.
  expect(zib("a")[LazyCacheFields.CHILDREN_LAZY_CACHE]).toEqual(["b"]);
});

test("a relation is loaded once for all who ask, and again after a failure", async () => {
  const zib = await openOutline("a\n  b");
  // Only the first call is rejected. Later ones reach the real method, so the second round can
  // succeed.
  const load = vi.spyOn(zib("a").getTinyGraph(), "getUnsortedChildrenAsync").mockRejectedValueOnce(new Error("no"));
  const both = await Promise.allSettled([zib("a").ensureLoadChildrenIdsAsync(), zib("a").ensureLoadChildrenIdsAsync()]);
  expect(both.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  // Both callers got the rejection of one shared load. The failed promise must not be kept, or the
  // next round would fail without a second call.
  expect(load).toHaveBeenCalledTimes(1);
  await Promise.all([zib("a").ensureLoadChildrenIdsAsync(), zib("a").ensureLoadChildrenIdsAsync()]);
  expect(load).toHaveBeenCalledTimes(2);
});

test("views of a Zib read through to it, know their portal and stay the same", async () => {
  const zib = await openOutline("a\np\nq");
  const view = zib("a").portalContext("p");
  expect(view).toBe(zib("a").portalContext("p"));
  // `viewInPortal` unwraps a view first, so asking a view for another portal gives a view of the
  // Zib itself and not a view of a view.
  expect(view.portalContext("q").portalId).toBe("q");
  expect(view).toBeInstanceOf(PortalView);
  await view.update({ key: ["new"] });
  // The write through the view lands in the Zib, and `portalId` stays on the view alone.
  expect([view.key, zib("a").key, zib("a").portalId]).toEqual([["new"], ["new"], undefined]);
});

test("moved Zibs stand where they were put, also within the same parent", async () => {
  const zib = await openOutline("p\n  a\n  b\n  c\nx\ny");
  // `y` follows `x` in the same move, so position 0 places the pair before `a`.
  await zib("x").setParent(zib("p"), 0, { extraFollowingSiblings: [zib("y")] });
  expect(idsOf(zib("p").childrenZibLazy())).toEqual(["x", "y", "a", "b", "c"]);
  // `c` already stands below `p`. Position 1 puts it between `x` and `y`, and the others keep
  // their order.
  await zib("c").setParent(zib("p"), 1);
  expect(idsOf(zib("p").childrenZibLazy())).toEqual(["x", "c", "y", "a", "b"]);
  const key = zib("a")[ZibFieldKeys.PARENT_FRACTIONAL_INDEX];
  // Without a parent the Zib gets `null` there, but keeps its old fractional index.
  await zib("a").setParent(undefined);
  expect([zib("a").parent, zib("a")[ZibFieldKeys.PARENT_FRACTIONAL_INDEX]]).toEqual([null, key]);
});

test.each([
  ["below its own grandchild", "top", "below"],
  ["below itself", "top", "top"],
  ["below a plain portal", "other", "portal"],
  ["away from its parent, being a powerup's own", "powerup", "other"],
])("a Zib does not move %s", async (_, moved, parent) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const zib = await openOutline("top\n  a\n    below\nother\nportal\npowerup", {
    portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL },
    powerup: { rcrt: "d" },
  });
  // A spread copy is needed because the held Zib is the live document; compared with itself it
  // would always be equal.
  const before = { ...zib(moved) };
  // A refused move resolves without throwing, so the proof is that no field changed.
  await zib(moved).setParent(zib(parent));
  expect({ ...zib(moved) }).toEqual(before);
});

test("two moves at once never put Zibs below each other", async () => {
  const zib = await openOutline("a\nb");
  // Both moves are valid when they are asked for. The first puts `a` below `b`, so the check for
  // the second has to see that result and refuse.
  await Promise.all([zib("a").setParent(zib("b")), zib("b").setParent(zib("a"))]);
  expect([zib("a").parent, zib("b").parent]).toEqual(["b", null]);
});

test("only the property of a slot has to stay a descriptor", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The key of `property` refers to `slot`, which is what makes it the property of a slot; `line`
  // has the same parent but no such reference.
  const toSlot = [{ i: RichTextElementKind.ZIB, _id: "slot" }];
  const zib = await openOutline("slot\np\n  property\n  line", {
    slot: { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } } },
    property: { key: toSlot, type: ZibType.DESCRIPTOR },
  });
  await zib("property").setType(ZibType.CONCEPT);
  await zib("line").setType(ZibType.CONCEPT);
  expect([zib("property").type, zib("line").type]).toEqual([ZibType.DESCRIPTOR, ZibType.CONCEPT]);
});

test("sorting keeps empty lines with what they follow and properties in front", async () => {
  const zib = await openOutline("p\n  c\n  empty\n  B\n  slot\n  a", {
    empty: { key: [] },
    slot: { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } } },
  });
  await zib("p").sortChildren();
  // `empty` followed `c` and moves with it, and `B` sorts between `a` and `c` regardless of case.
  // `slot` stays in front in both directions.
  expect(idsOf(zib("p").childrenZibLazy())).toEqual(["slot", "a", "B", "c", "empty"]);
  await zib("p").sortChildren("DESC");
  expect(idsOf(zib("p").childrenZibLazy())).toEqual(["slot", "c", "empty", "B", "a"]);
});

test("sorting goes by numbers and letters as people do", async () => {
  const zib = await openOutline("p\n  Part 10\n  Zebra\n  Part 2\n  Äpfel");
  await zib("p").sortChildren();
  // "Part 2" comes before "Part 10" because digits compare as numbers, and "Ä" sorts with "A"
  // rather than after "Z".
  expect(idsOf(zib("p").childrenZibLazy())).toEqual(["Äpfel", "Part 2", "Part 10", "Zebra"]);
});

test("a copy refers to its own parts, also when it is made inside the original", async () => {
  const reference = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
  const zib = await openOutline("p\n  a\n    b\n  c\nout", {
    b: { key: [reference("c"), reference("out")], value: ["v"] },
    c: { drawing_items: { box: { i: { _id: "box", type: "rect", occlusionCard: { cId: "x", linkedZibId: "b" } } } } },
  });
  // The target lies inside the subtree being copied, so the copy must cover what was there before
  // and not its own new lines.
  await zib("p").duplicateSubtreeFromThisInto(zib("a"));
  // The first child is the original `b`; the copies of `a` and `c` come after it, and `p` itself
  // is not copied.
  const [, copyOfA, copyOfC] = zib("a").childrenZibLazy();
  expect([copyOfA!.key, copyOfC!.key]).toEqual([["a"], ["c"]]);
  expect(copyOfA!.childrenZibLazy().map(({ key, value }) => [key, value])).toEqual([
    [[reference(copyOfC!._id), reference("out")], ["v"]],
  ]);
  // Links inside drawings are rewritten like references in text: the cover in the copy of `c`
  // points to the copy of `b`. The reference to `out`, which was not copied, stays as it was.
  const linked = copyOfC!.drawing_items!.box!.i!.occlusionCard!.linkedZibId;
  expect(linked).toBe(copyOfA!.childrenZibLazy()[0]!._id);
});
