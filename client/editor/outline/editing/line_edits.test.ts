/*
 * Drives an outline over test notes with the calls that keys, clicks and pastes lead to, and
 * checks what is drawn as well as what the notes hold afterwards. The tests begin with a document
 * "doc" that holds a, with a1 below it, then b and c. Edits can be on screen before they are
 * written, so tests wait with shown, whenDone or whenIdle before they read the records, or leave
 * that wait out to bring two steps close together. Card upkeep, dialogs and passages are replaced
 * through provide where a test has to watch or steer them.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cardUpkeep } from "#client/model/card_settings/needs.ts";
import { removalDialogs } from "#client/model/needs.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createBlankTable } from "#client/model/tables/new_tables.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { provide } from "#libs/shared/service.ts";
import { passages } from "../../references/needs.ts";
import { switchOption } from "../badges/card_arrow.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { notesOfRecording } from "../needs.ts";
import { getZibNotes } from "../notes/zib_notes.ts";
import { openTestOutline, shownIn } from "../test_outline.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { insertMultiChoiceCard, insertMultiLineCard } from "./special_lines.ts";

let outline: HierarchyEditorTreeController;
let zib: Awaited<ReturnType<typeof openOutline>>;

beforeEach(open);

async function open(): Promise<void> {
  ({ outline, zib } = await openTestOutline());
}

/**
 * A function, because open assigns a new outline before each test. The drawing has two blanks for
 * a level and | for the caret. Some tests drop the answer and await it only so that the outline
 * catches up with what was written straight to the notes.
 */
const shown = () => shownIn(outline);

test("a line gets no cards before it is known which way they go, however fast its back is typed", async () => {
  const directions: string[] = [];
  // Notes the direction that the line has at the moment its cards are asked for. A single entry
  // "back" at the end proves that no call slipped in between the typing and the mark, when the
  // direction was still open.
  provide(cardUpkeep, {
    async ensureCardsExistForZib(line) {
      directions.push(line.getFlashcardDirection());
    },
    async moveCards() {},
    async renameClozes() {},
  });
  outline.texts.edit("a", ["cat", { i: "s" }, "Katze"]);
  outline.edits.markAsCard(outline.tree.nodesOf("a")[0], "<<");
  await outline.sync.whenDone();
  expect([zib("a").value, directions]).toEqual([["Katze"], ["back"]]);
});

test("a line in the notes of a recording is as old as its first words", async () => {
  onTestFinished(provide(notesOfRecording, { include: () => true }));
  // All three get the age 5. Then a has no words but a1 below it, b keeps its words, and c has
  // neither, so only c may take a new age from the text that is written.
  const [withLinesBelow, withWords, empty] = ["a", "b", "c"];
  for (const id of [withLinesBelow, withWords, empty]) {
    await zib(id).update({ createdAt: 5, ...(id !== withWords && { key: [] }) });
    await outline.notes.writeText(id, { key: ["words"] });
  }
  expect([withLinesBelow, withWords, empty].filter((id) => zib(id).createdAt !== 5)).toEqual([empty]);
});

test("Enter behind the question of a card without an answer leads to the place of that", async () => {
  const [card] = outline.tree.nodesOf("b");
  outline.texts.edit("b", ["question", { i: "s" }]);
  outline.focus.focusOn(card, "question".length);
  outline.onPressedEnter();
  // The separator between question and answer takes one place in the text: "question" ends at 8,
  // and the caret has to land at 9 in the same line, without a new one being made.
  const { node, end } = outline.focus.caretLine!;
  expect([node, end, await shown()]).toEqual([card, "question".length + 1, "a\n  a1\nquestion|\nc"]);
});

test("Enter behind the arrow of a card begins its answers, also behind a blank", async () => {
  // The blank behind the separator is not counted as an answer, so Enter opens a line below the
  // card instead of parting its text.
  outline.texts.edit("b", ["question", { i: "s" }, " "]);
  outline.focus.focusOn(outline.tree.nodesOf("b")[0]);
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nquestion\n  |\nc");
});

