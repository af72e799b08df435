/*
 * Checks how an outline behaves when lines are shown through portals: wrapping, moving,
 * outdenting, deleting and typing there, and what becomes of the same lines at home. A test builds
 * a portal with `wrapInPortal`, `showInPortalAt` or `addPortal`, edits through the outline or its
 * notes, and compares the rows as text, or asks the notes for parents and order. `outline` and
 * `zib` are shared by the tests and opened anew before each one. Where an edit is not awaited, or
 * its effect reaches the rows later, the text is polled; elsewhere the write queue is awaited
 * first.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import type { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import type { Lookup } from "../../line/input/inline_lookup.ts";
import type { CaretMenuOptions } from "../../menus/caret_menus.ts";
import { insertPortal } from "../../menus/note_choices.ts";
import type { HierarchyEditorTreeController, OutlineDisplay } from "../controller.ts";
import type { LineLook } from "../notes/notes_port.ts";
import { openTestOutline, shownIn } from "../test_outline.ts";
import { insertPortalAfterFocus, makeBelowLine, showBeside, wrapInPortal } from "./portal_lines.ts";

const { PORTAL_TYPE, SEARCH_PORTAL_ORDER } = ZibFieldKeys;

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

/**
 * Fills both shared variables from a fresh outline. Its document starts as a with a1 below it,
 * then b and c, which the expected texts build on.
 */
async function open(): Promise<void> {
  ({ outline, zib } = await openTestOutline());
}

/**
 * In the text, two spaces stand for one level, `((` is the row of a portal, and `|` is in the line
 * with the caret.
 */
const shown = () => shownIn(outline);

