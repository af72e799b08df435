/*
 * Drives a `HierarchyEditorTreeController` over a small outline and compares two results: the rows
 * on screen and the fields stored in the notes. Before each test `open` writes the same lines anew
 * and fills the shared `outline` and `zib`. A test then sets the caret or fetches nodes, calls the
 * controller or changes the notes directly, and reads the rows back through `shown`. The screen
 * can be ahead of the notes, so tests that read stored fields first await the action or
 * `outline.writes.whenIdle()`. Those that start something without awaiting it poll `shown`
 * instead. The tests on copying share `copied`, which yields a clipboard content that can be
 * changed before it is pasted.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cardUpkeep } from "#client/model/card_settings/needs.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { removalDialogs } from "#client/model/needs.ts";
import { readLinkedDrawing, saveLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createRichTextWithSingleReference } from "#client/model/rich_text/elements.ts";
import { createBlankTable } from "#client/model/tables/new_tables.ts";
import { duplicateTable } from "#client/model/tables/table_copies.ts";
import { getTableData, isSimpleTable } from "#client/model/tables/table_data.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { openOutline, writeOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { FieldLocation, FieldType, PortalType, SearchPortalOrder, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { provide } from "#libs/shared/service.ts";
import { settingsOf } from "../clipboard/copied_settings.ts";
import type { Lookup } from "../line/input/inline_lookup.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import type { CaretMenuOptions } from "../menus/caret_menus.ts";
import { insertPortal } from "../menus/note_choices.ts";
import { switchOption } from "./badges/card_arrow.ts";
import { ChosenLines } from "./choosing/chosen_lines.ts";
import { HierarchyEditorTreeController, type OutlineDisplay } from "./controller.ts";
import { insertPortalAfterFocus, makeBelowLine, showBeside, wrapInPortal } from "./editing/portal_lines.ts";
import { insertMultiChoiceCard, insertMultiLineCard } from "./editing/special_lines.ts";
import { notesOfRecording } from "./needs.ts";
import type { LineLook } from "./notes/notes_port.ts";
import { whoMisses, zibThatBlockDelete } from "./notes/removal_question.ts";
import { getZibNotes, provideLineTexts } from "./notes/zib_notes.ts";
import { lostName } from "./pasting/paste_into_line.ts";
import { provideOutline } from "./provide_outline.ts";
import { EditorNodeType, type EditorTreeNode } from "./tree/editor_tree_node.ts";
import { markLineToShow } from "./view/glow.ts";

/**
 * Used as computed keys in the table of list kinds further down, where `PORTAL_TYPE` also decides
 * which steps a kind goes through.
 */
const { PORTAL_TYPE, SEARCH_PORTAL_ORDER } = ZibFieldKeys;

/**
 * Replaced by `open` before each test. Nodes belong to the tree of one controller, so a test that
 * calls `open()` a second time has to fetch its nodes again.
 */
let outline: HierarchyEditorTreeController;
/**
 * Looks a line up by its id, and gives undefined once the line has been deleted. Several tests
 * rely on that to tell a deleted line from one that merely has no parent, whose `parent` is null.
 */
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

/**
 * Also called inside a test when a setting has to be in force before the controller is built.
 */
async function open(): Promise<void> {
  // Indentation makes the parents: `a`, `b` and `c` are below `doc`, and `a1` is below `a`. The
  // words double as ids, so `zib("a1")` and `nodesOf("a1")` work without a lookup, while lines
  // made later have ids that must be read from them.
  zib = await openOutline("doc\n  a\n    a1\n  b\n  c");
  provideLineTexts();
  // The focus manager is shared by the whole module graph, so an element focused by the test
  // before would still be focused here.
  FocusManager.setFocusedElementId(undefined);
  const focusId = [{ type: FocusContext.HierarchyEditorTree }];
  outline = new HierarchyEditorTreeController({ notes: getZibNotes(zib("doc").owner), rootId: "doc", focusId });
  await outline.open();
  // Awaited on top of `open()`, because many tests ask for nodes such as `nodesOf("b")[0]` in
  // their first line and need the rows in place.
  await outline.grower.whenDone();
}

/** Lines as they stand, portals as "((", the caret as "|". */
async function shown(): Promise<string> {
  // Lets changes that came from the notes reach the tree first. It doesn't wait for the writes of
  // the controller, which is why some tests await `writes.whenIdle()` before they call this.
  await outline.sync.whenDone();
  // The first row is the root `doc`, which is left out. Its children have depth 1 and get no
  // indentation, `a1` has depth 2 and gets two blanks.
  const rows = outline.nodesAsList.slice(1).map((node) => {
    // Takes just the first piece of the rich text. A line that begins with a reference therefore
    // prints as `[object Object]`, which some expectations below contain on purpose, and a line
    // without text prints as nothing.
    const text = node.nodeType === EditorNodeType.PORTAL ? "((" : (outline.texts.richTextOf(node.zibId)[0] ?? "");
    // The mark goes behind the text wherever in it the caret is, so offsets need a check of their
    // own. Nodes are compared, not ids: a line that shows at home and in a portal has two nodes,
    // and just the one with the caret is marked.
    return `${"  ".repeat(node.depth - 1)}${text}${outline.focus.node === node ? "|" : ""}`;
  });
  return rows.join("\n");
}

test("a line gets no cards before it is known which way they go, however fast its back is typed", async () => {
  const directions: string[] = [];
  // Records the direction that the line has at the moment its cards are asked for. A request made
  // before `<<` was stored would put another entry in front of "back", or one more behind it, so
  // the single entry checks the order of the two writes.
  provide(cardUpkeep, {
    async ensureCardsExistForZib(line) {
      directions.push(line.getFlashcardDirection());
    },
    async moveCards() {},
    async renameClozes() {},
  });
  // The piece `{ i: "s" }` parts the front from the back: what stands behind it ends up in
  // `value`, here `["Katze"]`.
  outline.texts.edit("a", ["cat", { i: "s" }, "Katze"]);
  outline.edits.markAsCard(outline.tree.nodesOf("a")[0], "<<");
  await outline.sync.whenDone();
  expect([zib("a").value, directions]).toEqual([["Katze"], ["back"]]);
});

test("a line in the notes of a recording is as old as its first words", async () => {
  onTestFinished(provide(notesOfRecording, { include: () => true }));
  const [withLinesBelow, withWords, empty] = ["a", "b", "c"];
  for (const id of [withLinesBelow, withWords, empty]) {
    // All three get the creation time 5, and `a` and `c` lose their words. That leaves `a` without
    // words but with `a1` below it, `b` with words, and `c` with neither. Only `c` may get a new
    // time when words are written, because the other two already held something.
    await zib(id).update({ createdAt: 5, ...(id !== withWords && { key: [] }) });
    await outline.notes.writeText(id, { key: ["words"] });
  }
  expect([withLinesBelow, withWords, empty].filter((id) => zib(id).createdAt !== 5)).toEqual([empty]);
});

