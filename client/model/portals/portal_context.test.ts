/*
 * Checks which lines documents and portals show, using small outlines whose fields are set per
 * case. The two tables compare the synchronous and asynchronous lists with one expected order, and
 * the portal table also asks each Zib whether it is visible. The other tests change portals: they
 * take items out and put them back, reorder them, collapse a line in two contexts, and count which
 * readers run again.
 */
import { expect, test } from "vitest";
import { PortalHiddenState, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const { EXPLICITLY_INCLUDED, HIDDEN } = PortalHiddenState;
/**
 * The line named portal is an ordinary one until a case gives it the fields of a portal. The tree
 * elsewhere lies outside doc, so a portal can show something foreign to the document.
 */
const OUTLINE = `
  doc
    a
      a1
      a2
    b
    portal
  elsewhere
    e1
`;

interface Portal {
  /**
   * A string is the item's order key, true an item without a key, and false an item taken out.
   * Items without a key fall back to FIRST_ORDER_KEY, which has to tie with "a0" for the order b,
   * elsewhere, a to come out.
   */
  items: Record<string, string | boolean>;
  /**
   * Every other line is collapsed in the portal, since it records only expanded ones.
   */
  expanded?: string[];
  states?: Record<string, PortalHiddenState>;
}

const portal = ({ items, expanded = [], states = {} }: Portal): Partial<ZibDocument> => ({
  [ZibFieldKeys.TYPE]: ZibType.PORTAL,
  [ZibFieldKeys.PORTAL_TYPE]: PortalType.PORTAL,
  [ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]: mapValues(items, (d) => ({ d })),
  [ZibFieldKeys.PORTAL_EXPANDED_ZIB]: Object.fromEntries(expanded.map((id) => [id, { e: true }])),
  [ZibFieldKeys.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE]: mapValues(states, (h) => ({ h })),
});

/**
 * The first table calls portal while the module loads, so this constant must be set before it.
 */
const mapValues = <A, B>(record: Record<string, A>, map: (value: A) => B) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));

// An explicitly included a1 does not push out a2 here, because the check for such children reads
// the field in which a portal keeps its states. In the portal table the same state on a2 leaves
// out a1.
test.each<[string, Record<string, Partial<ZibDocument>>, string[]]>([
  ["everything in order", {}, ["a", "a1", "a2", "b", "portal"]],
  ["nothing below a collapsed line", { a: { is_collapsed: true } }, ["a", "b", "portal"]],
  ["its children even if its own line is collapsed", { doc: { is_collapsed: true } }, ["a", "a1", "a2", "b", "portal"]],
  ["no hidden line", { a1: { hidden_state: HIDDEN } }, ["a", "a2", "b", "portal"]],
  ["no system line", { b: { is_not_shown_in_editor: true } }, ["a", "a1", "a2", "portal"]],
  [
    "the siblings of a chosen line too",
    { a1: { hidden_state: EXPLICITLY_INCLUDED } },
    ["a", "a1", "a2", "b", "portal"],
  ],
  [
    "not what a portal in it includes",
    { portal: portal({ items: { elsewhere: "a0" } }) },
    ["a", "a1", "a2", "b", "portal"],
  ],
])("a document shows %s", async (_, fields, shown) => {
  const zib = await openOutline(OUTLINE, fields);
  const root = zib("doc").portalContext("doc");
  expect(idsOf(root.getOpenDescendantsSorted())).toEqual(shown);
  expect(idsOf(await root.getOpenDescendantsSortedAsync())).toEqual(shown);
});