test.each([
  [(card: EditorTreeNode) => insertMultiLineCard(outline, card, false), ["Mercury", "", "a1"], []],
  [(card: EditorTreeNode) => insertMultiChoiceCard(outline, card), ["Mercury", "", "", "a1"], ["Mercury"]],
])("the answer of a card comes first among its new answer lines (%#)", async (insert, lines, right) => {
  // The back " Mercury" moves out of the line, trimmed, into the first answer line, which leaves
  // the value undefined. The line a1 was there before as a plain one: it stays last and is not
  // counted, hence one card item fewer than there are lines.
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
  // Out and straight back restores the answer: false, true. The second time the line is also
  // shifted down and up while it is outside, and then coming back below a no longer makes it an
  // answer: false four times.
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
  // Both moves start before either is written: the first takes the line from a1 to a, the second
  // from a to the document. Indenting then puts it below a, which is not the card it was an answer
  // of, so it must come back as a plain line.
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
  // The first round keeps a1 as the right option and adds two wrong ones, which makes 3. The
  // second adds two more to the same card, which makes 5, and must not change what is right among
  // those already there.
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
  // The first click makes the other option right and leaves a1 as it is. The second would take
  // away the only right option, so it has to change nothing, and both rounds expect the same.
  for (let click = 0; click < 2; click++) {
    await switchOption(outline, outline.tree.nodesOf(other._id)[0]);
    const right = [zib("a1"), zib(other._id)].map((option) => option.getIsCorrectMultipleChoiceAnswerCardItem());
    expect(right).toEqual([false, true]);
  }
});

test("no text is joined with what is more than a text", async () => {
  registerBuiltInPowerups([]);
  await zib("a").addPowerupByCode(BuiltInPowerupCode.Divider);
  // Caret 0 is the start of the line, where -1 joins with what stands before it. Without a
  // position the caret goes behind the text, where 1 joins with what follows. Here that is a
  // divider above a1, and then a document below b.
  outline.focusOnChild("doc", "a1", 0);
  expect(outline.mergeOnBackspace(-1)).toBe(false);
  await zib("c").setIsDocument(true);
  outline.focusOnChild("doc", "b");
  expect(outline.mergeOnBackspace(1)).toBe(false);
  expect(await shown()).toBe("a\n  a1\nb|\nc");
});

test("two marks in a source stay two, and quotations that were moved into a paper are joined as its text", async () => {
  const joinedWhereSourceIs = async (sourceId: string) => {
    // Both lines get the same pin. With "doc" as the source they are two marks within the source
    // itself and stay apart. With "pdf" they are quotations that stand elsewhere, and are joined
    // like other text.
    provide(passages, { open: async () => false, pinOf: () => ({ colour: "Yellow", sourceId }) });
    outline.focusOnChild("doc", "c", 0);
    return outline.mergeOnBackspace(-1);
  };
  expect([await joinedWhereSourceIs("doc"), await joinedWhereSourceIs("pdf")]).toEqual([false, true]);
  // The pins would otherwise outlast this test and keep lines apart in later ones.
  provide(passages, { open: async () => false, pinOf: () => undefined });
});

test("a text that a heading or a finished to-do is joined with stays what it is", async () => {
  registerBuiltInPowerups([]);
  // The lower line c is a heading and a finished to-do, the upper line b an open to-do. After the
  // join b has both texts but only its own state: no heading, still open.
  await zib("c").setFontSize(2);
  await zib("b").setIsTodo(true);
  await zib("c").setIsTodo(true);
  await zib("c").toggleTodoStatus();
  outline.focusOnChild("doc", "c", 0);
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
    // The upper line has to stand directly above the lower one, since Backspace at the start of a
    // line joins it with what comes before.
    await outline.notes.move([upper], { portalId: "doc" }, { portalId: "doc", parentId: "doc" });
    await shown();
    outline.focusOnChild("doc", lower, 0);
    outline.mergeOnBackspace(-1);
    await outline.writes.whenIdle();
    return [zib("a1").parent, zib("a1").getIsCardItem(), zib(upper).getFlashcardDirection()];
  };
  // The line b is no card yet, so it takes over a1 as an answer and also the direction "none" that
  // was set on a. In the second call c already has a back of its own: a1 moves below it but is an
  // answer no longer, and c goes on being asked from the front.
  expect(await joinedInto("b", "a")).toEqual(["b", true, "none"]);
  await zib("c").updateZibProperties({ key: ["c"], value: ["back"] });
  expect(await joinedInto("c", "b")).toEqual(["c", false, "front"]);
});

test("what named a line names it again when it is parted from the one above, as it did: who had named that one, too, stays", async () => {
  const { aliasId } = (await zib("c").getOrCreateAliasWithText(["third"]))!;
  const naming = (...ids: string[]) => ({ key: ids.map((_id) => ({ i: "q" as const, _id })) });
  // The document names c twice, once by its alias, while a names both b and c. The join turns
  // these references towards b, and the split has to give back only those of the document: a had
  // named b before, so both of its references stay there.
  await zib("doc").updateZibProperties({ key: [{ i: "q", _id: "c", aliasId }], value: naming("c").key });
  await zib("a").updateZibProperties(naming("b", "c"));
  await shown();
  outline.focusOnChild("doc", "c", 0);
  outline.mergeOnBackspace(-1);
  // No caret is set in between: Enter parts the texts where the join has left it.
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  const parted = outline.focus.focusedZibId!;
  expect(zib(parted).getAliasById(aliasId)?.alias).toEqual(["third"]);
  expect([zib("doc"), zib("a")].map((line) => line.zibsBeingReferencedIds())).toEqual([
    [parted, parted],
    ["b", "b"],
  ]);
});

