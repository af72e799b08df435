/*
 * Checks what becomes of lines on their way through the clipboard: what a copy or a cut writes,
 * and what pasting it makes of the notes. The outline and the lookup of notes are shared variables
 * that are replaced before each test, so changes to notes don't carry over. A document doc starts
 * with the lines a, b and c, and a1 below a. Tests mostly prepare notes, copy, focus a line and
 * paste, then wait for the outline or the queue of writes before they look at the result, since
 * pasting goes on after the call returns.
 */
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { openLines } from "#client/model/lines/needs.ts";
import { readLinkedDrawing, saveLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { createBlankTable } from "#client/model/tables/new_tables.ts";
import { isSimpleTable } from "#client/model/tables/table_data.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import type { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { FieldLocation, FieldType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { settingsOf } from "../../clipboard/copied_settings.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { openTestOutline, shownIn } from "../test_outline.ts";
import { lostName } from "./paste_into_line.ts";

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

async function open(): Promise<void> {
  ({ outline, zib } = await openTestOutline());
}

/**
 * Gives the outline as text, with two spaces for each level and | at the caret. A reference can
 * come out as [object Object], which is why some expected texts end with that.
 */
const shown = () => shownIn(outline);

/** What the lines with these ids put on the clipboard. */
function copied(zibIds: readonly string[], isCut = false): LinePaste {
  // Filled by setData while the copy runs and read as soon as it returns, so text and html have to
  // be written without waiting.
  const entries: Record<string, string> = {};
  const setData = (type: string, text: string) => {
    entries[type] = text;
  };
  // A note may stand in several places, and the first is taken. One that has no node yet would
  // give undefined here, so some tests wait until a new table is in the tree.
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
  // This takes a1 along. The paste can move b alone and has to make a and a1 again from what the
  // clipboard holds.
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
  // Written after the cut, while a is still a note of its own. Once a has become the title, this
  // reference has to lead to doc, or it would point at a line that is gone.
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  await zib("doc").updateZibProperties({ key: [] });
  outline.focusOnChild("doc", "doc");
  outline.clipboard.paste(cut);
  // a is no longer a line, so its child a1 comes to the top level, followed by b with the caret.
  // The last line holds a reference and is left out of the comparison.
  await expect.poll(shown).toMatch(/^a1\nb\|\n/);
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
  // Both rounds use the same title. It has to be still empty after the first, or the second would
  // not test an empty title.
  for (const id of ["b", table._id]) {
    const cut = copied([id], true);
    outline.focusOnChild("doc", "doc");
    outline.clipboard.paste(cut);
    // The title itself is at index 0, so index 1 is the line right below it.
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
  // Copies one line, pastes it behind c and answers the table in the result, which is either the
  // pasted line itself or one of its children.
  const copyOf = async (id: string) => {
    const copy = copied([id]);
    outline.focusOnChild("doc", "c");
    outline.clipboard.paste(copy);
    await outline.writes.whenIdle();
    const lines = await zib("doc").childrenZibAsync();
    // Each paste lands directly behind c, in front of earlier ones, so the newest is at the next
    // index.
    const pasted = lines[lines.indexOf(zib("c")) + 1];
    return pasted.isTableView() ? pasted : pasted.childrenZibLazy().find((each) => each.isTableView())!;
  };
  // The second copy starts after the first has been written, because the elements are awaited in
  // turn.
  const [alone, within] = [await copyOf(table._id), await copyOf("a")];
  // Pasted by itself at the top level the table is no answer. Pasted with a it stands below a copy
  // of its question and stays one. Neither copy is a simple table.
  expect([alone, within].map((copy) => [copy.getIsCardItem(), !isSimpleTable(copy)])).toEqual([
    [false, true],
    [true, true],
  ]);
  const [row] = await table.refind()!.directlyIncludedZibAsync();
  // With the row now below b, the same table gives a simple one when it is copied, unlike the two
  // copies above.
  await row.setParent(zib("b"));
  expect(isSimpleTable(await copyOf(table._id))).toBe(true);
});

test("a table of which not all was in memory when it was copied is pasted as it is now", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const table = await createBlankTable(zib("doc"), 0, false);
  await expect.poll(() => outline.tree.nodesOf(table._id).length).toBe(1);
  const copy = copied([table._id]);
  // This name comes after the copy, so it can't be in what the clipboard got. It reaches the
  // pasted table only if the paste reads the original again.
  await (await table.refind()!.directlyIncludedZibAsync())[0].update({ key: ["Emma"] });
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  const pasted = (await zib("doc").childrenZibAsync()).at(-1)!;
  expect((await pasted.directlyIncludedZibAsync()).map(({ key }) => key)).toContainEqual(["Emma"]);
});