test("portals are made, filled and emptied", async () => {
  await insertPortalAfterFocus(outline, zib("a"), "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  |\nb\nc");
  // `b` and `c` leave their place in `doc` and show in the new portal, while the empty line of the
  // first portal stays although the caret has left it.
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  \n((\n  b|\n  c");
  const portalId = outline.focus.focusedPortalId!;
  outline.focus.selectRange(["b", "c"], portalId);
  // The selection covers both lines of the second portal, so the portal goes with them. The caret
  // lands in the empty line of the first portal, which is the nearest row above.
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
  // Without `afterId` the line comes first, so the portal now has c, a, b. The next call takes c
  // and a out and puts them behind b in the order in which they are passed: b, c, a. Sorting them
  // by their order in `doc` would give b, a, c.
  await outline.notes.move(["c"], { portalId }, place);
  await outline.notes.move(["c", "a"], { portalId }, { ...place, afterId: "b" });
  const items = await zib(portalId).directlyIncludedZibSortedAsync();
  expect(items.map(({ _id }) => _id)).toEqual(["b", "c", "a"]);
});

test("Enter behind the question of a card without an answer leads to the place of that", async () => {
  const [card] = outline.tree.nodesOf("b");
  outline.texts.edit("b", ["question", { i: "s" }]);
  // The caret is at 8, directly in front of the separator. The separator counts as one place, so
  // Enter moves the caret to 9 in the same node and makes no line.
  outline.focus.focusOn(card, "question".length);
  outline.onPressedEnter();
  const { node, end } = outline.focus.caretLine!;
  expect([node, end, await shown()]).toEqual([card, "question".length + 1, "a\n  a1\nquestion|\nc"]);
});

test("Enter behind the arrow of a card begins its answers, also behind a blank", async () => {
  outline.texts.edit("b", ["question", { i: "s" }, " "]);
  outline.focus.focusOn(outline.tree.nodesOf("b")[0]);
  // The caret is past the separator this time, not in front of it as in the test above. There is
  // nowhere further to go in the line, so Enter opens a line below it. The blank doesn't count as
  // an answer that would have to move there.
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nquestion\n  |\nc");
});

// Each row holds the way to insert, the lines expected below the card, and those of them that are
// right. The typed " Mercury" moves out of `value` into the first new line, without its blank.
// `a1` was there before and comes last without becoming an answer, hence `lines.length - 1`
// answers: 2 for the first row, 3 for the second.
test.each([
  [(card: EditorTreeNode) => insertMultiLineCard(outline, card, false), ["Mercury", "", "a1"], []],
  [(card: EditorTreeNode) => insertMultiChoiceCard(outline, card), ["Mercury", "", "", "a1"], ["Mercury"]],
])("the answer of a card comes first among its new answer lines (%#)", async (insert, lines, right) => {
  outline.texts.edit("a", ["Planets", { i: "s" }, " Mercury"]);
  await insert(outline.tree.nodesOf("a")[0]);
  const below = zib("a").refind()!.childrenZibLazy();
  expect(below.map((line) => line.getKeyAsString())).toEqual(lines);
  expect(below.filter((line) => line.getIsCardItem())).toHaveLength(lines.length - 1);
  const isRight = (line: ZibObject) => line.getIsCorrectMultipleChoiceAnswerCardItem();
  expect([zib("a").value, below.filter(isRight).map((line) => line.getKeyAsString())]).toEqual([undefined, right]);
});

test("answers that are moved out of their card by mistake, and back, are its answers again", async () => {
  await zib("a1").setIsCardItem(true);
  await zib("a").setIsMultiChoiceCard(true);
  await shown();
  const { moves } = outline;
  const states: boolean[] = [];
  const out = (node: EditorTreeNode) => moves.outdentZib([node]);
  const back = (node: EditorTreeNode) => moves.indent([node]);
  const down = (node: EditorTreeNode) => moves.shiftZibsRelative([node], 1);
  const up = (node: EditorTreeNode) => moves.shiftZibsRelative([node], -1);
  // The first `out` and `back` follow each other directly, and the line is an answer again. The
  // second time `down` and `up` come between, and although `a1` ends below the same card, it stays
  // a plain line. The node is fetched anew for each step, since a move may change which node
  // stands for the line.
  for (const move of [out, back, out, down, up, back]) {
    await move(outline.tree.nodesOf("a1")[0]);
    states.push(zib("a1").getIsMultiChoiceCardItem());
  }
  expect([zib("a1").parent, ...states]).toEqual(["a", false, true, false, false, false, false]);

  // Once out of its card and once further, before either is written: what it leaves then is no card.
  const deep = await createChildZib(zib("a1"), { key: ["deep"] });
  await deep.setIsCardItem(true);
  await shown();
  const [node] = outline.tree.nodesOf(deep._id);
  // Both calls start before either is awaited, so the second works on the place that the first one
  // gave the node on screen. The line goes from `a1` to `a` and from there to `doc`. The way back
  // leads below `a`, which isn't the parent it had as an answer, so it returns without that role.
  await Promise.all([out(node), out(node)]);
  await back(node);
  expect([zib(deep._id).parent, zib(deep._id).getIsCardItem()]).toEqual(["a", false]);
});

test("answers below a card stay right when it becomes one with options, and new options are wrong", async () => {
  await zib("a1").setIsCardItem(true);
  const right = () =>
    zib("a")
      .childrenZibLazy()
      .map((option) => option.getIsCorrectMultipleChoiceAnswerCardItem());
  // The numbers are the options expected after each round. The first round finds `a1` as the
  // existing answer, keeps it as the right one and adds two: true, false, false. The second adds
  // two more wrong ones and must leave the first as it is.
  for (const count of [3, 5]) {
    await insertMultiChoiceCard(outline, outline.tree.nodesOf("a")[0]);
    expect(right()).toEqual([true, ...Array(count - 1).fill(false)]);
  }
});

test("a click on an option decides about that one alone, and the only right one stays so", async () => {
  const other = await createChildZib(zib("a"), { key: ["other"] });
  for (const option of [zib("a1"), other]) await option.setIsCardItem(true);
  await zib("a").setIsMultiChoiceCard(true);
  await shown();
  // The first click makes `other` right, and `a1` stays wrong although nobody has decided about
  // it. The second click would leave the question without a right option, so it changes nothing
  // and both rounds expect the same.
  for (let click = 0; click < 2; click++) {
    await switchOption(outline, outline.tree.nodesOf(other._id)[0]);
    const right = [zib("a1"), zib(other._id)].map((option) => option.getIsCorrectMultipleChoiceAnswerCardItem());
    expect(right).toEqual([false, true]);
  }
});

test("what is made beside an item of a portal shows there too", async () => {
  await wrapInPortal(outline, [zib("b")], "doc");
  await shown();
  const portalId = outline.focus.focusedPortalId!;
  await zib("a1").addToPortal(portalId, { placeAmongItems: true, position: 0 });
  expect(await shown()).toBe("a\n  a1\n((\n  a1\n  b|\nc");
  const item = outline.getNodeForZibAndPortal("a1", portalId)!;
  // Parent and position are chosen by `makeBelowLine`, not here. For the item `a1` they lead below
  // `a`, behind `a1`, so the line has its home there and is shown in the portal as well.
  const make = (parent: ZibObject, position: number) => createChildZib(parent, { key: ["new"] }, position);
  const made = await makeBelowLine(zib("a1"), item, make);
  expect(await shown()).toBe("a\n  a1\n  new\n((\n  a1\n  new\n  b|\nc");
  // The copy is made without a parent. `showBeside` gives it both places at once: behind `made` in
  // the portal, and behind it at home below `a`.
  const copy = await createZib(made.owner, { key: ["copy"] });
  await showBeside(copy, outline.getNodeForZibAndPortal(made._id, portalId)!);
  expect(await shown()).toBe("a\n  a1\n  new\n((\n  a1\n  new\n  copy\n  b|\nc");
});

test("a new item of a portal stays behind its neighbour, also when the portal names lines below other items", async () => {
  await wrapInPortal(outline, [zib("a"), zib("b")], "doc");
  await shown();
  const portalId = outline.focus.focusedPortalId!;
  // The portal now names a1, a and b, but draws only a and b as items, because `a1` already shows
  // below `a`. The stored list is thus one longer than the visible items, and a position counted
  // in rows would put a new item in the wrong place.
  await zib("a1").addToPortal(portalId, { placeAmongItems: true, position: 0 });
  expect(await shown()).toBe("((\n  a|\n    a1\n  b\nc");
  outline.focusOnChild(portalId, "a");
  // Closed first, so that Enter makes a line beside `a` and not one below it.
  await outline.moves.toggleCollapse([outline.focus.node!], false, "collapse");
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  // Builds the rows again from what is stored. Until then the new line could stand in the right
  // place merely because the screen was changed directly.
  outline.sync.recheck(outline.nodesAsList);
  expect(await shown()).toBe("((\n  a\n  |\n  b\nc");
});

test("a portal goes with the last line that it shows, wherever that is removed", async () => {
  const { notes } = outline;
  await notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  // `a1` lives below `a` and goes with it, which takes it out of the portal too. The portal still
  // shows `b` and stays. Once `b` is removed at its home as well, nothing is left in the portal
  // and it disappears without having been touched itself.
  await notes.remove(["a"], "doc");
  await expect.poll(shown).toBe("b\nc\n((\n  b");
  await notes.remove(["b"], "doc");
  await expect.poll(shown).toBe("c");
});

test("items of a portal that are wrapped stay in it", async () => {
  // With `a` closed, `a1` has one node on screen, the one in the portal.
  await zib("a").portalContext("doc").setIsCollapsed(true);
  await outline.notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\nb\nc\n((\n  a1\n  b");
  // The last row is `b` in the portal, so its `portalId` names that portal as the place to wrap
  // in. The new portal becomes an item of the outer one, in the place of `a1`, and not a line of
  // `doc`.
  await wrapInPortal(outline, [zib("a1")], outline.nodesAsList.at(-1)!.portalId);
  expect(await shown()).toBe("a\nb\nc\n((\n  ((\n    a1|\n  b");
});

test("lines leave a portal at its ends, and Enter in it makes a line beside its item", async () => {
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  expect(await shown()).toBe("a\n  a1\n((\n  b|\n  c");
  // `b` is the first of two, so it comes out in front of the portal. The last line of a portal
  // comes out behind it, and a line with others on both sides stays inside.
  await outline.outdent();
  expect(await shown()).toBe("a\n  a1\nb|\n((\n  c");
  outline.focusOnChild(outline.nodesAsList.at(-1)!.portalId, "c");
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nb\n((\n  c\n  |");
});

test("lines that stand in a portal alone take its place when it goes, and go with a line above it", async () => {
  const wrap = async () => {
    await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
    await shown();
    return outline.focus.focusedPortalId!;
  };
  // `b` and `c` have no other place than this portal. Removing the portal itself therefore puts
  // them where it stood, instead of deleting them with it.
  await outline.removeZibs(outline.tree.nodesOf(await wrap()));
  await outline.writes.whenIdle();
  expect(await shown()).toBe("a\n  a1|\nb\nc");

  // Gives `c` a reference from outside the part that is deleted below, while `b` has none.
  await zib("a").updateZibProperties({ key: [{ i: "q", _id: "c" }] });
  const portalId = await wrap();
  // Puts the portal below `a1`, so that it is now deleted as a part of another line and not by
  // itself. In that case its lines don't take its place.
  await outline.notes.move([portalId], { portalId: "doc" }, { portalId: "doc", parentId: "a1" });
  // `b` goes completely. `c` survives without a parent because `a` refers to it: the expected null
  // shows that the line still exists, as undefined would mean that it is gone.
  await outline.notes.remove(["a1"], "doc");
  // Others lead to the second one.
  expect([zib("b"), zib("c")?.parent]).toEqual([undefined, null]);
});

test("what has a page of its own stays as it is when a portal to it goes", async () => {
  // A line that serves as a tag, and below one that represents a powerup, can be reached without
  // standing in a document. When the portal goes they keep the parent null, unlike the ordinary
  // lines two tests above, which return to `doc`.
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
  // Only what `insertPortal` touches on this way is filled in; the casts cover the rest of both
  // option types.
  const lookup = { purpose: {}, removeQuery() {} };
  const options = { lookup, outline } as unknown as CaretMenuOptions;
  const hit = { type: "zib", zibId: chosen } as SearchHit;
  await insertPortal(options)({} as Lookup, Promise.resolve(hit), hit);
  await outline.notes.addPortal(pasted, "c", "doc");
  expect(await shown()).toBe("a\n  a1\nb|\n((\n  Krebs cycle\nc\n((\n  Glycolysis");
  // Row 5 is the chosen note: doc, a, a1, b, the portal, then the note itself. Its `portalId`
  // names the first portal, which is emptied through the notes. The second portal, the row before
  // the last, is removed as a line by the next call. Both ways have to leave the notes as pages.
  await outline.notes.removeFromPortal([chosen], outline.nodesAsList[5].portalId);
  await outline.removeZibs([outline.nodesAsList.at(-2)!]);
  expect([await shown(), zib(chosen).parent, zib(pasted).parent]).toEqual(["a\n  a1\nb\nc|", null, null]);
});

test("what a query finds stays where it lives", async () => {
  await wrapInPortal(outline, [zib("b"), zib("c")], "doc");
  const { focusedPortalId } = outline.focus;
  // Taken before the spy is set. If the replacement called `outline.notes.look` it would call
  // itself without end.
  const look = outline.notes.look.bind(outline.notes);
  vi.spyOn(outline.notes, "look").mockImplementation((zibId, portalId) => {
    // Makes just this one portal look like the result of a query; the other lines keep their real
    // look. `b` is the first line in it and could leave an ordinary portal, as shown further up.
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
  // Each of the two lines lives in a page of its own, so a change in the list that also touched
  // the home would show in `parent`.
  const days = await Promise.all(["Monday", "Tuesday"].map((day) => createZib(list.owner, { key: [day] })));
  const [call, buy] = await Promise.all(days.map((day, i) => createChildZib(day, { key: [["Call", "Buy"][i]] })));
  await buy.setTodoStatus("Unfinished");
  // Each line is put in front of those already there. Adding "Buy" first and "Call" second gives
  // the order Call, Buy.
  for (const line of [buy, call]) await line.addToPortal(list._id, { placeAmongItems: true, allowMakeRoot: true });
  // Keeps the part behind the portal's own row and drops the caret mark, so that only the order
  // counts and not where the caret went.
  const order = async () => (await shown()).replaceAll("|", "").split("((\n")[1];
  expect(await order()).toBe("  Call\n  Buy");

  const focus = (line: ZibObject) => outline.focusOnChild(list._id, line._id, 0);
  focus(buy);
  // An ordinary portal is for writing in it.
  if (fields[PORTAL_TYPE] === PortalType.SEARCH_PORTAL) {
    // Backspace at the start and Tab could both take "Buy" out of its page, by joining it with
    // "Call" or by putting it below. Neither may have an effect in a search list, which the next
    // check of the order confirms.
    outline.mergeOnBackspace(-1);
    await outline.indent();
  }
  focus(call);
  outline.mergeOnBackspace(1);
  expect(await order()).toBe("  Call\n  Buy");
  // "Call" has the caret and goes one down. The call of `notes.move` after it puts "Buy" behind
  // "Call" again, so the order is changed once by the controller and once directly in the notes.
  // Parents and the to-do state must come through both.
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
  outline.focus.focusOn(outline.nodesAsList.at(-1)!, 0);
  // Offset 0 makes Enter open a line above and leave the caret in `b`. The one new line then shows
  // twice: in front of `b` in the portal, and in front of `b` in `doc`.
  outline.onPressedEnter();
  await expect.poll(shown).toBe("a\n  a1\n\nb\nc\n((\n  \n  b|");
});

test("a line that is moved into a portal leaves its old place and lives beside the lines there", async () => {
  await outline.notes.showInPortalAt(["a1"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a1");
  const portal = outline.nodesAsList.at(-2)!;
  // Index 1 is the place behind `a1` in the portal. Since `a1` lives below `a`, `b` moves there
  // too and leaves the top level of `doc`, so both places show the same two neighbours. The call
  // isn't awaited, hence the polling.
  void outline.moves.moveBefore([outline.tree.nodesOf("b")[0]], { parent: portal, index: 1 }, "dragZibs");
  await expect.poll(shown).toBe("a\n  a1\n  b\nc\n((\n  a1\n  b");
});

test("no text is joined with what is more than a text", async () => {
  registerBuiltInPowerups([]);
  await zib("a").addPowerupByCode(BuiltInPowerupCode.Divider);
  outline.focusOnChild("doc", "a1", 0);
  // -1 joins with the line above, 1 with the line below. False tells the caller that nothing was
  // joined. Here the line above is a divider, and in the second case the line below is a document.
  expect(outline.mergeOnBackspace(-1)).toBe(false);
  await zib("c").setIsDocument(true);
  outline.focusOnChild("doc", "b");
  expect(outline.mergeOnBackspace(1)).toBe(false);
  expect(await shown()).toBe("a\n  a1\nb|\nc");
});

test("a text that a heading or a finished to-do is joined with stays what it is", async () => {
  registerBuiltInPowerups([]);
  await zib("c").setFontSize(2);
  await zib("b").setIsTodo(true);
  await zib("c").setIsTodo(true);
  await zib("c").toggleTodoStatus();
  outline.focusOnChild("doc", "c", 0);
  // Just the words of `c` move into `b`. The heading and the finished state belong to the line
  // that disappears: `b` gets no heading level and stays an open to-do.
  outline.mergeOnBackspace(-1);
  await outline.writes.whenIdle();
  const { headingLevel, todo } = outline.notes.look("b", "doc");
  expect([outline.texts.richTextOf("b"), headingLevel, todo]).toEqual([["b", "c"], undefined, "open"]);
});

test("a question that goes into the line above takes its answers along, as it was asked, but not into another card", async () => {
  registerBuiltInPowerups([]);
  await zib("a1").setIsCardItem(true);
  await zib("a").setForgetForFrontBack(true);
  const joinedInto = async (upper: string, lower: string) => {
    // Without `afterId` the upper line goes to the top of `doc`, directly above the lower one, so
    // that Backspace at offset 0 joins exactly these two.
    await outline.notes.move([upper], { portalId: "doc" }, { portalId: "doc", parentId: "doc" });
    await shown();
    outline.focusOnChild("doc", lower, 0);
    outline.mergeOnBackspace(-1);
    await outline.writes.whenIdle();
    return [zib("a1").parent, zib("a1").getIsCardItem(), zib(upper).getFlashcardDirection()];
  };
  // `b` was no card, so it takes over the answer `a1` and the direction "none" that `a` had. In
  // the second call `c` already has a back of its own: `a1` still comes along as a line, but is no
  // answer any more, and `c` keeps the direction "front".
  expect(await joinedInto("b", "a")).toEqual(["b", true, "none"]);
  await zib("c").updateZibProperties({ key: ["c"], value: ["back"] });
  expect(await joinedInto("c", "b")).toEqual(["c", false, "front"]);
});

test("a filter shows lines with what they stand in, and leaves what is stored", async () => {
  provideOutline();
  await zib("a").portalContext("doc").setIsCollapsed(true);
  await outline.notes.create("a2", { portalId: "doc", parentId: "a", afterId: "a1" });
  // `a` isn't named but shows because `a1` stands in it, even though it is stored as closed. `a2`
  // and `b` stay out. A line that is made while the filter is on is shown in addition, and must
  // stay so when the rows are built again.
  outline.showOnly(["a1", "c"]);
  expect(await shown()).toBe("a\n  a1\nc");
  outline.focusOnChild("doc", "a1");
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\n  |\nc");
  await outline.writes.whenIdle();
  // As undo makes it do, and other windows.
  outline.sync.recheck(outline.nodesAsList);
  expect(await shown()).toBe("a\n  a1\n  |\nc");
  await outline.outdent();
  outline.sync.recheck(outline.nodesAsList);
  expect(await shown()).toBe("a\n  a1\n|\nc");
  // Without the filter the stored state counts again: `a` is closed, so `a1` and `a2` are hidden,
  // and the new line stands behind `a` where Shift+Tab has put it.
  outline.showOnly(undefined);
  expect(await shown()).toBe("a\n|\nb\nc");
});

test("a filter shows what comes from another document, and no longer what has gone there", async () => {
  provideOutline();
  const away = await createZib(zib("doc").owner);
  const there = { portalId: away._id, parentId: away._id };
  outline.showOnly(["a1", "c"]);
  // Moved through the notes and not through the controller, as a change from elsewhere would
  // arrive. `c` has to leave the rows although the filter still names it, and to reappear when the
  // second move brings it back in another place.
  await outline.notes.move(["c"], { portalId: "doc" }, there);
  expect(await shown()).toBe("a\n  a1");
  await outline.notes.move(["c"], there, { portalId: "doc", parentId: "a", afterId: "a1" });
  expect(await shown()).toBe("a\n  a1\n  c");
});

test("what a filter leaves out stays in its column, or is named before it goes", async () => {
  provideOutline();
  // Puts both lines below `a1`. With the filter on `b`, the rows are a, a1 and b, so `c` is the
  // one hidden line that the question counts.
  await outline.notes.move(["b", "c"], { portalId: "doc" }, { portalId: "doc", parentId: "a1" });
  outline.showOnly(["b"]);
  // The answer is "no" throughout, so `a` is still there for the second half.
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  await outline.removeZibs(outline.tree.nodesOf("a"));
  expect(ask.mock.calls[0]?.[0]).toBe("1 line that the filter hides would go, too.");
  ask.mockRestore();

  await zib("a").addPowerupByCode(BuiltInPowerupCode.Columns);
  await zib("a1").addPowerupByCode(BuiltInPowerupCode.SingleColumn);
  // The filter is set again after the lines have become columns. Deleting `b` takes the last
  // visible line out of the column, but `c` is still in it, so the column stays and gets an empty
  // line for the caret.
  outline.showOnly(["b"]);
  await outline.removeZibs(outline.tree.nodesOf("b"));
  expect(await shown()).toBe("a\n  a1\n    |");
  await outline.removeZibs(outline.tree.nodesOf(outline.focus.focusedZibId!));
  outline.showOnly(undefined);
  // The caret may or may not be in the empty line, so the pattern allows both. What has to hold is
  // that the column and the hidden `c` are still there.
  expect(await shown()).toMatch(/^a\n {2}a1\n {4}\|?\n {4}c$/);
});

test("only in a folder is every new line a document", async () => {
  await zib("a").setIsDocument(true);
  const newLine = async () => {
    outline.focusOnChild("doc", "c");
    outline.onPressedEnter();
    await outline.writes.whenIdle();
    return zib(outline.focus.focusedZibId!).isTaggedAsDocument();
  };
  // `a` is a document beside the new line, which alone doesn't make that one a document. The
  // second call differs only in `doc` being a folder.
  const besideDocument = await newLine();
  await zib("doc").setIsFolder(true);
  expect([besideDocument, await newLine()]).toEqual([false, true]);
});

test("a numbered line that leaves its list is numbered no longer, unless the list goes on further out", async () => {
  const isNumberedOutside = async () => {
    await zib("a1").setIsListItem(true);
    outline.focusOnChild("doc", "a1");
    await outline.outdent();
    return zib("a1").getIsListItem();
  };
  const behindPlainLine = await isNumberedOutside();
  // Brings `a1` back below `a`, so that the second round begins from the same place. Only `a` is
  // different then: it is numbered itself, so `a1` joins a list that goes on outside.
  await outline.undo();
  await zib("a").setIsListItem(true);
  expect([behindPlainLine, await isNumberedOutside()]).toEqual([false, true]);
});

test("an empty to-do that leaves its list is a plain line, one with words stays a to-do", async () => {
  await zib("a1").addPowerupByCode(BuiltInPowerupCode.Todo);
  outline.focusOnChild("doc", "a1");
  outline.onPressedEnter();
  // The line that Enter made behind the to-do is still empty, so it gives up being one on its way
  // out. `a1` makes the same move afterwards and keeps its state, because it has words.
  await outline.outdent();
  const left = zib(outline.focus.focusedZibId!);
  outline.focusOnChild("doc", "a1");
  await outline.outdent();
  expect([left, zib("a1")].map((line) => line.hasPowerup(BuiltInPowerupCode.Todo))).toEqual([false, true]);
});

test("a list below a heading ends in plain text there, and one below a plain line beside that", async () => {
  const endList = async () => {
    await zib("a1").setIsListItem(true);
    outline.focusOnChild("doc", "a1");
    // The first Enter makes an empty item behind `a1`, the second finds the caret in an empty item
    // and ends the list there. Below the plain `a` the line comes out beside `a`.
    for (let i = 0; i < 2; i++) outline.onPressedEnter();
    const lines = await shown();
    return [lines, outline.notes.isNumbered(outline.focus.focusedZibId!)];
  };
  expect(await endList()).toEqual(["a\n  a1\n|\nb\nc", false]);
  // Takes away the line that the first run has left, so that the second begins with the same rows.
  // With `a` as a heading, the plain line stays in its section, and it takes one more Enter to
  // leave that.
  outline.edits.removeLines([outline.focus.node!]);
  await zib("a").setFontSize("H2");
  expect(await endList()).toEqual(["a\n  a1\n  |\nb\nc", false]);
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\n|\nb\nc");
});

test("Enter leads from option to option of a question, and behind the last one out of it", async () => {
  insertMultiChoiceCard(outline, outline.tree.nodesOf("b")[0]);
  await shown();
  // The caret is expected to be in an option already, so each round writes into whatever line has
  // the focus. The Enter after the loop leads out of the question, and no empty option may be left
  // between "Rome" and the line beside `b`.
  for (const option of ["Paris", "London", "Rome"]) {
    const node = outline.focus.node!;
    outline.texts.edit(node.zibId, [option]);
    outline.focus.focusOn(node);
    outline.onPressedEnter();
  }
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nb\n  Paris\n  London\n  Rome\n|\nc");
});

test("a line that is moved out from below an item of a portal stands beside it, there and at home", async () => {
  await outline.notes.showInPortalAt(["a", "c"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a\n  c");
  // The row before the last is `a` in the portal, and this call opens it. Its `a1` then adds a
  // row, so the same expression in the next line finds `a1` in the portal.
  await outline.moves.toggleCollapse([outline.nodesAsList.at(-2)!]);
  outline.focus.focusOn(outline.nodesAsList.at(-2)!);
  // One move with two effects: `a1` becomes an item of the portal behind `a`, and at home it
  // leaves `a` for the place behind it in `doc`.
  await outline.outdent();
  await expect.poll(shown).toBe("a\na1\nb\nc\n((\n  a\n  a1|\n  c");
});

test("a line that leaves a portal in its own document leaves its old place within the key, and keeps the caret", async () => {
  await outline.notes.showInPortalAt(["b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  b");
  outline.focus.focusOn(outline.nodesAsList.at(-1)!);
  // Not awaited, because the next line checks what has happened by the time the call returns: the
  // line stands behind the portal and its new node has the caret. `b` is the first and the last
  // line of the portal at once, and counts as the last, so it comes out behind and not in front.
  void outline.outdent();
  expect(outline.focus.node).toBe(outline.nodesAsList.at(-1));
  await expect.poll(shown).toBe("a\n  a1\nc\nb|");
});

test("an answer that changes its place in a portal stays an answer at home", async () => {
  await zib("a1").setIsCardItem(true);
  await outline.notes.showInPortalAt(["a1", "b"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a1\n  b");
  outline.focus.focusOn(outline.nodesAsList.at(-2)!);
  // In the portal `a1` goes behind `b`, which is no card. At home nothing moves: `a1` is still
  // below `a`, so it has to remain its answer.
  await outline.shift(1);
  expect([await shown(), zib("a1").getIsCardItem()]).toEqual(["a\n  a1\nb\nc\n((\n  b\n  a1|", true]);
});

test("a line in a portal is drawn anew when one below it is hidden there, and an option when it becomes the right one", async () => {
  await outline.notes.showInPortalAt(["a"], { portalId: "doc", parentId: "doc", afterId: "c" });
  await expect.poll(shown).toBe("a\n  a1\nb\nc\n((\n  a");
  const inPortal = outline.nodesAsList.at(-1)!;
  // Opens `a` in the portal, where it came up closed. The lines to be hidden below need nodes
  // there.
  await outline.moves.toggleCollapse([inPortal]);
  let drawn: LineLook | undefined;
  // Only these three callbacks are supplied. `redraw` reads the look anew each time, so `drawn`
  // holds what a view would have painted last; a change that triggers no redraw leaves it at its
  // old value.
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
  // With `onlyHere` the line `a1` is hidden in this portal and not deleted, so `a` counts one
  // hidden line there.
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
      // Other nodes are redrawn as well, so just the calls that include the portal's `a` are
      // taken. It is closed there, and with `a1`, `a2` and `a3` below it the count must reach 3.
      if (nodes.includes(inPortal)) drawn = outline.notes.look(inPortal.zibId, inPortal.portalId);
    },
  } as Partial<OutlineDisplay> as OutlineDisplay;
  for (const name of ["a2", "a3"]) await createChildZib(zib("a"), { key: [name] });
  await expect.poll(() => drawn?.hiddenChildren).toBe(3);
});

test.each<[string, (empty: EditorTreeNode) => unknown]>([
  ["Backspace", () => outline.mergeOnBackspace(-1)],
  ["what is pasted", (empty) => outline.clipboard.insertAt(empty, [{ key: ["new"], children: [] }])],
])("an empty line stays when lines have come below it before it makes way for %s", async (_, takeAway) => {
  outline.focusOnChild("doc", "b");
  outline.onPressedEnter();
  const empty = outline.focus.node!;
  outline.focusOnChild("doc", "c");
  // Neither this nor the next call is awaited: `c` goes below the empty line, which is then closed
  // and so looks like an empty line with nothing in it. Were it deleted now, `c` would be lost
  // with it.
  void outline.indent();
  void outline.moves.toggleCollapse([empty]);
  takeAway(empty);
  await outline.sync.whenDone();
  expect(zib("c").parent).toBe(empty.zibId);
});

test("what a deletion would touch leaves out what goes with it", async () => {
  await zib("b").updateZibProperties({ key: [{ i: "q", _id: "a1" }] });
  await zib("c").addTypeParent(zib("a"));
  const impactOf = async (...ids: string[]) => {
    const { references, typeChildren } = await zibThatBlockDelete(ids.map(zib), "doc");
    return [references, typeChildren].map((zibs) => zibs.map(({ _id }) => _id));
  };
  // `b` refers to `a1`, which would go with `a`, and `c` has `a` as its type. When all three are
  // deleted together nobody is left who would miss anything, so both lists are empty.
  expect(await impactOf("a")).toEqual([["b"], ["c"]]);
  expect(await impactOf("a", "b", "c")).toEqual([[], []]);
});

test("a table whose rows another one shows too does not go without a question", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
  await row.updateZibProperties({ key: ["Dune"] });
  const view = await duplicateTable(table, "view");
  // Both tables show the same rows, but the rows belong to the first. Deleting that one takes them
  // from the view, while deleting the view leaves the first as it was.
  expect((await zibThatBlockDelete([table], "doc")).tableViews).toEqual([view]);
  expect((await zibThatBlockDelete([view], "doc")).tableViews).toEqual([]);
});

test("of more than 1,000 notes below a heading, the question names other tables with the same rows, but none that has only blank ones", async () => {
  const addTable = async (name: string) => {
    // Position 0 makes the new table the first child of `a1`, which is how the next line finds it,
    // also when the second table is added.
    await createBlankTable(zib("a1"), 0, false);
    const [table] = await zib("a1").childrenZibAsync();
    const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
    if (name) await row.updateZibProperties({ key: [name] });
    const view = await duplicateTable(table, "view");
    await view.updateZibProperties({ key: [`View of ${name}`] });
    // Takes the view out of the part that is deleted. Only a view that remains can lose its rows.
    await view.setParent(zib("b"));
    return { row, view };
  };
  await addTable("");
  const { row, view } = await addTable("Dune");
  // Together with `top` and the row this makes more than 1,000 notes below `a`, all of them inside
  // the row "Dune". The view of the table with the blank row must still be passed over, and the
  // other one found.
  const lines = Array.from({ length: 1000 }, (_, i) => `line ${i}`).join("\n  ");
  await writeOutline(row.owner, `top\n  ${lines}`);
  await zib("top").setParent(row);
  expect(await whoMisses(zib("a"))).toEqual(["Other tables would lose the same rows: “View of Dune”."]);
  await view.setIsPrivate(true);
  expect(await whoMisses(zib("a"))).toEqual(["Other tables would lose the same rows: “Private note”."]);
  // Now the view goes along with `a`, so nothing that stays behind loses rows and there is no
  // question.
  await view.setParent(zib("a"));
  expect(await whoMisses(zib("a"))).toEqual([]);
});

test("of a document in a table, the question names its folder, and it may only lose the tag; a row of the table goes unasked", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const tag = table.getTagForSearchPortal()!;
  const [row] = await tag.typeChildrenZibAsync();
  await row.updateZibProperties({ key: ["Solaris"] });
  const library = await createZib(zib("doc").owner, { key: ["Library"] });
  await library.setIsFolder(true);
  const dune = await createChildZib(library, { key: ["Dune"] });
  await dune.setIsDocument(true);
  await dune.addTypeParent(tag);
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  // Asks about the rows as the table would and gives the text with the labels of its extra
  // buttons, or undefined when no question is needed. The call is cleared afterwards, since
  // otherwise the next round could read the one before.
  const askAbout = async (...rows: ZibObject[]) => {
    const shownIn = { portalId: table._id, rootId: "doc", tagId: tag._id };
    const ids = rows.map(({ _id }) => _id);
    await (await outline.notes.questionBeforeRemoval(ids, shownIn))?.();
    const [text, options] = ask.mock.lastCall ?? [];
    ask.mockClear();
    return text && [text, options?.extraButtons?.map(({ label }) => label)];
  };
  expect(await askAbout(row)).toBeUndefined();
  expect(await askAbout(dune)).toEqual(["Also stands in “Library”.", ["Only Remove the Tag"]]);
  // With the ordinary row among them the button for the tag is missing: "Dune" would still stand
  // in its folder without the tag, but the row stands only in this table.
  expect(await askAbout(dune, row)).toEqual(["Also stands in “Library”.", []]);
  ask.mockRestore();
});

test("the question counts lines as people see them, and does not say what a private note says", async () => {
  await createBlankTable(zib("doc"), 0, false);
  const [table] = await zib("doc").childrenZibAsync();
  const tag = table.getTagForSearchPortal()!;
  const rows = await tag.typeChildrenZibAsync();
  const [, column] = getTableData(table)!.columns;
  // The values are stored as lines below the rows. The title still has to say 3, the number of
  // rows, and not count the values too.
  for (const row of rows) await row.setSlotValue(column!._id, ["value"]);
  const diary = await createZib(zib("doc").owner, { key: ["About ", ...createRichTextWithSingleReference(rows[0]!)] });
  await diary.setIsPrivate(true);
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  await (
    await outline.notes.questionBeforeRemoval(
      rows.map(({ _id }) => _id),
      { portalId: "doc", rootId: "doc" },
    )
  )?.();
  expect(ask.mock.lastCall).toMatchObject(["Referred to by “Private note”.", { title: "Delete 3 lines?" }]);
  ask.mockRestore();
});

test("what a search lists is only deleted, also out of one of its groups: the next run would list it again", async () => {
  const line = await createChildZib(await createZib(zib("doc").owner, { key: ["Library"] }), { key: ["Dune"] });
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const answersIn = async (fields: object) => {
    const portal = await createChildZib(zib("doc"), { [ZibFieldKeys.TYPE]: ZibType.PORTAL, ...fields });
    // The same line is put into a new portal each time, and its home in "Library" stays the same.
    // Only the kind of portal differs, so it alone decides whether taking the line out is offered
    // beside deleting it.
    await line.addToPortal(portal._id, { placeAmongItems: true });
    await (await outline.notes.questionBeforeRemoval([line._id], { portalId: portal._id, rootId: "doc" }))?.();
    return ask.mock.lastCall?.[1]?.extraButtons?.map(({ label }) => label);
  };
  expect(await answersIn({ [ZibFieldKeys.PORTAL_TYPE]: PortalType.PORTAL })).toEqual(["Remove From Portal"]);
  expect(await answersIn({ [ZibFieldKeys.PORTAL_TYPE]: PortalType.SEARCH_PORTAL })).toEqual([]);
  expect(await answersIn({ [ZibFieldKeys.TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL]: "group" })).toEqual([]);
  ask.mockRestore();
});

test("what a portal shows stays when all is chosen and deleted, and is named when it is chosen itself", async () => {
  const line = await createChildZib(await createZib(zib("doc").owner, { key: ["Biology"] }), { key: ["Cell"] });
  await outline.notes.addPortal(line._id, "b", "doc");
  await shown();
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  const chosen = new ChosenLines(outline.tree);
  // The line is chosen itself and not the portal around it, so deleting it would remove it from
  // "Biology" too, and the question says so.
  for (const id of ["c", line._id]) chosen.toggle(outline.tree.nodesOf(id)[0]);
  await outline.removeZibs(chosen.highestNodes);
  expect(ask.mock.lastCall).toMatchObject(["Also stands in “Biology”.", { extraButtons: [] }]);
  ask.mockRestore();
  // Now the portal is chosen as well. `highestNodes` then contains the portal and not the line in
  // it, so the line keeps its home. One empty line with the caret is left in the document.
  chosen.chooseAll();
  await outline.removeZibs(chosen.highestNodes);
  await outline.writes.whenIdle();
  expect([await shown(), line.parentZib()?.getKeyAsString()]).toEqual(["|", "Biology"]);
});

test("tables and lines that are closed together are one step", async () => {
  await createBlankTable(zib("doc"), 0, false);
  await createBlankTable(zib("doc"), 0, false);
  await shown();
  const write = vi.spyOn(outline.notes, "write");
  await outline.moves.toggleCollapse(outline.tree.root.childrenNodes, false, "collapse");
  // `isFolded` answers for tables; where it gives null or undefined, the ordinary closed state
  // counts. The rows are the two tables, a, b and c. The last two have nothing below them, so they
  // are not closed.
  const isClosed = ({ zibId }: EditorTreeNode) =>
    outline.notes.isFolded(zibId, "doc") ?? outline.notes.isClosed(zibId, "doc");
  expect([outline.tree.root.childrenNodes.map(isClosed), write.mock.calls.length]).toEqual([
    [true, true, true, false, false],
    1,
  ]);
  write.mockRestore();
});

test("finished to-dos are left out for who wants that, but not the moment they are ticked", async () => {
  const isWanted = new ReactiveVar(false);
  // Reads the reactive variable on each call, so that setting it later also reaches the controller
  // that `open` builds next.
  vi.spyOn(settingsTable.collapseCompletedTodos, "get").mockImplementation(() => isWanted.get());
  await open();
  await zib("b").setTodoStatus("Finished");
  isWanted.set(true);
  await expect.poll(shown).toBe("a\n  a1\nc");
  outline.focusOnChild("doc", "c");
  const timers = vi.spyOn(globalThis, "setTimeout");
  await zib("c").setTodoStatus("Finished");
  // Picks the callback that was set to run after two seconds, so the test can call it without the
  // wait. The caret is in `c` at that moment, so the call must leave the line on screen.
  const [leave] = timers.mock.calls.findLast(([, ms]) => ms === 2000)!;
  timers.mockRestore();
  // Somebody writes on in it.
  leave();
  expect(await shown()).toBe("a\n  a1\nc|");
  // As soon as the caret leaves `c`, nothing holds the finished line back any more and it
  // disappears.
  outline.focusOnChild("doc", "a");
  await expect.poll(shown).toBe("a|\n  a1");
  // Who looks for it has it, and who is led there.
  outline.showOnly(["b"]);
  await expect.poll(shown).toBe("b");
  outline.showOnly(undefined);
  await expect.poll(shown).toBe("a|\n  a1");
  // Being led to `b` shows this one line, while `c`, also finished, remains hidden. It ends when
  // the anchor is cleared.
  markLineToShow("doc", "b");
  await expect.poll(shown).toBe("a|\n  a1\nb");
  FastSession.activeClickReferenceGlowAnchor.set(undefined);
  isWanted.set(false);
  await expect.poll(shown).toBe("a|\n  a1\nb\nc");
});

/** What the lines with these ids put on the clipboard. */
function copied(zibIds: readonly string[], isCut = false): LinePaste {
  const entries: Record<string, string> = {};
  // Collects the formats by their type instead of handing them to the system clipboard. Tests can
  // thus read the plain text, or change an entry before they paste.
  const setData = (type: string, text: string) => {
    entries[type] = text;
  };
  const nodes = zibIds.map((id) => outline.tree.nodesOf(id)[0]);
  // Only a window could copy again what was not read yet.
  Object.assign(outline.clipboard, { copyAgainWith: async () => {} });
  outline.clipboard.copy(
    nodes,
    { setData, getData: () => "", types: [] as string[] } as unknown as DataTransfer,
    isCut,
  );
  return { text: entries["text/plain"], html: entries["text/html"], entries, files: [] };
}

test("of cut lines those that were deleted since come back as copies, and the others move", async () => {
  const cut = copied(["a", "b"], true);
  // Between cutting and pasting, `a` and `a1` are deleted while `b` remains. The content on the
  // clipboard is enough to make the first two again. That `b` was moved and not copied shows in
  // its id, which is still "b".
  await outline.notes.remove(["a"], "doc");
  expect(await shown()).toBe("b\nc");
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(cut);
  await expect.poll(shown).toBe("c\na\n  a1\nb|");
  expect(outline.focus.focusedZibId).toBe("b");
});

test("the first of the lines that are cut into an empty title is the title, with all that hangs on it", async () => {
  await zib("a").update({ [ZibFieldKeys.TYPE]: ZibType.CONCEPT });
  await zib("a1").setIsCardItem(true);
  const cut = copied(["a", "b"], true);
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  await zib("doc").updateZibProperties({ key: [] });
  outline.focusOnChild("doc", "doc");
  outline.clipboard.paste(cut);
  await expect.poll(shown).toMatch(/^a1\nb\|\n/);
  // `doc` takes over the words of `a`, and the reference in `c` now leads to `doc`, since `a` no
  // longer exists as a line. What stood below `a` comes below `doc`, with `a1` still an answer.
  expect([zib("doc").key, zib("c").key]).toEqual([["a"], [{ i: "q", _id: "doc" }]]);
  expect(zib("a1").getIsCardItem()).toBe(true);
});

test("a quotation or a table that is cut into an empty title stands below it", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  await zib("b").addPowerupByCode(BuiltInPowerupCode.HTMLHighlight);
  await zib("b").setHighlightColor("Red");
  const table = await createBlankTable(zib("doc"), 1, false);
  await table.update({ key: ["Tasks"] });
  await expect.poll(() => outline.tree.nodesOf(table._id).length).toBe(1);
  await zib("doc").updateZibProperties({ key: [] });
  Object.assign(outline.clipboard, { isCopyingAgain: true });
  for (const id of ["b", table._id]) {
    const cut = copied([id], true);
    outline.focusOnChild("doc", "doc");
    outline.clipboard.paste(cut);
    // Row 1 is the first one below the root. These lines are more than words, so the title stays
    // empty and each keeps its id.
    await expect.poll(() => outline.nodesAsList[1].zibId).toBe(id);
    await shown();
    expect([zib("doc").key, zib("doc").childrenZibLazy()[0]._id]).toEqual([[], id]);
  }
});

test("a copied table is an answer only where it is pasted as one, and no document in it gets a twin", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const table = await createBlankTable(zib("a"), 0, false);
  await table.setIsCardItem(true);
  await (await table.directlyIncludedZibAsync())[1].remove(RemoveReason.TEST);
  await expect.poll(() => outline.tree.nodesOf(table._id).length).toBe(1);
  Object.assign(outline.clipboard, { isCopyingAgain: true });
  const copyOf = async (id: string) => {
    const copy = copied([id]);
    outline.focusOnChild("doc", "c");
    outline.clipboard.paste(copy);
    await outline.writes.whenIdle();
    const lines = await zib("doc").childrenZibAsync();
    // Each paste goes directly behind `c`, so the line after `c` is the newest even when earlier
    // copies are still there. It is the table itself or, when `a` was copied, the line that has
    // the table below it.
    const pasted = lines[lines.indexOf(zib("c")) + 1];
    return pasted.isTableView() ? pasted : pasted.childrenZibLazy().find((each) => each.isTableView())!;
  };
  const [alone, within] = [await copyOf(table._id), await copyOf("a")];
  // Pasted alone at the top level the table is no answer, while inside the copy of its card it
  // stays one.
  expect([alone, within].map((copy) => [copy.getIsCardItem(), !isSimpleTable(copy)])).toEqual([
    [false, true],
    [true, true],
  ]);
  const [row] = await table.refind()!.directlyIncludedZibAsync();
  // Gives the row a home of its own outside the table. The next copy then comes out as a simple
  // table, where the two before did not.
  await row.setParent(zib("b"));
  expect(isSimpleTable(await copyOf(table._id))).toBe(true);
});

test("a table of which not all was in memory when it was copied is pasted as it is now", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const table = await createBlankTable(zib("doc"), 0, false);
  await expect.poll(() => outline.tree.nodesOf(table._id).length).toBe(1);
  const copy = copied([table._id]);
  // Changed after copying and before pasting. "Emma" can only be in the copy if the rows are read
  // again when it is pasted.
  await (await table.refind()!.directlyIncludedZibAsync())[0].update({ key: ["Emma"] });
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  const pasted = (await zib("doc").childrenZibAsync()).at(-1)!;
  expect((await pasted.directlyIncludedZibAsync()).map(({ key }) => key)).toContainEqual(["Emma"]);
});

test("a copied question keeps its options and the right one among them, and a callout its sign", async () => {
  await zib("a").setIsMultiChoiceCard(true);
  await zib("a1").setIsCardItem(true);
  await zib("a1").setIsMultipleChoiceCorrectAnswerCardItem(true);
  await zib("b").setPowerupProperty(BuiltInPowerupCode.Callout, PowerupSlotCodes.Callout.BulletIcon, ["!"]);
  const copy = copied(["a", "b"]);
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await expect.poll(shown).toBe("a\n  a1\nb\nc\na\n  a1\nb|");
  const [question, option, callout] = outline.nodesAsList
    .slice(-3)
    .map(({ zibId }) => outline.notes.look(zibId, "doc"));
  expect([question.hasOptions, option.isRightOption, callout.calloutIcon]).toEqual([true, true, "!"]);
});

test("a copy has the lines and values of its original, once, and is a folder with documents like that, with their sources", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const tag = await createZib(zib("doc").owner, { key: ["Meeting"] });
  const slot = await tag.createSlotForTag();
  await slot.update({ [ZibFieldKeys.FIELD_LOCATION]: FieldLocation.ONLY_IN_TABLE });
  await zib("a").addTypeParent(tag);
  // Stored as a line below `a`, but shown only in tables. It has to come along in the copy and yet
  // stay out of the plain text that other programs receive.
  await zib("a").setSlotValue(slot._id, ["Anna"]);
  await zib("b").setIsFolder(true);
  await createChildZib(await createChildZib(zib("b"), { key: ["b1"] }), { key: ["b2"] });
  await zib("b").childrenZibLazy()[0].setIsDocument(true);
  await zib("b").childrenZibLazy()[0].addSource(zib("c"));
  await shown();
  // Ends in `b1` without `b2`, so it holds only if the document in the copied folder came in
  // closed.
  const isFolded = async () => (await shown()).replace("|", "").endsWith("\nb\n  b1");

  const copy = copied(["a", "b"]);
  // Only tables show the value, and no other program gets it.
  expect(copy.text).toBe("- a\n    - a1\n- b\n    - b1\n        - b2");
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  await expect.poll(isFolded).toBe(true);
  const [a, b] = outline.tree.root.childrenNodes.slice(-2).map(({ zibId }) => zib(zibId));
  const textsBelow = (line: ZibObject) => line.allDescendants().map((child) => child.getKeyAsString());
  const documents = (folder: ZibObject) => [folder, ...folder.childrenZibLazy()].map(settingsOf);
  // Sorted on both sides, so the comparison is about which lines there are, each as often as in
  // the original, and not about their order.
  expect([textsBelow(a).toSorted(), a.typeParentIds()]).toEqual([textsBelow(zib("a")).toSorted(), [tag._id]]);
  expect([textsBelow(b), documents(b)]).toEqual([["b1", "b2"], documents(zib("b"))]);
  expect(b.childrenZibLazy()[0].getSources()).toEqual([zib("c")]);
  // In another knowledge base no column says that nobody is asked for it.
  const value = a.childrenZibLazy().find((line) => line.getSlotThisRepresentsId() === slot._id)!;
  expect(settingsOf(value).direction).toBe("none");
});

test("a copied line that stands for a page of drawings leads there", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  await zib("b").addPowerupByCode(BuiltInPowerupCode.HandwrittenDocument);
  const copy = copied(["b"]);
  expect(copy.text).toBe("- b");
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  const pasted = () => zib(outline.focus.focusedZibId!)?.key;
  // The clipboard text has just the name, but the pasted line consists of a reference to `b` and
  // doesn't copy the page.
  await expect.poll(pasted).toEqual([{ i: "q", _id: "b" }]);
});

test("marked words that are copied as lines lead back to where they were marked, and aren't marked themselves", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  await zib("b").addPowerupByCode(BuiltInPowerupCode.HTMLHighlight);
  await zib("b").setHighlightColor("Red");
  const copy = copied(["b"]);
  expect(copy.text).toBe("- b");
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  const pasted = () => zib(outline.focus.focusedZibId!);
  // The words are copied as text, followed by a blank and a pinned reference to the marked line.
  // The colour stays behind with the original.
  await expect.poll(() => pasted()?.key).toEqual(["b", " ", { i: "q", _id: "b", pin: true }]);
  expect(pasted().getHighlightColor()).toBeUndefined();
});

test("a copied drawing has its strokes also when its line has gone since, or comes from another knowledge base", async () => {
  // No line is open.
  const rewrite: ReturnType<typeof openLines>["rewrite"] = async (line, change) => {
    await line.updateZibProperties(change({ key: line.key ?? [] }));
  };
  onTestFinished(provide(openLines, { ...openLines(), rewrite }));
  // The picture itself lists no strokes; they are saved separately under the id "x". A copy that
  // took over only the text of the line would come out blank.
  await zib("b").updateZibProperties({ key: ["b", { i: "r", imgId: "x", drawing: { items: [] } }] });
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  const stroke = { _id: "s", type: "text", text: [{ i: "q" as const, _id: "a" }] };
  await saveLinkedDrawing(zib("b"), "x", { changedItems: [stroke], deletedItemIds: [] });
  const copy = copied(["b"]);
  const pasted = async (paste: LinePaste) => {
    outline.focusOnChild("doc", "c");
    outline.clipboard.paste(paste);
    await expect.poll(shown).toMatch(/b\|/);
    await outline.writes.whenIdle();
    const line = zib(outline.focus.focusedZibId!);
    const items = await readLinkedDrawing(line.owner, line.key![1] as Picture);
    expect(line.childrenZibLazy()).toHaveLength(1);
    return items.map(({ text }) => text);
  };
  // From here on the strokes can come only from what was copied. The reference to `a` within a
  // stroke still works, because `a` is in the same knowledge base.
  await outline.notes.remove(["b"], "doc");
  expect(await pasted(copy)).toEqual([stroke.text]);
  // Replaces the owner's id throughout the entries, so the content looks as if it came from
  // elsewhere. A reference to `a` would lead nowhere there, so it turns into the word "a".
  const elsewhere = JSON.stringify(copy.entries).replaceAll(zib("doc").owner, "other");
  expect(await pasted({ ...copy, entries: JSON.parse(elsewhere) })).toEqual([["a"]]);

  const table = await createBlankTable(zib("doc"), 0, false);
  const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
  await row!.updateZibProperties({ key: [{ i: "r", imgId: "y", drawing: { items: [] } }] });
  await saveLinkedDrawing(row!, "y", { changedItems: [stroke], deletedItemIds: [] });
  expect(JSON.stringify(outline.notes.rowsOfTable(table._id))).toContain(JSON.stringify(stroke.text));
});

test("a table that is copied with other lines says its name, and its options in words of their own", async () => {
  const table = await createBlankTable(zib("doc"), 1, false);
  const tag = table.getTagForSearchPortal()!;
  await tag.update({ key: ["Tasks"] });
  const [column] = await tag.slotsOfThisTagAsync();
  await column!.update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.SINGLE_SELECT });
  const [row] = await tag.typeChildrenZibAsync();
  await row!.setSlotValue(column!._id, ["open"]);
  // Writing "open" into a select column has created an option, and the cell holds a reference to
  // it. The copy must contain the word and not the reference, since the option's id means nothing
  // outside this table.
  expect(row!.getSlotValue(column!._id)).toEqual([{ i: "q", _id: column!.childrenZibLazy()[0]!._id }]);
  await expect.poll(shown).toMatch(/^a/);
  const { entries, text } = copied(["a", table._id]);
  expect(text).toMatch(/^- a\n.*\n- Tasks\n- .*\n- .* \| open/);
  expect(entries["application/x-outline-lines"]).toContain('["open"]');
});

test("copied lines are answers among answers, and nowhere else", async () => {
  await zib("a1").setIsCardItem(true);
  await shown();
  // The first round pastes a plain line behind an answer, and it becomes one. The second pastes an
  // answer behind the plain `c`, and it becomes plain. Below `doc` there are then a, b, c and the
  // copy, none of them an answer.
  for (const [id, into] of [
    ["b", "a1"],
    ["a1", "c"],
  ] as const) {
    const copy = copied([id]);
    outline.focusOnChild("doc", into);
    outline.clipboard.paste(copy);
    await outline.writes.whenIdle();
  }
  const answersBelow = (id: string) =>
    zib(id)
      .childrenZibLazy()
      .map((line) => line.getIsCardItem());
  expect([answersBelow("a"), answersBelow("doc")]).toEqual([
    [true, true],
    [false, false, false, false],
  ]);
});

test("copies ask, are due and are private as the lines that they were made from", async () => {
  const { TypeInAnswer, Todo } = BuiltInPowerupCode;
  const { DueDate, Recurrence } = PowerupSlotCodes.Todo;
  const [a, a1, b, c] = ["a", "a1", "b", "c"].map((id) => zib(id));
  await a1.setIsCardItem(true);
  await a.setCardDirectionFromString("both");
  await a.addPowerupByCode(TypeInAnswer);
  await b.updateZibProperties({ key: [{ i: "m", text: "heart", cId: "t1" }], value: ["pumps"] });
  await b.setCardDirectionFromString("back");
  // The direction is set to "back" first and then switched off. The line is expected to remember
  // both: `backward`, and that it isn't asked.
  await b.setCardDirectionFromString("none");
  await b.setClozeIdEnabled("t1", false);
  await b.setIsPrivate(true);
  await c.setTodoStatus("Finished");
  await c.setPowerupPropertyAsEnum(Todo, DueDate, "2026-03-09");
  await c.setPowerupPropertyAsEnum(Todo, Recurrence, "Weekly");
  const copy = copied(["a", "b", "c"]);
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  await shown();
  const lines = outline.tree.root.childrenNodes.map(({ zibId }) => zib(zibId));
  const settings = lines.map((line) => [settingsOf(line), line.getTodoStatus()]);
  // Rows 3 to 5 are the copies of rows 0 to 2. Comparing them with each other would also succeed
  // if both had lost their settings, so the originals are compared with fixed values as well.
  expect(settings.slice(3)).toEqual(settings.slice(0, 3));
  expect(settings.slice(0, 3)).toEqual([
    [{ direction: "both", isTypedIn: true }, undefined],
    [{ direction: "backward", isNotAsked: true, clozesOff: ["t1"], isPrivate: true }, undefined],
    [{ task: { dd: "2026-03-09", r: "Weekly" } }, "Finished"],
  ]);
});

test("a private table among copied lines stays private", async () => {
  const table = await createBlankTable(zib("doc"), 0, false);
  await table.setIsPrivate(true);
  await shown();
  const copy = copied([table._id, "a"]);
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  const tables = (await zib("doc").childrenZibAsync()).filter((each) => each.isTableView());
  expect(tables.map((each) => each.getDirectlyHasPrivatePowerup())).toEqual([true, true]);
});

test("words that Enter takes along stay as private and as old as their line, unlike those that are typed next", async () => {
  await zib("b").updateZibProperties({ key: ["secret"] });
  await zib("b").update({ createdAt: 1000 });
  await zib("b").setIsPrivate(true);
  await shown();
  const newLine = (caret: number) => {
    outline.focus.focusOn(outline.getNodeForZibAndPortal("b", "doc")!, caret);
    outline.edits.splitLine();
    // Index 2 is the place behind a and b. The second call puts its line there again and pushes
    // the first one down.
    return outline.tree.root.childrenNodes[2]!.zibId;
  };
  // Splits "secret" behind two letters: "cret" goes into the new line and brings the privacy and
  // the time 1000 of `b` with it. What remains is "se", so the same offset is the end of the line
  // in the second call, and that new line starts out empty. It gets neither, and takes its time
  // from the words typed into it.
  const taken = newLine(2);
  await outline.writes.whenIdle();
  const typed = newLine(2);
  outline.texts.edit(typed, ["more"]);
  void outline.texts.flush(typed);
  await outline.writes.whenIdle();
  const seen = [taken, typed].map((id) => [zib(id).key, zib(id).getDirectlyHasPrivatePowerup(), zib(id).createdAt]);
  expect(seen).toEqual([
    [["cret"], true, 1000],
    [["more"], false, expect.toSatisfy((time: number) => time > 1000)],
  ]);
});

test("a line that is written in a portal is as private as the document around that", async () => {
  const { _id } = await createZib(zib("doc").owner, { key: ["elsewhere"] });
  await zib("doc").setIsPrivate(true);
  const portalId = await outline.notes.addPortal(_id, "a", "doc");
  await shown();
  outline.focusOnChild(portalId!, _id);
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  // The page "elsewhere" isn't private and has no parent, so a private ancestor can only come from
  // `doc`.
  expect(zib(outline.focus.focusedZibId!).getHasAncestorWithPrivatePowerup()).toBe(true);
});

test("whether others may go on reading it is asked when it comes below a private line, and not again there", async () => {
  const asked: (string | undefined)[] = [];
  const unsharingQuestion = async ([{ _id }]: readonly ZibObject[]) => void asked.push(_id);
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion });
  await zib("a").setIsPrivate(true);
  // The order matters. `c` goes below `b`, which isn't private at that time, so nothing is asked.
  // Then `b` goes below the private `a` and is asked about, once, though it brings `c` along.
  // Moving `b` up afterwards changes its place but not its private parent.
  for (const id of ["c", "b"]) {
    outline.focusOnChild("doc", id);
    await outline.indent();
  }
  await outline.shift(-1);
  await outline.notes.settled();
  expect(asked).toEqual(["b"]);
});

test("the first words of a cell don't wait for a picture that is fetched for them", async () => {
  const notes = getZibNotes(zib("doc").owner);
  const cellId = notes.draftProperty("b", "a");
  await notes.completeText(cellId, (text) => text);
  await notes.writeText(cellId, { key: [{ i: "q", _id: "a" }], value: ["words"] });
  // Read directly after the write has resolved, without waiting for the notes to settle. The words
  // must be stored by then, whatever else the reference in `key` sets off.
  expect(zib(cellId).value).toEqual(["words"]);
});

test("a closed line is copied with what portals below it show, also when one shows the line itself", async () => {
  const portalId = await outline.notes.addPortal("c", "a1", "doc");
  // Makes the portal below `a` show `a` itself, besides `c`. The portal gets no line in the copied
  // text, and its items stand at its level. The inner `a` lists `a1` but not the portal again,
  // which ends the circle.
  await zib("a").addToPortal(portalId!);
  await shown();
  const open = copied(["a"]).text;
  await outline.notes.setCollapsed(["a"], "doc", true);
  expect(await shown()).toBe("a\nb\nc");
  expect([open, copied(["a"]).text]).toEqual(Array(2).fill("- a\n    - a1\n    - c\n    - a\n        - a1"));
});

test("lines that are pasted over all words of a line leave it where it is, with the first of them as its text", async () => {
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  outline.focusOnChild("doc", "a");
  outline.texts.edit("a", []);
  const heading = { key: ["new"], kind: { headingLevel: 2 }, children: [{ key: ["below"], children: [] }] };
  // `a` keeps its id and takes the words and the heading of the first pasted line. Because it
  // already has `a1` below it, "next" goes below it too. `b`, in the second round, has nothing
  // below it, so there "next" comes beside it.
  outline.clipboard.insertAt(outline.tree.nodesOf("a")[0], [heading, { key: ["next"], children: [] }], true);
  expect(await shown()).toBe("new\n  below\n  next|\n  a1\nb\n[object Object]");
  await outline.notes.remove(["a1"], "doc");
  outline.texts.edit("b", []);
  outline.clipboard.insertAt(outline.tree.nodesOf("b")[0], [heading, { key: ["next"], children: [] }], true);
  expect(await shown()).toBe("new\n  below\n  next\nnew\n  below\nnext|\n[object Object]");
  await outline.writes.whenIdle();
  expect([zib("a"), zib("b")].map((line) => line.getFontSize())).toEqual(["H2", "H2"]);
});

test("an empty line makes way for what is pasted, which is as private, unless others refer to it", async () => {
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "b" }] });
  await zib("a1").setIsPrivate(true);
  for (const id of ["a1", "b"]) {
    outline.texts.edit(id, []);
    // `a1` is replaced, and what is pasted becomes private as it was. `b` is referred to by `c`,
    // so it remains as an empty line and the pasted one comes behind it.
    outline.clipboard.insertAt(outline.tree.nodesOf(id)[0], [{ key: [`for ${id}`], children: [] }]);
  }
  expect(await shown()).toBe("a\n  for a1\n\nfor b|\n[object Object]");
  const pasted = [zib("a").childrenZibLazy()[0]!, zib(outline.focus.focusedZibId!)];
  expect([...pasted.map((line) => line.getDirectlyHasPrivatePowerup()), zib("b")._id]).toEqual([true, false, "b"]);
});