test("Enter and Delete behind a paragraph lead past its footnotes, and Backspace back, also where other lines stand among them", async () => {
  await zib("c").updateZibProperties({ key: ["Footnote"] });
  // The tag "Footnote" makes a1 a footnote of a. As long as a has nothing else below it, Enter
  // behind a makes a line beside it and not a first one below.
  await outline.notes.tag(["a1"], "c");
  await shown();
  const newLine = (words: string[]) => {
    outline.focusOnChild("doc", "a");
    outline.onPressedEnter();
    outline.texts.edit(outline.focus.focusedZibId!, words);
    return shown();
  };
  const back = () => {
    outline.focusOnChild("doc", outline.focus.focusedZibId!, 0);
    outline.mergeOnBackspace(-1);
    return shown();
  };
  expect([await newLine([]), await back()]).toEqual(["a\n  a1\n|\nb\nFootnote", "a|\n  a1\nb\nFootnote"]);
  expect([await newLine(["next"]), await back()]).toEqual(["a\n  a1\nnext|\nb\nFootnote", "a|\n  a1\nb\nFootnote"]);
  // The drawing shows a| with and without the joined words, so the text itself has to be asked
  // for.
  expect(outline.texts.richTextOf("a")).toEqual(["a", "next"]);
  outline.focusOnChild("doc", "a");
  outline.mergeOnBackspace(1);
  expect(await shown()).toBe("a|\n  a1\nFootnote");
  expect(outline.texts.richTextOf("a")).toEqual(["a", "next", "b"]);
  // With a line below a that is no footnote, Enter opens its new line there, ahead of a1. Delete
  // then passes over the footnote and joins "point", although a1 stands between the two.
  await createChildZib(zib("a"), { key: ["point"] });
  await shown();
  expect(await newLine([])).toBe("a\n  |\n  a1\n  point\nFootnote");
  outline.mergeOnBackspace(-1);
  outline.mergeOnBackspace(1);
  expect(await shown()).toBe("a|\n  a1\nFootnote");
  expect(outline.texts.richTextOf("a")).toEqual(["a", "next", "b", "point"]);
});

test("only in a folder is every new line a document", async () => {
  await zib("a").setIsDocument(true);
  const newLine = async () => {
    outline.focusOnChild("doc", "c");
    outline.onPressedEnter();
    await outline.writes.whenIdle();
    return zib(outline.focus.focusedZibId!).isTaggedAsDocument();
  };
  // The neighbour a is a document already, which must not make the new line one. Only the parent
  // decides, once it is a folder.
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
  // Brings a1 back below a, so that the second run leaves from the same place and differs only in
  // that a is numbered.
  await outline.undo();
  await zib("a").setIsListItem(true);
  expect([behindPlainLine, await isNumberedOutside()]).toEqual([false, true]);
});

test("an empty to-do that leaves its list is a plain line, one with words stays a to-do", async () => {
  await zib("a1").addPowerupByCode(BuiltInPowerupCode.Todo);
  // Enter makes an empty line behind a1. That one is moved out first, then a1 itself, whose words
  // are what lets it stay a to-do.
  outline.focusOnChild("doc", "a1");
  outline.onPressedEnter();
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
    // The first Enter opens an empty item, the second ends the list with it. Below a plain line it
    // moves out beside a, below a heading it stays there as plain text, and one more Enter is
    // needed to leave.
    for (let i = 0; i < 2; i++) outline.onPressedEnter();
    const lines = await shown();
    return [lines, outline.notes.isNumbered(outline.focus.focusedZibId!)];
  };
  expect(await endList()).toEqual(["a\n  a1\n|\nb\nc", false]);
  // Takes away the line that the first run has left, so that the second starts from the same
  // outline.
  outline.edits.removeLines([outline.focus.node!]);
  await zib("a").setFontSize("H2");
  expect(await endList()).toEqual(["a\n  a1\n  |\nb\nc", false]);
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\n|\nb\nc");
});