// With a and a1 both items, a1 belongs below a and is not listed beside it. It therefore vanishes
// while a is collapsed.
test.each<[string, Portal, string[]]>([
  ["its items by order key, collapsed", { items: { b: "a1", a: "a0" } }, ["a", "b"]],
  [
    "items with equal keys as they were added",
    { items: { b: "a0", elsewhere: true, a: "a0" } },
    ["b", "elsewhere", "a"],
  ],
  ["no item that was taken out", { items: { a: "a0", b: false } }, ["a"]],
  ["what is below expanded items", { items: { a: "a0" }, expanded: ["a"] }, ["a", "a1", "a2"]],
  ["an item below its ancestor only", { items: { a: "a0", a1: "a0" }, expanded: ["a"] }, ["a", "a1", "a2"]],
  ["no item whose ancestor is collapsed", { items: { a: "a0", a1: "a0" } }, ["a"]],
  [
    "only the chosen ones among siblings",
    { items: { a: "a0" }, expanded: ["a"], states: { a2: EXPLICITLY_INCLUDED } },
    ["a", "a2"],
  ],
  ["no hidden one", { items: { a: "a0" }, expanded: ["a"], states: { a1: HIDDEN } }, ["a", "a2"]],
])("a portal shows %s", async (_, description, shown) => {
  const zib = await openOutline(OUTLINE, { portal: portal(description) });
  const root = zib("portal").portalContext("portal");
  expect(idsOf(root.getOpenDescendantsSorted())).toEqual(shown);
  expect(idsOf(await root.getOpenDescendantsSortedAsync())).toEqual(shown);
  // The lists are built downwards, while this check climbs from the Zib to an item, so the two
  // must agree. The portal itself is expected to be invisible, as the root never counts. The id in
  // the pair names the Zib that fails.
  for (const id of ["a", "a1", "a2", "b", "elsewhere", "e1", "portal"]) {
    expect([id, zib(id).portalContext("portal").filteredIsVisibleInPortal()]).toEqual([id, shown.includes(id)]);
  }
});

test("two portals that include each other give finite lists", async () => {
  const zib = await openOutline("p\nq", { p: portal({ items: { q: "a0" } }), q: portal({ items: { p: "a0" } }) });
  // The walk stops at q, since a portal other than the root is closed, so its item p is not
  // reached.
  expect(idsOf(zib("p").portalContext("p").getOpenDescendantsSorted())).toEqual(["q"]);
});

test("what is taken out of a portal and put back is shown again, at the asked place", async () => {
  const zib = await openOutline("portal\nx\ny\nz", { portal: portal({ items: { x: "a0", y: "a0" } }) });
  const shown = () => idsOf(zib("portal").portalContext("portal").visibleChildrenZib());
  await zib("x").removeFromPortal("portal");
  expect(shown()).toEqual(["y"]);
  await zib("x").addToPortal("portal", { position: 1 });
  // At this point the order is y, x, and position 1 puts z between them.
  await zib("z").addToPortal("portal", { position: 1 });
  expect(shown()).toEqual(["y", "z", "x"]);
  await zib("portal").setZibOrderInPortal([zib("x"), zib("z"), zib("y")]);
  expect(shown()).toEqual(["x", "z", "y"]);
});

test("collapsing in a portal leaves the document as it is", async () => {
  const zib = await openOutline(OUTLINE, { portal: portal({ items: { a: "a0" } }) });
  // Both calls reverse the starting state: the portal begins with a collapsed, the document with a
  // open.
  await zib("a").portalContext("portal").setIsCollapsed(false);
  await zib("a").portalContext("doc").setIsCollapsed(true);
  expect(zib("a").portalContext("portal").getIsCollapsed()).toBe(false);
  expect(zib("a").portalContext("doc").getIsCollapsed()).toBe(true);
});

test("expanding one item of a portal wakes only the readers of that item", async () => {
  const zib = await openOutline(OUTLINE, { portal: portal({ items: { a: "a0", b: "a1" } }) });
  const reads: string[] = [];
  const readers = ["a", "b"].map((id) =>
    Tracker.autorun(() => {
      // Each reader runs once when created, which gives the first two entries. A second "b true"
      // would mean that the reader of b depends on the whole portal and not just on its own entry.
      reads.push(`${id} ${zib(id).portalContext("portal").getIsCollapsed()}`);
    }, "test"),
  );
  await zib("a").portalContext("portal").setIsCollapsed(false);
  Tracker.flush();
  expect(reads).toEqual(["a true", "b true", "a false"]);
  for (const reader of readers) reader.stop();
});