test("copied words that take the place of an empty to-do are to-dos, but not what stands below them, nor a heading", async () => {
  await zib("b").setFontSize(2);
  const copy = copied(["a", "b"]);
  await zib("c").setTodoStatus("Unfinished");
  await zib("c").updateZibProperties({ key: [] });
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  // The empty c has given way, so the last three lines are the pasted ones.
  await expect.poll(shown).toBe("a\n  a1\nb\na\n  a1\nb|");
  const pasted = outline.nodesAsList.slice(-3);
  // These are the new a, a1 and b. a took the place of the to-do and is open, a1 is below it, and
  // b is the heading.
  expect(pasted.map(({ zibId }) => outline.notes.look(zibId, "doc").todo)).toEqual(["open", undefined, undefined]);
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
  // The nodes come in the order of the screen, so the last three are the copies of a, a1 and b.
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
  await zib("a").setSlotValue(slot._id, ["Anna"]);
  await zib("b").setIsFolder(true);
  // The inner call runs first: b1 is made below b, then b2 below b1.
  await createChildZib(await createChildZib(zib("b"), { key: ["b1"] }), { key: ["b2"] });
  await zib("b").childrenZibLazy()[0].setIsDocument(true);
  await zib("b").childrenZibLazy()[0].addSource(zib("c"));
  await shown();
  // The caret mark is taken out, as it may stand within these lines. The text has to end with b1:
  // b2 exists below it, but the folder must not show what is in its document.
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
  // Sorted, because what matters is that a1 and the value Anna are both there once, not which
  // comes first. The tag is shared with the original, not copied.
  expect([textsBelow(a).toSorted(), a.typeParentIds()]).toEqual([textsBelow(zib("a")).toSorted(), [tag._id]]);
  expect([textsBelow(b), documents(b)]).toEqual([["b1", "b2"], documents(zib("b"))]);
  // The copied document names c itself as its source, so no second source is made.
  expect(b.childrenZibLazy()[0].getSources()).toEqual([zib("c")]);
  // In another knowledge base no column says that nobody is asked for it.
  const value = a.childrenZibLazy().find((line) => line.getSlotThisRepresentsId() === slot._id)!;
  expect(settingsOf(value).direction).toBe("none");
});

test("a copied line that stands for a page of drawings leads there", async () => {
  setCurrentKnowledgeBaseId(zib("doc").owner);
  await zib("b").addPowerupByCode(BuiltInPowerupCode.HandwrittenDocument);
  const copy = copied(["b"]);
  // Other programs get the words of the line. Within the outline the paste makes a reference to b
  // instead, as the poll below expects.
  expect(copy.text).toBe("- b");
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  const pasted = () => zib(outline.focus.focusedZibId!)?.key;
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
  // The words stay and a pinned reference to b follows them after a space. For a page of drawings,
  // in the test before, the reference takes the place of the words.
  await expect.poll(() => pasted()?.key).toEqual(["b", " ", { i: "q", _id: "b", pin: true }]);
  expect(pasted().getHighlightColor()).toBeUndefined();
});

