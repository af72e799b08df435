/*
 * Moves lines in small outlines and compares what is then to be seen with a short text. Each test
 * opens an outline from indented ids, with extra fields for some of them, calls a move on the root
 * and reads the result through shown. The cases cover plain moves, hidden and closed lines,
 * portals as source and target, rows of a tag's list, and the move command, which goes through
 * moveZibs as well.
 */
import { expect, test, vi } from "vitest";
import { PortalHiddenState, PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const OUTLINE = `
  doc
    a
      a1
      a2
      a3
    b
    c
    portal
  elsewhere
    e
      e1
      e2
`;

/**
 * The order of the ids becomes the order of the items: portalTo("e", "b") gives e the key a0 and b
 * the key a1.
 */
const portalTo = (...ids: string[]): Partial<ZibDocument> => ({
  [ZibFieldKeys.TYPE]: ZibType.PORTAL,
  [ZibFieldKeys.PORTAL_TYPE]: PortalType.PORTAL,
  [ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB]: Object.fromEntries(ids.map((id, i) => [id, { d: `a${i}` }])),
});

/** What an outline shows, each line after its parent: "a(a1 a2) b". */
function shown(root: ZibObject, parent = root): string {
  const children = parent.portalContext(root._id).visibleChildrenZib();
  const texts = children.map((child) => {
    // A portal appears by its id alone. To see its items, shown has to be called with the portal
    // as root.
    const below = child.type === ZibType.PORTAL ? "" : shown(root, child);
    return below ? `${child._id}(${below})` : child._id;
  });
  return texts.join(" ");
}

// Positions count the children as they stand before the move, moved ones included. So a1 and a2
// moved to 3 in a go behind a3, although only one other child is left there.
test.each<[string, (doc: ZibObject, zib: (id: string) => ZibObject) => Promise<unknown>, string]>([
  ["move below another line", (doc, zib) => doc.moveZibs(["b", "c"], zib("a"), 1), "a(a1 b c a2 a3) portal"],
  ["move behind themselves", (doc, zib) => doc.moveZibs(["a1", "a2"], zib("a"), 3), "a(a3 a1 a2) b c portal"],
  [
    "keep their order when they were selected upwards",
    (doc, zib) => doc.moveZibs(["c", "b"], zib("a")),
    "a(b c a1 a2 a3) portal",
  ],
  [
    "stay where they would end up below themselves",
    (doc, zib) => doc.moveZibs(["a", "b"], zib("a1")),
    "a(a1 a2 a3) b c portal",
  ],
  ["shift down", (doc) => doc.shiftZibsRelative(["a1", "a2"], 1), "a(a3 a1 a2) b c portal"],
  ["shift up", (doc) => doc.shiftZibsRelative(["b", "c"], -1), "b c a(a1 a2 a3) portal"],
  ["do not shift out of their parent", (doc) => doc.shiftZibsRelative(["a1"], -1), "a(a1 a2 a3) b c portal"],
  ["leave their parent", (doc) => doc.outdentZib(["a2"]), "a(a1 a3) a2 b c portal"],
  [
    "take what follows along when they leave it",
    (doc) => doc.outdentZib(["a2"], { followingGoAlong: true }),
    "a(a1) a2(a3) b c portal",
  ],
  ["do not leave the document", (doc) => doc.outdentZib(["b"]), "a(a1 a2 a3) b c portal"],
  [
    "come out of a portal with what they showed there, and stay home nowhere else",
    (doc) => doc.moveZibs(["e"], doc, 1, { previousPortalId: "portal", removeFromPreviousPortal: true }),
    "a(a1 a2 a3) e b c portal",
  ],
])("lines %s", async (_, act, after) => {
  const zib = await openOutline(OUTLINE, { portal: portalTo("e") });
  await act(zib("doc"), zib);
  expect(shown(zib("doc"))).toBe(after);
});

test("a hidden sibling is passed without being counted", async () => {
  const zib = await openOutline(OUTLINE, { a2: { hidden_state: PortalHiddenState.HIDDEN } });
  // From a1 at 0 the search passes the hidden a2 without counting it, counts a3 at 2 and inserts
  // at 3. If a2 counted, a1 would stop before a3 and nobody would see a change.
  await zib("doc").shiftZibsRelative(["a1"], 1);
  expect(
    zib("a")
      .childrenZibLazy()
      .map(({ _id }) => _id),
  ).toEqual(["a2", "a3", "a1"]);
});

test("a closed line opens for what is moved below it", async () => {
  const zib = await openOutline(OUTLINE, { a: { is_collapsed: true } });
  await zib("doc").moveZibs(["b"], zib("a"), 3);
  expect(shown(zib("doc"))).toBe("a(a1 a2 a3 b) c portal");
});

test("a portal takes lines in as items and keeps the order that it is given", async () => {
  const zib = await openOutline(OUTLINE, { portal: portalTo("e") });
  vi.spyOn(console, "error").mockImplementation(() => {});
  // A portal takes lines in as items only when it is itself the root of the call. Called on the
  // document, the same move would make it their parent, so it is refused and the answer is empty.
  expect((await zib("doc").moveZibs(["a1", "a2"], zib("portal"), 0)).size).toBe(0);
  expect(shown(zib("portal"))).toBe("e");
  await zib("portal").moveZibs(["a1", "a2"], zib("portal"), 0);
  expect(shown(zib("portal"))).toBe("a1 a2 e");
  // Becoming an item changes no parent: a1 and a2 still stand below a.
  expect(shown(zib("doc"))).toBe("a(a1 a2 a3) b c portal");
  // The items are a1, a2, e. Passing one visible sibling means passing e at 2, so the insertion is
  // at 3.
  await zib("portal").shiftZibsRelative(["a1", "a2"], 1);
  expect(shown(zib("portal"))).toBe("e a1 a2");
});

test("an item that moves below another one leaves the portal together with it", async () => {
  const zib = await openOutline(OUTLINE, { portal: portalTo("e", "b") });
  await zib("portal").moveZibs(["b"], zib("e"), 1);
  expect(shown(zib("portal"))).toBe("e(e1 b e2)");
  // b was an item of its own before it moved below e. If it still were one, it would come back to
  // the top here.
  await zib("e").removeFromPortal("portal");
  expect(shown(zib("portal"))).toBe("");
});

// The first child has no line above it to go under, and a child of the root cannot leave the
// outline.
test.each([
  [["a1"], false, true],
  [["a2"], true, true],
  [["b"], true, false],
])("%j can be indented: %s, outdented: %s", async (ids, canIndent, canOutdent) => {
  const zib = await openOutline(OUTLINE);
  expect([zib("doc").canIndentZib(ids), zib("doc").canOutdentZib(ids)]).toEqual([canIndent, canOutdent]);
});

const tableOf = (tagId: string): Partial<ZibDocument> => ({
  ...portalTo("row"),
  [ZibFieldKeys.PORTAL_TYPE]: PortalType.SEARCH_PORTAL,
  [ZibFieldKeys.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE]: {
    row: { h: PortalHiddenState.ROOT_INCLUDED_IN_FLAT_LIST },
  },
  [ZibFieldKeys.PORTAL_EXPANDED_ZIB]: { row: { e: true } },
  [ZibFieldKeys.SEARCH_PORTAL_ORDER]: SearchPortalOrder.FLAT_LIST,
  [ZibFieldKeys.TYPE_PARENT_DICT]: { [tagId]: { t: true } },
});

test("what leaves a row of a tag's list becomes a row behind it", async () => {
  const row = { [ZibFieldKeys.TYPE_PARENT_DICT]: { tag: { t: true } } };
  const zib = await openOutline("list\ntag\n  row\n    line", { list: tableOf("tag"), row });
  // The parent of the line is a row, so the line moves to the end of the tag instead of behind the
  // row, becomes an instance of the tag, and is then placed among the items of the list just after
  // the row.
  await zib("list").outdentZib(["line"]);
  expect([shown(zib("list")), zib("line").typeParentIds()]).toEqual(["row line", ["tag"]]);
});

test.each([
  ["to another document leaves a portal", "b", "elsewhere", "a(a1 a2 a3) [b c] portal", "e(e1 e2) b c"],
  ["within the document leaves nothing", "b", "a", "a(a1 a2 a3 b c) portal", "e(e1 e2)"],
  ["below itself changes nothing", "a", "a1", "a(a1 a2 a3) b c portal", "e(e1 e2)"],
])("the command to move %s", async (_, id, to, after, elsewhere) => {
  const zib = await openOutline(OUTLINE);
  // c always goes along. When a cannot go below its own child the whole move is refused, so c
  // stays where it was too.
  await zib(id).setParentMove(zib(to), { sourcePortalId: "doc", otherZibIds: ["c"] });
  // The portal that the command leaves has an id unknown beforehand, so its items in brackets
  // stand for it. Pieces cut from a nested text, such as "a(a1", match no child and pass
  // unchanged.
  const itemsOf = (text: string) => {
    const portal = zib("doc")
      .childrenZibLazy()
      .find((child) => child._id === text && child.type === ZibType.PORTAL && text !== "portal");
    return portal ? `[${shown(portal)}]` : text;
  };
  expect(shown(zib("doc")).split(" ").map(itemsOf).join(" ")).toBe(after);
  expect(shown(zib("elsewhere"))).toBe(elsewhere);
});
