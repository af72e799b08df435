/*
 * Checks that a list of backlinks and the documents behind it agree: where a line lands at home,
 * and when it stays in the list or leaves it. Each test builds a small outline from indented text
 * and writes a reference to `doc` into the key of a line. Some then work through the outline
 * controller, others through `port` alone. The list has three levels: its root, a portal for each
 * note with backlinks below it, and the lines.
 */
import { expect, test } from "vitest";
import { idsOf, openOutline } from "#client/model/zib/test_zibs.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { HierarchyEditorTreeController } from "../outline/controller.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";
import { BacklinkNotes } from "./backlink_notes.ts";

test("a line that was put below another one or before it is back in its place when that is undone", async () => {
  const zib = await openOutline("doc\nhome\n  one\n  two");
  // Both lines now refer to `doc`, so they share the one portal that stands for `home`.
  for (const id of ["one", "two"]) await zib(id).updateZibProperties({ key: [{ i: "q", _id: "doc" }] });
  const notes = getZibNotes(zib("doc").owner);
  const backlinks = new BacklinkNotes(notes, "doc");
  const focusId = [{ type: FocusContext.ZibHierarchyEditorTree }];
  const outline = new HierarchyEditorTreeController({ notes: backlinks.port, rootId: backlinks.rootId, focusId });
  await outline.open();
  await outline.grower.whenDone();
  // The root and the portal come first, so the lines begin at index 2.
  const depths = () => outline.nodesAsList.slice(2).map(({ zibId, depth }) => [zibId, depth]);
  await outline.moves.indent(outline.tree.nodesOf("two"));
  expect(depths()).toEqual([
    ["one", 2],
    ["two", 3],
  ]);
  // Moves the line in the notes themselves, as an undo would, and not through the list. The list
  // catches up by itself, hence the poll.
  await notes.move(["two"], { portalId: "home" }, { portalId: "home", parentId: "home", afterId: "one" });
  await expect.poll(depths).toEqual([
    ["one", 2],
    ["two", 2],
  ]);
  // The second case: `two` goes before `one` and is then put back behind it, so `one` has to come
  // first again.
  await outline.moves.shiftZibsRelative(outline.tree.nodesOf("two"), -1);
  await notes.move(["two"], { portalId: "home" }, { portalId: "home", parentId: "home", afterId: "one" });
  await expect.poll(() => depths()[0]).toEqual(["one", 2]);
  outline.dispose();
  backlinks.dispose();
});

test("what only groups the lines cannot be deleted", async () => {
  const zib = await openOutline("doc\nhome\n  see doc");
  await zib("see doc").updateZibProperties({ key: [{ i: "q", _id: "doc" }] });
  const backlinks = new BacklinkNotes(getZibNotes(zib("doc").owner), "doc");
  const focusId = [{ type: FocusContext.ZibHierarchyEditorTree }];
  const outline = new HierarchyEditorTreeController({ notes: backlinks.port, rootId: backlinks.rootId, focusId });
  await outline.open();
  await outline.grower.whenDone();
  // The children of the root are the portals, which exist only in the list.
  await outline.removeZibs(outline.tree.root.childrenNodes);
  // Index 2 is the line below the portal, which must still be in both places.
  expect(idsOf(zib("home").childrenZibLazy())).toEqual([outline.nodesAsList[2]?.zibId]);
  outline.dispose();
  backlinks.dispose();
});

test.each([
  ["stays in the list while somebody writes there", "see doc", ["see doc"]],
  ["leaves the list when its text is written after somebody has gone elsewhere", "doc", []],
])("a line with something else over its reference %s", async (_, focusedId, expected) => {
  const zib = await openOutline("doc\nhome\n  see doc");
  await zib("see doc").updateZibProperties({ key: [{ i: "q", _id: "doc" }] });
  const backlinks = new BacklinkNotes(getZibNotes(zib("doc").owner), "doc");
  const { port, rootId } = backlinks;
  // The list has to know the line before its reference goes, since only a line already shown can
  // be kept.
  await port.load(rootId, rootId);
  // The focus decides: on the line itself it is kept without a reference, on `doc` it is not.
  FocusManager.setFocusedElementId([{ type: FocusContext.HierarchyEditorTreeZib, key: focusedId }]);
  await zib("see doc").updateZibProperties({ key: ["o"] });
  await port.load(rootId, rootId);
  // Without lines there is no portal either, and `flatMap` then gives the empty list.
  const portalIds = port.shownChildren(rootId, rootId);
  expect(portalIds.flatMap((portalId) => port.shownChildren(portalId, portalId))).toEqual(expected);
  // The focus is shared, so it is cleared for the tests that follow.
  FocusManager.setFocusedElementId(undefined);
  backlinks.dispose();
});

test("what is put before a backlink stands there at home too, and leaves the list when it goes elsewhere", async () => {
  const zib = await openOutline("doc\n  a\nhome\n  first\n  see doc\n  last");
  await zib("see doc").updateZibProperties({ key: ["see ", { i: "q", _id: "doc" }] });
  const notes = getZibNotes(zib("doc").owner);
  const backlinks = new BacklinkNotes(notes, "doc");
  const { port, rootId } = backlinks;
  // `shownChildren` doesn't read anew, so each look loads first.
  const shown = async () => {
    await port.load(rootId, rootId);
    return port.shownChildren(rootId, rootId).map((portalId) => port.shownChildren(portalId, portalId));
  };
  expect(await shown()).toEqual([["see doc"]]);
  const [portalId] = port.shownChildren(rootId, rootId);
  // Without `afterId` the line goes to the top of the portal. At home that is right before `see
  // doc`, the first line shown, and so behind `first` rather than at the head of `home`.
  await port.move(["a"], { portalId: "doc" }, { portalId, parentId: portalId });
  expect(idsOf(zib("home").childrenZibLazy())).toEqual(["first", "a", "see doc", "last"]);
  expect(await shown()).toEqual([["a", "see doc"]]);
  // `a` refers to nothing and was kept only for its place below `home`, so it drops out once its
  // parent is another.
  await notes.move(["a"], { portalId: "home" }, { portalId: "doc", parentId: "doc" });
  expect(await shown()).toEqual([["see doc"]]);
  backlinks.dispose();
});