test("a copied drawing has its strokes also when its line has gone since, or comes from another knowledge base", async () => {
  // No line is open.
  const rewrite: ReturnType<typeof openLines>["rewrite"] = async (line, change) => {
    await line.updateZibProperties(change({ key: line.key ?? [] }));
  };
  // What provide answers is run when the test ends, so the replaced rewrite doesn't stay for the
  // tests that follow.
  onTestFinished(provide(openLines, { ...openLines(), rewrite }));
  await zib("b").updateZibProperties({ key: ["b", { i: "r", imgId: "x", drawing: { items: [] } }] });
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  const stroke = { _id: "s", type: "text", text: [{ i: "q" as const, _id: "a" }] };
  // The picture in the line has an empty list of items, and its stroke is stored apart under the
  // same image id. A copy of the key alone would be blank.
  await saveLinkedDrawing(zib("b"), "x", { changedItems: [stroke], deletedItemIds: [] });
  const copy = copied(["b"]);
  // Waits for the caret behind the new b and then for the writes, since the strokes are read from
  // storage. The picture is at index 1 of the key, behind the word.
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
  // From here on the strokes can't be fetched by way of b, and the same copy is pasted twice.
  await outline.notes.remove(["b"], "doc");
  expect(await pasted(copy)).toEqual([stroke.text]);
  // Putting another owner into the entries makes them look like a copy from elsewhere. The
  // reference in the stroke could not be followed there, so the expected text is the plain word a.
  const elsewhere = JSON.stringify(copy.entries).replaceAll(zib("doc").owner, "other");
  expect(await pasted({ ...copy, entries: JSON.parse(elsewhere) })).toEqual([["a"]]);

  const table = await createBlankTable(zib("doc"), 0, false);
  const [row] = await table.getTagForSearchPortal()!.typeChildrenZibAsync();
  await row!.updateZibProperties({ key: [{ i: "r", imgId: "y", drawing: { items: [] } }] });
  await saveLinkedDrawing(row!, "y", { changedItems: [stroke], deletedItemIds: [] });
  // The key of the row has no strokes in it either, so rowsOfTable has to fetch them for the table
  // to be copied whole.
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
  // The word open was stored as a reference to an option below the column. This makes sure of
  // that, or the test would pass without turning anything back into words.
  expect(row!.getSlotValue(column!._id)).toEqual([{ i: "q", _id: column!.childrenZibLazy()[0]!._id }]);
  await expect.poll(shown).toMatch(/^a/);
  const { entries, text } = copied(["a", table._id]);
  // After a and a1 comes the name of the table as a line of its own, then the line of column
  // names, then the row with its option behind the bar.
  expect(text).toMatch(/^- a\n.*\n- Tasks\n- .*\n- .* \| open/);
  // The outline's own format has the word too, not the id of an option that belongs to the
  // original column.
  expect(entries["application/x-outline-lines"]).toContain('["open"]');
});

test("copied lines are answers among answers, and nowhere else", async () => {
  await zib("a1").setIsCardItem(true);
  await shown();
  // First a plain line is pasted beside an answer, then an answer beside plain lines.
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
  // Below a are a1 and the copy of b, now both answers. In doc are a, b, c and the copy of a1,
  // none of them an answer.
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
  // Turning the card off after it was set to go back must not lose the direction: the settings
  // below say backward and isNotAsked together.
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
  // The first three lines are the originals and the rest their copies. The literal values are
  // checked as well, since two sides that had both lost a setting would still be equal.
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
  // Copied together with a, the table is one of several lines.
  const copy = copied([table._id, "a"]);
  outline.focusOnChild("doc", "c");
  outline.clipboard.paste(copy);
  await outline.writes.whenIdle();
  const tables = (await zib("doc").childrenZibAsync()).filter((each) => each.isTableView());
  // The two are the original and its copy.
  expect(tables.map((each) => each.getDirectlyHasPrivatePowerup())).toEqual([true, true]);
});

test("a closed line is copied with what portals below it show, also when one shows the line itself", async () => {
  const portalId = await outline.notes.addPortal("c", "a1", "doc");
  // The portal below a now shows a itself, so a copy that followed it without an end would never
  // finish.
  await zib("a").addToPortal(portalId!);
  await shown();
  const open = copied(["a"]).text;
  await outline.notes.setCollapsed(["a"], "doc", true);
  expect(await shown()).toBe("a\nb\nc");
  // The copy goes from a to a1, then through the portal to c and to a again with its a1. There it
  // meets the same portal a second time, and that yields nothing. Closing a changes none of this.
  expect([open, copied(["a"]).text]).toEqual(Array(2).fill("- a\n    - a1\n    - c\n    - a\n        - a1"));
});