test("Enter leads from option to option of a question, and behind the last one out of it", async () => {
  insertMultiChoiceCard(outline, outline.tree.nodesOf("b")[0]);
  await shown();
  for (const option of ["Paris", "London", "Rome"]) {
    const node = outline.focus.node!;
    outline.texts.edit(node.zibId, [option]);
    outline.focus.focusOn(node);
    outline.onPressedEnter();
  }
  // Leaving takes two: the loop ends with an Enter behind "Rome", and this one moves on from the
  // empty line. No empty option may stay behind in the card.
  outline.onPressedEnter();
  expect(await shown()).toBe("a\n  a1\nb\n  Paris\n  London\n  Rome\n|\nc");
});

test.each<[string, (empty: EditorTreeNode) => unknown]>([
  ["Backspace", () => outline.mergeOnBackspace(-1)],
  ["what is pasted", (empty) => outline.clipboard.insertAt(empty, [{ key: ["new"], children: [] }])],
])("an empty line stays when lines have come below it before it makes way for %s", async (_, takeAway) => {
  outline.focusOnChild("doc", "b");
  outline.onPressedEnter();
  const empty = outline.focus.node!;
  outline.focusOnChild("doc", "c");
  // Neither call is awaited. The line c is on its way below the empty one and then hidden by the
  // collapse, so whatever takes the empty line away has to notice a child that may be neither
  // written nor in sight. Otherwise c would lose its parent.
  void outline.indent();
  void outline.moves.toggleCollapse([empty]);
  takeAway(empty);
  await outline.sync.whenDone();
  expect(zib("c").parent).toBe(empty.zibId);
});

test("tables and lines that are closed together are one step", async () => {
  await createBlankTable(zib("doc"), 0, false);
  await createBlankTable(zib("doc"), 0, false);
  await shown();
  const write = vi.spyOn(outline.notes, "write");
  await outline.moves.toggleCollapse(outline.tree.root.childrenNodes, false, "collapse");
  // Where isFolded has no answer, isClosed decides. The two tables and a are closed, while b and c
  // have nothing below them to close. The single write is what makes it one step.
  const isClosed = ({ zibId }: EditorTreeNode) =>
    outline.notes.isFolded(zibId, "doc") ?? outline.notes.isClosed(zibId, "doc");
  expect([outline.tree.root.childrenNodes.map(isClosed), write.mock.calls.length]).toEqual([
    [true, true, true, false, false],
    1,
  ]);
  write.mockRestore();
});

test("words that Enter takes along stay as private and as old as their line, unlike those that are typed next", async () => {
  await zib("b").updateZibProperties({ key: ["secret"] });
  await zib("b").update({ createdAt: 1000 });
  await zib("b").setIsPrivate(true);
  await shown();
  const newLine = (caret: number) => {
    outline.focus.focusOn(outline.getNodeForZibAndPortal("b", "doc")!, caret);
    outline.edits.splitLine();
    // The new line comes behind a and b, so it is at 2 both times. Splitting "secret" at 2 takes
    // "cret" along with its privacy and age. The next split at 2 is at the end of "se", takes
    // nothing, and gives a new line that is neither private nor old.
    return outline.tree.root.childrenNodes[2]!.zibId;
  };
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

test("whether others may go on reading it is asked when it comes below a private line, and not again there", async () => {
  const asked: (string | undefined)[] = [];
  const unsharingQuestion = async ([{ _id }]: readonly ZibObject[]) => void asked.push(_id);
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion });
  await zib("a").setIsPrivate(true);
  // The order matters: c goes below b first, which is not private, so nothing is asked. Then b
  // goes below the private a and is asked about. Shifting it up within a changes nothing about who
  // may read it, so the list stays at one entry.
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
  // Both awaits have to come to an end although the cell has no words yet. If one waited for the
  // other's result, the test would never get to its check.
  await notes.completeText(cellId, (text) => text);
  await notes.writeText(cellId, { key: [{ i: "q", _id: "a" }], value: ["words"] });
  expect(zib(cellId).value).toEqual(["words"]);
});

test.each(["UploadedFile", "Link", "Video"] as const)(
  "Backspace held down in the name of what can be read leaves that: %s",
  async (kind) => {
    await zib("b").addPowerupByCode(BuiltInPowerupCode[kind]);
    outline.focusOnChild("doc", "b");
    outline.texts.edit("b", []);
    // An empty plain line makes way for Backspace. One that stands for a file, link or video has
    // to outlast repeated presses after its name is gone.
    for (let i = 0; i < 2; i++) outline.mergeOnBackspace(-1);
    await outline.writes.whenIdle();
    expect(zib("b")).toBeDefined();
  },
);