test("portals are made, filled and emptied", async () => {
  // The new portal gets an empty line of its own, and the caret goes there, behind a and its
  // child.
  await insertPortalAfterFocus(outline, zib("a"), "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  |\nb\nc");
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  \n((\n  b|\n  c");
  // Wrapping leaves the caret on b within the new portal, so the focused portal is the new one.
  // Later tests get the id in the same way.
  const portalId = outline.focus.focusedPortalId!;
  outline.focus.selectRange(["b", "c"], portalId);
  // With both items gone the second portal has nothing to show, so its row goes too and the caret
  // falls back to the empty line of the first.
  outline.removeSelectionFromDocument();
  expect(await shown()).toBe("a\n  a1\n((\n  |");
  // It stood nowhere else.
  expect(zib("b")).toBeUndefined();
});

test("lines that are moved in a portal keep their order there, whatever it is at home", async () => {
  await wrapInPortal(outline, [zib("a"), zib("b"), zib("c")], "doc");
  await shown();
  const portalId = outline.focus.focusedPortalId!;
  const place = { portalId, parentId: portalId };
  // Without `afterId` the line goes to the front: a, b, c becomes c, a, b. The next move puts c
  // and a behind b, which gives b, c, a, while the order at home would be a, b, c.
  await outline.notes.move(["c"], { portalId }, place);
  await outline.notes.move(["c", "a"], { portalId }, { ...place, afterId: "b" });
  const items = await zib(portalId).directlyIncludedZibSortedAsync();
  expect(items.map(({ _id }) => _id)).toEqual(["b", "c", "a"]);
});

test("what is made beside an item of a portal shows there too", async () => {
  await wrapInPortal(outline, [zib("b")], "doc");
  await shown();
  const portalId = outline.focus.focusedPortalId!;
  // Position 0 among the items puts a1 in front of b, although a1 goes on living below a.
  await zib("a1").addToPortal(portalId, { placeAmongItems: true, position: 0 });
  expect(await shown()).toBe("a\n  a1\n((\n  a1\n  b|\nc");
  const item = outline.getNodeForZibAndPortal("a1", portalId)!;
  // The caller of this callback chooses the parent and the position. That the line then stands
  // behind a1 at home as well as in the portal is the work of `makeBelowLine`.
  const make = (parent: ZibObject, position: number) => createChildZib(parent, { key: ["new"] }, position);
  const made = await makeBelowLine(zib("a1"), item, make);
  expect(await shown()).toBe("a\n  a1\n  new\n((\n  a1\n  new\n  b|\nc");
  // Made without a parent, so `showBeside` adds a row in the portal and none in the document above
  // it.
  const copy = await createZib(made.owner, { key: ["copy"] });
  await showBeside(copy, outline.getNodeForZibAndPortal(made._id, portalId)!);
  expect(await shown()).toBe("a\n  a1\n  new\n((\n  a1\n  new\n  copy\n  b|\nc");
});

test("a new item of a portal stays behind its neighbour, also when the portal names lines below other items", async () => {
  await wrapInPortal(outline, [zib("a"), zib("b")], "doc");
  await shown();
  const portalId = outline.focus.focusedPortalId!;
  // The portal now names a1, a and b, yet a1 is drawn below a, which is shown there as well. A
  // position counted among the named items therefore differs from one counted among the visible
  // rows.
  await zib("a1").addToPortal(portalId, { placeAmongItems: true, position: 0 });
  expect(await shown()).toBe("((\n  a|\n    a1\n  b\nc");
  outline.focusOnChild(portalId, "a");
  // Folding a hides a1, so the line that Enter makes is expected between a and b at their level.
  await outline.moves.toggleCollapse([outline.focus.node!], false, "collapse");
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  // The writes have to be done before the rows are checked again; the expected order then has to
  // hold after the check too, not just right after the key.
  outline.sync.recheck(outline.nodesAsList);
  expect(await shown()).toBe("((\n  a\n  |\n  b\nc");
});

test("a portal goes with the last line that it shows, wherever that is removed", async () => {
  const { notes } = outline;
  await notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  // Removing a takes a1 along, which leaves b as the last item of the portal. Removing b from the
  // document then empties the portal, and its row goes.
  await notes.remove(["a"], "doc");
  await expect.poll(shown).toBe("b\nc\n((\n  b");
  await notes.remove(["b"], "doc");
  await expect.poll(shown).toBe("c");
});

test("items of a portal that are wrapped stay in it", async () => {
  // Folded in the document, a keeps a1 out of the rows there, so a1 appears in the expected texts
  // just once, inside the portal.
  await zib("a").portalContext("doc").setIsCollapsed(true);
  await outline.notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\nb\nc\n((\n  a1\n  b");
  // The last row is b in the portal, so its `portalId` names the outer portal, and the new one has
  // to be made in there instead of in the document.
  await wrapInPortal(outline, [zib("a1")], outline.nodesAsList.at(-1)!.portalId);
  expect(await shown()).toBe("a\nb\nc\n((\n  ((\n    a1|\n  b");
});

test("lines leave a portal at its ends, and Enter in it makes a line beside its item", async () => {
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  b|\n  c");
  // The caret is on the first item, so b leaves at the upper end and lands above the portal. c
  // stays behind and keeps the portal alive.
  await outline.outdent();
  expect(await shown()).toBe("a\n  a1\nb|\n((\n  c");
  outline.focusOnChild(outline.nodesAsList.at(-1)!.portalId, "c");
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nb\n((\n  c\n  |");
});

test("lines that stand in a portal alone take its place when it goes, and go with a line above it", async () => {
  // Used twice, since the first portal is removed before the second is made. Waiting for the rows
  // in between lets the focus name the new portal.
  const wrap = async () => {
    await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
    await shown();
    return outline.focus.focusedPortalId!;
  };
  await outline.removeZibs(outline.tree.nodesOf(await wrap()));
  await outline.writes.whenIdle();
  expect(await shown()).toBe("a\n  a1|\nb\nc");

  // The text of a now holds a reference to c. When the portal goes together with a1, b is deleted,
  // but c survives without a parent because something still leads to it.
  await zib("a").updateZibProperties({ key: [{ i: "q", _id: "c" }] });
  const portalId = await wrap();
  await outline.notes.move([portalId], { portalId: "doc" }, { portalId: "doc", parentId: "a1" });
  await outline.notes.remove(["a1"], "doc");
  // Others lead to the second one.
  expect([zib("b"), zib("c")?.parent]).toEqual([undefined, null]);
});

test("what has a page of its own stays as it is when a portal to it goes", async () => {
  // b is made a tag here and c comes to stand for a powerup below. That sets them apart from the
  // ordinary lines of the test before, which went back into the document: these two keep no parent
  // and do not return to it.
  await zib("b").addPowerupByCode(BuiltInPowerupCode.UsedAsTag);
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  await zib("c").update({ [ZibFieldKeys.REPRESENTS_POWERUP]: BuiltInPowerupCode.Quote });
  await shown();
  await outline.removeZibs(outline.tree.nodesOf(outline.focus.focusedPortalId));
  await outline.writes.whenIdle();
  expect([await shown(), zib("b").parent, zib("c").parent]).toEqual(["a\n  a1|", null, null]);
});

test("a note that is chosen or pasted as a portal is a page, and stays when the portal goes", async () => {
  const names = ["Krebs cycle", "Glycolysis"];
  const notes = await Promise.all(names.map((name) => createZib(zib("doc").owner, { [ZibFieldKeys.KEY]: [name] })));
  const [chosen, pasted] = notes.map(({ _id }) => _id);
  outline.focus.focusOn(outline.tree.nodesOf("b")[0]);
  const lookup = { purpose: {}, removeQuery() {} };
  const options = { lookup, outline } as unknown as CaretMenuOptions;
  const hit = { type: "zib", zibId: chosen } as SearchHit;
  await insertPortal(options)({} as Lookup, Promise.resolve(hit), hit);
  await outline.notes.addPortal(pasted, "c", "doc");
  expect(await shown()).toBe("a\n  a1\nb|\n((\n  Krebs cycle\nc\n((\n  Glycolysis");
  // The title is the first row, so row 5 is Krebs cycle, and its `portalId` is that of the chosen
  // portal. This one goes by losing its last item, the other by removing its own row, which is the
  // last but one.
  await outline.notes.removeFromPortal([chosen], outline.nodesAsList[5].portalId);
  await outline.removeZibs([outline.nodesAsList.at(-2)!]);
  expect([await shown(), zib(chosen).parent, zib(pasted).parent]).toEqual(["a\n  a1\nb\nc|", null, null]);
});

test("what a query finds stays where it lives", async () => {
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  const { focusedPortalId } = outline.focus;
  // Bound before the spy takes its place. Calling `outline.notes.look` from within the replacement
  // would lead back into it without end.
  const look = outline.notes.look.bind(outline.notes);
  vi.spyOn(outline.notes, "look").mockImplementation((zibId, portalId) => {
    return { ...look(zibId, portalId), isSearchPortal: zibId === focusedPortalId };
  });
  await outline.outdent();
  expect(await shown()).toBe("a\n  a1\n((\n  b|\n  c");
});

test.each([
  ["one list", { [PORTAL_TYPE]: PortalType.SEARCH_PORTAL, [SEARCH_PORTAL_ORDER]: SearchPortalOrder.FLAT_LIST }],
  ["a list", { [PORTAL_TYPE]: PortalType.SEARCH_PORTAL }],
  ["a portal", { [PORTAL_TYPE]: PortalType.PORTAL }],
])("in %s, lines of other documents change their order, and stay in these as they are", async (_, fields) => {
  const list = await createChildZib(zib("doc"), { [ZibFieldKeys.TYPE]: ZibType.PORTAL, ...fields });
  // Call lives below Monday and Buy below Tuesday, both outside the document. A merge, an indent
  // or a move that changed their homes would show in the parents compared at the end.
  const days = await Promise.all(["Monday", "Tuesday"].map((day) => createZib(list.owner, { key: [day] })));
  const [call, buy] = await Promise.all(days.map((day, i) => createChildZib(day, { key: [["Call", "Buy"][i]] })));
  await buy.setTodoStatus("Unfinished");
  // Buy is added first and Call second, yet Call is shown first: without a position, a later item
  // goes in front.
  for (const line of [buy, call]) await line.addToPortal(list._id, { placeAmongItems: true, allowMakeRoot: true });
  // Drops the caret and everything up to the row of the list, so that the items alone are
  // compared.
  const order = async () => (await shown()).replaceAll("|", "").split("((\n")[1];
  expect(await order()).toBe("  Call\n  Buy");

  const focus = (line: ZibObject) => outline.focusOnChild(list._id, line._id, 0);
  focus(buy);
  // An ordinary portal is for writing in it.
  if (fields[PORTAL_TYPE] === PortalType.SEARCH_PORTAL) {
    // Backspace at the start of Buy would join it to Call, and the indent would put it below Call.
    // In a list made by a search neither may change anything.
    outline.mergeOnBackspace(-1);
    await outline.indent();
  }
  focus(call);
  outline.mergeOnBackspace(1);
  expect(await order()).toBe("  Call\n  Buy");
  await outline.shift(1);
  expect(await order()).toBe("  Buy\n  Call");
  const place = { portalId: list._id, parentId: list._id };
  await outline.notes.move([buy._id], place, { ...place, afterId: call._id });
  expect(await order()).toBe("  Call\n  Buy");
  expect([call.parent, buy.parent, buy.getTodoStatus()]).toEqual([days[0]._id, days[1]._id, "Unfinished"]);
});

test("a line above the first one of a portal stands above it at home too", async () => {
  await outline.notes.showInPortalAt(["b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  b");
  // At offset 0 Enter makes the empty line above b and leaves the caret in b. The last row is the
  // b in the portal, not the one at home.
  outline.focus.focusOn(outline.nodesAsList.at(-1)!, 0);
  outline.onPressedEnter();
  await expect.poll(shown).toBe("a\n  a1\n\nb\nc\n((\n  \n  b|");
});

test("a line that is moved into a portal leaves its old place and lives beside the lines there", async () => {
  await outline.notes.showInPortalAt(["a1"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a1");
  const portal = outline.nodesAsList.at(-2)!;
  // Index 1 is behind a1, the single item. Since a1 lives below a, b has to move there at home,
  // away from its place before c.
  void outline.moves.moveBefore([outline.tree.nodesOf("b")[0]], { parent: portal, index: 1 }, "dragZibs");
  await expect.poll(shown).toBe("a\n  a1\n  b\nc\n((\n  a1\n  b");
});

test("a line that is moved out from below an item of a portal stands beside it, there and at home", async () => {
  await outline.notes.showInPortalAt(["a", "c"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a\n  c");
  // Both `at(-2)` name different rows: a while it is folded in the portal, then a1, once unfolding
  // has put it between a and c.
  await outline.moves.toggleCollapse([outline.nodesAsList.at(-2)!]);
  outline.focus.focusOn(outline.nodesAsList.at(-2)!);
  await outline.outdent();
  await expect.poll(shown).toBe("a\na1\nb\nc\n((\n  a\n  a1|\n  c");
});

test("a line that leaves a portal in its own document leaves its old place within the key, and keeps the caret", async () => {
  await outline.notes.showInPortalAt(["b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  b");
  outline.focus.focusOn(outline.nodesAsList.at(-1)!);
  void outline.outdent();
  // Asked at once, without waiting for the outdent, so the caret must already be on the moved
  // line, which is the last row now that the portal is gone.
  expect(outline.focus.node).toBe(outline.nodesAsList.at(-1));
  await expect.poll(shown).toBe("a\n  a1\nc\nb|");
});

test("an answer that changes its place in a portal stays an answer at home", async () => {
  await zib("a1").setIsCardItem(true);
  await outline.notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a1\n  b");
  outline.focus.focusOn(outline.nodesAsList.at(-2)!);
  await outline.shift(1);
  expect([await shown(), zib("a1").getIsCardItem()]).toEqual(["a\n  a1\nb\nc\n((\n  b\n  a1|", true]);
});

test("a line in a portal is drawn anew when one below it is hidden there, and an option when it becomes the right one", async () => {
  await outline.notes.showInPortalAt(["a"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a");
  const inPortal = outline.nodesAsList.at(-1)!;
  // a starts folded in the portal. Unfolding it gives the node its child, which `removeLines`
  // needs further down.
  await outline.moves.toggleCollapse([inPortal]);
  let drawn: LineLook | undefined;
  // A display that draws nothing and keeps the look of the node redrawn last, so the test sees
  // what a redraw would have shown.
  outline.display = {
    rowsChanged() {},
    treeChanged() {},
    redraw(nodes) {
      for (const node of nodes) drawn = outline.notes.look(node.zibId, node.portalId);
    },
  } as Partial<OutlineDisplay> as OutlineDisplay;
  await zib("a1").setIsCardItem(true);
  await zib("a1").setIsMultipleChoiceCorrectAnswerCardItem(true);
  expect(drawn?.isRightOption).toBe(true);
  // Taken away from this portal alone, a1 still lives below a, and so a counts one hidden child
  // here.
  outline.edits.removeLines(inPortal.childrenNodes, { onlyHere: true });
  await expect.poll(() => drawn?.hiddenChildren).toBe(1);
});

test("a line in a portal counts anew what is hidden below it when more lines come there", async () => {
  await outline.notes.showInPortalAt(["a"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a");
  const inPortal = outline.nodesAsList.at(-1)!;
  let drawn: LineLook | undefined;
  outline.display = {
    rowsChanged() {},
    treeChanged() {},
    redraw(nodes) {
      // Other rows, such as a in the document itself, are redrawn too and have a count of their
      // own, so they are passed over.
      if (nodes.includes(inPortal)) drawn = outline.notes.look(inPortal.zibId, inPortal.portalId);
    },
  } as Partial<OutlineDisplay> as OutlineDisplay;
  for (const name of ["a2", "a3"]) await createChildZib(zib("a"), { key: [name] });
  // a stays folded in the portal, so a1, a2 and a3 are all hidden there.
  await expect.poll(() => drawn?.hiddenChildren).toBe(3);
});

test("a line that is written in a portal is as private as the document around that", async () => {
  // This note lives outside the private document and is merely shown in it. The line that Enter
  // makes beside it must still get a private ancestor, which it cannot take from its neighbour.
  const { _id } = await createZib(zib("doc").owner, { key: ["elsewhere"] });
  await zib("doc").setIsPrivate(true);
  const portalId = await outline.notes.addPortal(_id, "a", "doc");
  await shown();
  outline.focusOnChild(portalId!, _id);
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  expect(zib(outline.focus.focusedZibId!).getHasAncestorWithPrivatePowerup()).toBe(true);
});