test("lines that are pasted over all words of a line leave it where it is, with the first of them as its text", async () => {
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "a" }] });
  outline.focusOnChild("doc", "a");
  // The words of a are gone but its note remains, with c still referring to it.
  outline.texts.edit("a", []);
  const heading = { key: ["new"], kind: { headingLevel: 2 }, children: [{ key: ["below"], children: [] }] };
  // The last argument says that the words of this line were cleared, so the first pasted line is
  // written into it and no new note takes its place.
  outline.clipboard.insertAt(outline.tree.nodesOf("a")[0], [heading, { key: ["next"], children: [] }], true);
  // Since a has a child, the second line goes below it too: first below, then next, both in front
  // of a1.
  expect(await shown()).toBe("new\n  below\n  next|\n  a1\nb\n[object Object]");
  await outline.notes.remove(["a1"], "doc");
  outline.texts.edit("b", []);
  outline.clipboard.insertAt(outline.tree.nodesOf("b")[0], [heading, { key: ["next"], children: [] }], true);
  // b has no children, so next stands beside it and not below it as with a.
  expect(await shown()).toBe("new\n  below\n  next\nnew\n  below\nnext|\n[object Object]");
  await outline.writes.whenIdle();
  // The old notes took over the heading level of the pasted line along with its words.
  expect([zib("a"), zib("b")].map((line) => line.getFontSize())).toEqual(["H2", "H2"]);
});

test("an empty line makes way for what is pasted, which is as private, unless others refer to it", async () => {
  // This reference is what sets b apart from a1 in the loop.
  await zib("c").updateZibProperties({ key: [{ i: "q", _id: "b" }] });
  await zib("a1").setIsPrivate(true);
  for (const id of ["a1", "b"]) {
    outline.texts.edit(id, []);
    outline.clipboard.insertAt(outline.tree.nodesOf(id)[0], [{ key: [`for ${id}`], children: [] }]);
  }
  // a1 is replaced by its paste. b stays as an empty line with the new one behind it, because
  // removing it would leave the reference in c without a target.
  expect(await shown()).toBe("a\n  for a1\n\nfor b|\n[object Object]");
  const pasted = [zib("a").childrenZibLazy()[0]!, zib(outline.focus.focusedZibId!)];
  // The line that replaced a1 is private as a1 was, the one behind b isn't, and the note b can
  // still be found.
  expect([...pasted.map((line) => line.getDirectlyHasPrivatePowerup()), zib("b")._id]).toEqual([true, false, "b"]);
});

test("lines that are pasted over the front of a card leave it its back", () => {
  // The front is down to a space while the back is untouched, as after somebody has removed all
  // words before it.
  outline.texts.edit("b", [" ", { i: "s" }, "back"]);
  const lines = [{ key: ["new"], children: [] }];
  // Compares the text from before with the present one. The result goes to insertAt, so that new
  // is written as the front and the back isn't lost with a replaced line.
  const isCleared = lostName({ key: ["front "], value: ["back"] }, outline.texts.textOf("b"), lines);
  outline.clipboard.insertAt(outline.tree.nodesOf("b")[0], lines, isCleared);
  expect(outline.texts.textOf("b")).toEqual({ key: ["new"], value: ["back"] });
});

test("words that were copied with a reference keep it when they are pasted on selected lines", async () => {
  const richText = ["see ", { i: "q" as const, _id: "a" }];
  // Selected lines aren't overwritten: b stays, and the paste becomes a new line behind it.
  outline.focus.selectRange(["b"], "doc");
  outline.clipboard.paste({ text: "see a", html: "see a", entries: {}, files: [], richText });
  await expect.poll(shown).toBe("a\n  a1\nb\nsee |\nc");
  // The outline shows nothing for the reference after see, so the rich text has to be looked at to
  // know that it is there.
  expect(outline.texts.richTextOf(outline.focus.focusedZibId!)).toEqual(richText);
});