test("lines that are pasted over the front of a card leave it its back", () => {
  outline.texts.edit("b", [" ", { i: "s" }, "back"]);
  const lines = [{ key: ["new"], children: [] }];
  // Compares the text before, with the front "front ", with what is there now, a blank as the
  // front, and tells `insertAt` that the line has lost its name. The pasted words then replace the
  // front, and the back stays.
  const isCleared = lostName({ key: ["front "], value: ["back"] }, outline.texts.textOf("b"), lines);
  outline.clipboard.insertAt(outline.tree.nodesOf("b")[0], lines, isCleared);
  expect(outline.texts.textOf("b")).toEqual({ key: ["new"], value: ["back"] });
});

test("Backspace in an emptied line asks before others lose its name", async () => {
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "b" }] });
  const ask = vi.spyOn(await import("#client/ui/popups/confirm_user.tsx"), "confirmUser").mockResolvedValue(false);
  outline.focusOnChild("doc", "b");
  outline.texts.edit("b", []);
  outline.mergeOnBackspace(-1);
  // The question is opened only after the key press has been handled, so the test waits for it. It
  // is declined, and `b` must still exist.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce());
  ask.mockRestore();
  expect(zib("b")).toBeDefined();
});

test.each(["UploadedFile", "Link", "Video"] as const)(
  "Backspace held down in the name of what can be read leaves that: %s",
  async (kind) => {
    await zib("b").addPowerupByCode(BuiltInPowerupCode[kind]);
    outline.focusOnChild("doc", "b");
    outline.texts.edit("b", []);
    // The second press meets a line that is already empty, where Backspace would remove an
    // ordinary one.
    for (let i = 0; i < 2; i++) outline.mergeOnBackspace(-1);
    await outline.writes.whenIdle();
    expect(zib("b")).toBeDefined();
  },
);

test("words that were copied with a reference keep it when they are pasted on selected lines", async () => {
  const richText = ["see ", { i: "q" as const, _id: "a" }];
  // Selects the line as a whole and sets no caret in it. The paste then doesn't replace `b` but
  // makes a new line behind it.
  outline.focus.selectRange(["b"], "doc");
  outline.clipboard.paste({ text: "see a", html: "see a", entries: {}, files: [], richText });
  await expect.poll(shown).toBe("a\n  a1\nb\nsee |\nc");
  // The row shows only the first piece, "see ". That the second is still a reference, and not the
  // word "a" from the plain text, has to be checked here.
  expect(outline.texts.richTextOf(outline.focus.focusedZibId!)).toEqual(richText);
});
