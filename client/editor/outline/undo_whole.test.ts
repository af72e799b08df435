/*
 * Makes edits in an outline, at random or by hand, and checks that undo and redo bring back what
 * was there: the stored rows, the lines on screen, the caret and what was learnt from cards. The
 * tests share one server, and each opens an outline of its own, directly or through a helper that
 * also answers the cards of its first lines. Edits show on screen before they are written, so the
 * order of waiting matters: first the write queue, then the tree or the jobs that follow a write,
 * and then the comparison. Where a test leaves out a wait, the overlap is what it is about.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FlashcardDirection } from "#client/model/card_settings/card_direction.ts";
import type { LineText } from "#client/model/lines/needs.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { lineTextOf } from "../line/line_text.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  // The models are closed while their server still runs.
  await closeModels();
  await server.stop();
});

/** The same numbers in every run, from 0 up to the limit. */
function randomNumbers(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // `Math.imul` keeps the low 32 bits of the product, and `>>> 0` makes the sum unsigned, so
    // that the division below gives a share from 0 up to but not including 1. With seed 7 the
    // first state is 7 * 1664525 + 1013904223 = 1025555898, a share of about 0.239, and a limit of
    // 10 gives 2. The limit itself never comes out, so a list's length can be passed as it is.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/**
 * The services are provided before the controller is made, and the document exists before it is
 * opened. The model's own functions are handed on with the outline, so that a test can also make
 * Zibs, read collections or clear the history.
 */
async function openOutline() {
  const model = await openModel(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { undoFocus } = await import("#client/model/needs.ts");
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { HierarchyEditorTreeController } = await import("./controller.ts");
  const { getZibNotes, provideLineTexts } = await import("./notes/zib_notes.ts");
  const { undoFocusOfOutlines } = await import("./editing/undo_focus.ts");
  const { flushAllTextCaches } = await import("../line/zib_text_cache.ts");
  const { notices } = await import("../line/needs.ts");
  provideCards();
  provideLineTexts();
  provide(undoFocus, undoFocusOfOutlines);
  // A busy machine tells that saving takes long.
  provide(notices, { info() {}, warn() {} });
  const document = await model.createZib("userA", { key: ["doc"] });
  const tag = await model.createZib("userA", { key: ["tag"] });
  const outline = new HierarchyEditorTreeController({
    notes: getZibNotes("userA"),
    rootId: document._id,
    focusId: [{ type: FocusContext.HierarchyEditorTree }],
  });
  await outline.open();
  // Lines are added in slices with pauses between them. Without this wait a test could begin on a
  // tree that still lacks some.
  await outline.grower.whenDone();
  return { ...model, outline, tag, flushAllTextCaches, followUp: waitUntilFinishedAllConsumerJobs };
}

/** The times of writes, what they say of those that are not sent, and the number of a note: it gets another one when it comes back. */
const isPassing = (name: string, value: unknown) => [",u", "b", "x"].includes(name) || Number(value) > 1e12;

test("300 edits are taken back to the beginning, and made again", async () => {
  const { outline, tag, undoHistory, flushAllTextCaches, followUp, flush } = await openOutline();
  const random = randomNumbers(7);

  // The order counts. Typed texts leave their caches first, which can start writes; then the
  // writes and the tree come to rest, then the jobs that follow them, and last everything is sent
  // to the server that is asked below. Rows are sorted by `_id` because the comparison goes by
  // position, and a reviver that answers undefined drops the property, so passing values take no
  // part.
  const stored = async () => {
    await flushAllTextCaches();
    await outline.sync.whenDone();
    await followUp();
    await flush();
    const rows = await server.query("kessaro-userA", "SELECT doc FROM quanta ORDER BY _id");
    return rows.map(({ doc }) =>
      JSON.parse(String(doc), (name, value) => (isPassing(name, value) ? undefined : value)),
    );
  };

  // One entry is drawn in each round. Enter and indent stand here twice and so come up twice as
  // often, 2 times in 15 each. Entries that take no id work at the caret, which the loop sets just
  // before; the others are told the line.
  const edits: ((id: string) => unknown)[] = [
    (id) => outline.texts.edit(id, [`text ${random(1000)}`]),
    (id) => outline.texts.edit(id, [`front ${random(1000)} `, { i: "s" }, " back"]),
    () => outline.onPressedEnter(),
    () => outline.onPressedEnter(),
    () => outline.indent(),
    () => outline.indent(),
    () => outline.outdent(),
    () => outline.shift(1),
    () => outline.shift(-1),
    () => outline.mergeOnBackspace(-1),
    () => outline.removeZibs(),
    () => outline.toggleCollapse(),
    (id) => outline.writes.add("tag", () => outline.notes.tag([id], tag._id)),
    (id) => outline.edits.markAsCard(outline.tree.nodesOf(id)[0], ">>"),
    (id) =>
      outline.clipboard.insertAt(outline.tree.nodesOf(id)[0], [
        { key: ["pasted"], kind: { todo: "open" }, children: [{ key: ["below"], value: ["answer"], children: [] }] },
      ]),
  ];

  // Taken before the history is cleared, so that undoing all there is leads to exactly this state
  // and not further back, to the making of the document.
  const atFirst = await stored();
  undoHistory.clear();
  const begun: unknown[] = [];
  for (let i = 0; i < 300; i++) {
    // Makes sure that there is a line to pick: in the first round the list may hold nothing but
    // the document's own row.
    if (outline.nodesAsList.length < 10) outline.edits.insertZibAtBeginning();
    // Row 0, the document itself, is left out: with 10 rows, `random(9)` gives 0 to 8 and so the
    // rows 1 to 9.
    const node = outline.nodesAsList[1 + random(outline.nodesAsList.length - 1)];
    outline.focus.focusOn(node, random(8));
    begun.push(edits[random(edits.length)](node.zibId));
    // About one round in three waits for the tree. In the others the next edit starts while
    // earlier ones may still be unwritten, which is where steps could get mixed up.
    if (random(3) === 0) await outline.sync.whenDone();
  }
  // Lines go only when it is known that nobody has to be asked. Keys wait for that, and so for undo.
  await Promise.all(begun);
  // Inside this test the name hides the hook of vitest. It holds the rows after the last edit,
  // against which the redone state is compared.
  const afterAll = await stored();
  // The number of steps is not fixed, as an edit may change nothing where the caret happens to be.
  // So the history itself says when to stop.
  while (undoHistory.canUndo.getNonReactive()) await outline.undo();
  expect(await stored()).toEqual(atFirst);
  while (undoHistory.canRedo.getNonReactive()) await outline.redo();
  expect(await stored()).toEqual(afterAll);
}, 180_000);

test("a line that goes back into its portal takes the caret along", async () => {
  const { outline, tag } = await openOutline();
  const { rootId } = outline.tree;
  await outline.writes.add("show", () =>
    outline.notes.showInPortalAt([tag._id], { portalId: rootId, parentId: rootId }),
  );
  // The write goes to the notes and not through an edit of the tree, which hears of it and reads
  // the children again later. Hence the polling.
  await expect.poll(() => outline.tree.nodesOf(tag._id)).toHaveLength(1);
  const { portalId } = outline.tree.nodesOf(tag._id)[0];
  outline.focusOnChild(portalId, tag._id);
  await outline.outdent();
  expect(outline.focus.node?.portalId).toBe(rootId);
  await outline.undo();
  // The portal is compared as well as the Zib: the same line outside the portal would have the
  // same Zib, with the document as its portal.
  expect([outline.focus.focusedZibId, outline.focus.focusedPortalId]).toEqual([tag._id, portalId]);
});

test("undo leads from the search bar back into the document, but nobody who was elsewhere", async () => {
  const { outline, tag } = await openOutline();
  const { FocusManager } = await import("#client/ui/focus/focus_manager.ts");
  // The focus is taken away before the write, so the step remembers none of its own, and is set to
  // `focusId` before the undo. The text is checked too, since an undo that did nothing would also
  // leave the focus where it was. The answer is whether the caret is in the outline afterwards.
  const isInDocumentAfter = async (focusId?: FocusId) => {
    FocusManager.blurFocusedElement();
    await outline.notes.writeText(tag._id, { key: ["renamed"] });
    FocusManager.setFocusedElementId(focusId);
    await outline.undo();
    expect(outline.notes.text(tag._id).key).toEqual(["tag"]);
    return outline.focus.node !== undefined;
  };
  expect(await isInDocumentAfter()).toBe(false);
  // The search bar's path begins with that of the outline, so the user counts as being in this
  // document. In the call above nobody has the focus, and undo must not pull it in.
  expect(await isInDocumentAfter([...outline.focus.focusId, { type: FocusContext.CtrlF }])).toBe(true);
});

test("a line that was deleted from a portal comes back into it", async () => {
  const { outline, tag, createZib } = await openOutline();
  const { rootId } = outline.tree;
  const { _id: other } = await createZib("userA", { key: ["other"] });
  // Two lines are shown, so that the portal still has one when the other is deleted, and the undo
  // has a portal to bring it back into.
  const show = () => outline.notes.showInPortalAt([tag._id, other], { portalId: rootId, parentId: rootId });
  await outline.writes.add("show", show);
  await expect.poll(() => outline.tree.nodesOf(other)).toHaveLength(1);
  outline.edits.removeLines(outline.tree.nodesOf(other));
  await outline.writes.whenIdle();
  await outline.undo();
  await expect.poll(() => outline.tree.nodesOf(other)).toHaveLength(1);
});

test("undo in one document takes back what was done last in another, also while that is not written yet", async () => {
  const { outline, createZib, flushAllTextCaches } = await openOutline();
  const line = outline.edits.insertZibAtBeginning();
  outline.texts.edit(line.zibId, ["first"]);
  await outline.writes.whenIdle();
  await flushAllTextCaches();
  const { _id: rootId } = await createZib("userA", { key: ["elsewhere"] });
  const { HierarchyEditorTreeController } = await import("./controller.ts");
  const { notes, focus } = outline;
  // This controller is never opened. It shares the notes with the first one, and its undo has to
  // reach a step that was made through the other.
  const other = new HierarchyEditorTreeController({ notes, rootId, focusId: focus.focusId });
  const write = () => notes.writeText(line.zibId, { key: ["second"] });
  // Not awaited, so that undo is asked for while this write is under way. If undo took the last
  // finished step instead, "first" would be taken back and "second" would be written after it.
  void outline.writes.add("edit", write, () => sleep(50));
  await other.undo();
  await outline.writes.whenIdle();
  expect(notes.text(line.zibId)).toEqual({ key: ["first"] });
});

test("a closed line that opens for its new child closes again with it", async () => {
  const { outline } = await openOutline();
  const parent = outline.edits.insertZibAtBeginning();
  outline.edits.insertZib(parent, 0, "below", { text: { key: ["below"] } });
  await outline.moves.toggleCollapse([parent]);
  await outline.sync.whenDone();
  const rows = () => outline.nodesAsList.map(({ zibId }) => zibId);
  const before = rows();
  const { addChild } = await import("./editing/special_lines.ts");
  await addChild(outline, parent, { split: false });
  // Two rows more: the new child, and "below", which was hidden while the parent was closed. The
  // single undo has to take back both the child and the opening.
  expect(rows()).toHaveLength(before.length + 2);
  await outline.undo();
  expect(rows()).toEqual(before);
});

test("what was taken back can be made again after a look into closed lines", async () => {
  const { outline } = await openOutline();
  const { moves, notes, tree, writes } = outline;
  const line = outline.edits.insertZib(tree.root, 0, "insert", { text: { key: ["scene"] } });
  outline.edits.insertZib(line, 0, "below", { text: { key: ["below"] } });
  await moves.toggleCollapse([line]);
  await writes.add("rewrite", () => notes.writeText(line.zibId, { key: ["rewritten"] }));
  await outline.undo();
  // Opens the line and closes it again. If that counted as a new edit, the steps that can be
  // redone would be gone, and the redo below would find nothing.
  for (let i = 0; i < 2; i++) await moves.toggleCollapse([line]);
  await outline.redo();
  expect(notes.text(line.zibId).key).toEqual(["rewritten"]);
  await outline.undo();
  expect(notes.text(line.zibId).key).toEqual(["scene"]);
});

test("what is written while others write silently, or begin to, is taken back as a whole", async () => {
  const { outline } = await openOutline();
  const { writeGuarantee } = await import("#client/storage/locks/write_guarantee.ts");
  // Holds a write open for 50 ms that is kept out of the history. The edits made meanwhile must
  // still become steps.
  const silently = () => writeGuarantee("silent", { pauseUndoRedo: true }, () => sleep(50));
  const lines = () => outline.nodesAsList.slice(1).map(({ zibId }) => outline.notes.text(zibId).key[0]);
  const insert = (index: number, text: string) =>
    outline.edits.insertZib(outline.tree.root, index, "insert", { text: { key: [text] } });
  const line = insert(0, "first");
  await outline.writes.whenIdle();
  void silently();
  insert(1, "second");
  await outline.writes.whenIdle();
  void outline.writes.add("two", async () => {
    await outline.notes.writeText(line.zibId, { key: ["changed"] });
    // Begins between the two halves of one write. If it cut the step in two, or paused the history
    // for the rest, one undo would not bring back both the line and its old text.
    void silently();
    await sleep(10);
    await outline.notes.remove([line.zibId], outline.tree.rootId);
  });
  await outline.sync.whenDone();
  const seen = [lines()];
  for (let i = 0; i < 2; i++) {
    await outline.undo();
    seen.push(lines());
  }
  // At the end "first" is changed and removed, which leaves "second". The first undo brings the
  // line back as "first" and not as "changed", so both halves went together. The next one takes
  // back the insertion of "second", made beside the earlier silent write.
  expect(seen).toEqual([["second"], ["first", "second"], ["first"]]);
});

test("what is done to one line in quick succession is taken back one by one", async () => {
  const { outline } = await openOutline();
  const { tree, notes } = outline;
  const [upper, lower] = ["one", "two"].map((text, i) =>
    outline.edits.insertZib(tree.root, i, "insert", { text: { key: [text] } }),
  );
  await outline.writes.whenIdle();
  const lines = () => outline.nodesAsList.slice(1).map(({ zibId }) => notes.text(zibId).key.join(""));
  outline.focus.focusOn(lower, 0);
  // None of the three edits waits for the one before: "one" and "two" become "onetwo", Enter parts
  // them again at the joint, and Enter after the first letter makes "o" and "ne". Each has to
  // remain a step of its own, although the upper line is changed by all of them.
  outline.mergeOnBackspace(-1);
  outline.onPressedEnter();
  outline.focus.focusOn(upper, 1);
  outline.onPressedEnter();
  await outline.writes.whenIdle();
  const seen = [lines()];
  for (let i = 0; i < 3; i++) {
    await outline.undo();
    seen.push(lines());
  }
  expect(seen).toEqual([["o", "ne", "two"], ["one", "two"], ["onetwo"], ["one", "two"]]);
});

test("the only answer below a card goes up behind its arrow with all that was learnt, and back", async () => {
  const { getZibCollection, outline, followUp } = await openOutline();
  const { updateCardRepetitionStatus } = await import("#client/cards/card/answers.ts");
  const { focus, notes, tree, writes } = outline;
  const question = outline.edits.insertZib(tree.root, 0, "insert", { text: { key: ["question"], value: ["answer"] } });
  await writes.whenIdle();
  // The arrow between front and back counts as one place, so this is the start of the answer: 8
  // letters and 1 make 9. Enter there moves the answer to a line below, and the value becomes
  // null.
  focus.focusOn(question, "question".length + 1);
  outline.onPressedEnter();
  await writes.whenIdle();
  await followUp();
  const zib = getZibCollection("userA").findOne(question.zibId)!;
  const [card] = await zib.getCards();
  await updateCardRepetitionStatus(card!, { score: RepetitionScore.GOOD });
  const below = () => notes.allChildren(zib._id).zibIds.map((id) => notes.text(id).key);
  const seen: unknown[] = [[zib.value, below()]];
  focus.focusOn(question.childrenNodes[0]!, 0);
  outline.mergeOnBackspace(-1);
  expect(focus.caretLine?.end).toBe("question".length + 1);
  await writes.whenIdle();
  await followUp();
  seen.push([zib.value, below()]);
  // One card with one answer in its history and a next time: joining must neither make a second
  // card nor start this one anew.
  expect((await zib.getCards()).map(({ history, activeNextTime }) => [history.length, !!activeNextTime])).toEqual([
    [1, true],
  ]);
  await outline.undo();
  seen.push([zib.value, below()]);
  expect(seen).toEqual([
    [null, [["answer"]]],
    [["answer"], []],
    [null, [["answer"]]],
  ]);
});

test("words of a line that was just left are a step of their own beside the next edit", async () => {
  const { outline } = await openOutline();
  const { notes, texts, tree, writes } = outline;
  const [left, other] = [0, 1].map((i) => outline.edits.insertZib(tree.root, i, "insert").zibId);
  await writes.whenIdle();
  texts.edit(left, ["typed"]);
  texts.release(left);
  texts.endTyping();
  // Written right behind the typed words, which have not been awaited. If both went into one step,
  // the undo would empty the left line too.
  await writes.addAtOnce("next", () => notes.writeText(other, { key: ["changed"] }));
  await outline.undo();
  expect([left, other].map((zibId) => notes.text(zibId).key)).toEqual([["typed"], []]);
});

test("a joining is not made again when another window has removed the line that took in the words", async () => {
  const { outline, getZibCollection } = await openOutline();
  const [upper, lower] = ["upper", "lower"].map((text, i) =>
    outline.edits.insertZib(outline.tree.root, i, "insert", { text: { key: [text] } }),
  );
  outline.focus.focusOn(lower, 0);
  outline.mergeOnBackspace(-1);
  await outline.undo();
  // Takes the part of the other window: the removal adds no step here, so the joining can still be
  // redone as far as the history knows.
  await getZibCollection("userA").remove(upper.zibId, { dontAddToUndoRedo: true });
  await outline.redo();
  // Redoing only half of it would delete "lower" although the line that should take its words is
  // gone, and the words would be lost.
  expect(outline.nodesAsList.slice(1).map(({ zibId }) => outline.notes.text(zibId).key)).toEqual([["lower"]]);
});

test("what is typed while the text before still waits for its new line is taken back too, beside a silent write", async () => {
  const { outline } = await openOutline();
  const { writeGuarantee } = await import("#client/storage/locks/write_guarantee.ts");
  const { noteTyping } = await import("./editing/undo_focus.ts");
  const line = outline.edits.insertZibAtBeginning();
  const write = (text: string) => outline.notes.writeText(line.zibId, { key: [text] });
  noteTyping(line.zibId, undefined);
  const first = write("first");
  // Noted before the first write has ended, so the typing that belongs to the second write
  // overlaps with the first.
  noteTyping(line.zibId, undefined);
  await first;
  void writeGuarantee("silent", { pauseUndoRedo: true }, () => sleep(50));
  await write("first and second");
  await outline.undo();
  expect(outline.notes.text(line.zibId).key).toEqual(["first"]);
});

test("an image that is fetched while its line is edited belongs to no step, and stays fetched whatever is taken back", async () => {
  const { outline } = await openOutline();
  const { completeImage } = await import("../images/complete_image.ts");
  const { notes, texts, tree, writes } = outline;
  const image = (url: string) => ({ i: "i", url }) as const;
  const line = outline.edits.insertZib(tree.root, 0, "paste", { text: { key: [image("web"), "one two"] } });
  await writes.whenIdle();
  const lines = () => outline.nodesAsList.slice(1).map(({ zibId }) => notes.text(zibId).key);
  texts.edit(line.zibId, [image("web"), "one two three"]);
  // An image counts as one place, so 4 lies behind "one": 1 for the image and 3 for the letters.
  // Enter leaves " two three" to the new line.
  outline.focus.focusOn(line, 4);
  outline.onPressedEnter();
  texts.edit(line.zibId, [image("web"), "one!"]);
  await completeImage(line.zibId, "web", (found) => ({ ...found, url: "kept" }));
  await writes.whenIdle();
  const seen: unknown[] = [];
  for (const step of ["undo", "undo", "undo", "undo", "redo"] as const) {
    await outline[step]();
    seen.push(lines());
  }
  const one = (text: string) => [[image("kept"), text]];
  // The undos take back "one!", then Enter, then " three", then the line itself, and the redo
  // makes it again. The image has its new address at each stop, even in the line that is made
  // again from a step older than the fetching.
  expect(seen).toEqual([[...one("one"), [" two three"]], one("one two three"), one("one two"), [], one("one two")]);
});

test("an image is still fetched for the line with which its own was joined meanwhile", async () => {
  const { outline } = await openOutline();
  const { completeImage } = await import("../images/complete_image.ts");
  const { edits, notes, tree, writes } = outline;
  const upper = edits.insertZib(tree.root, 0, "paste", { text: { key: ["one "] } });
  const lower = edits.insertZib(tree.root, 1, "paste", { text: { key: [{ i: "i", url: "web" }] } });
  await writes.whenIdle();
  outline.focus.focusOn(lower, 0);
  outline.mergeOnBackspace(-1);
  await writes.whenIdle();
  // Called with the id of the line that is gone. The image has to be found in the line that took
  // it in.
  await completeImage(lower.zibId, "web", (found) => ({ ...found, url: "kept" }));
  expect(notes.text(upper.zibId).key).toEqual(["one ", { i: "i", url: "kept" }]);
});

/** An outline whose cards have been answered once, and what was learnt in each of its lines. */
async function openLearnt(...lines: { text: LineText; off?: string; direction?: FlashcardDirection }[]) {
  // The order in the loop matters: the direction is set before the cards are made, each card is
  // answered once, and only then are some turned off. So those that rest have an answer in their
  // history as well, which can be followed from line to line.
  const { outline, getZibCollection, followUp } = await openOutline();
  const { updateCardRepetitionStatus } = await import("#client/cards/card/answers.ts");
  const zibOf = (id: string) => getZibCollection("userA").findOne(id, { reactive: false })!;
  for (const [i, { text, off, direction }] of lines.entries()) {
    const { zibId } = outline.edits.insertZib(outline.tree.root, i, "insert", { text });
    await outline.writes.whenIdle();
    if (direction) await zibOf(zibId).setCardDirectionFromString(direction);
    await followUp();
    for (const card of await zibOf(zibId).getCards({ includeDisabled: true }))
      await updateCardRepetitionStatus(card, { score: RepetitionScore.GOOD });
    if (off === "all") await zibOf(zibId).setForgetForFrontBack(true);
    else if (off) await zibOf(zibId).setClozeIdEnabled(off, false);
  }
  const learnt = async () => {
    await outline.writes.whenIdle();
    await followUp();
    const found = outline.nodesAsList.slice(1).map(async ({ zibId }) => {
      const all = await zibOf(zibId).getCards({ includeDisabled: true });
      // One that rests from the beginning is the same as none.
      const cards = all.filter((card) => card.activeNextTime || card.history.length > 0);
      // A card is written as its type and the number of its answers, with "off" when it has no
      // next time: "lung:1 off" was answered once and rests. Sorting makes the text independent of
      // the order in which cards are read, and a line without such cards gives an empty text.
      const states = cards.map((card) => `${card.cardType}:${card.history.length}${card.activeNextTime ? "" : " off"}`);
      return states.sort().join(", ");
    });
    return Promise.all(found);
  };
  return { outline, learnt };
}

/** What the heavy worker does in the application. */
async function recallRemovedHere(): Promise<void> {
  const { provide } = await import("#libs/shared/service.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  const { readRemovedDocuments } = await import("#client/model/undo/removed_unread.ts");
  provide(heavyFunctionModules, { readRemovedDocuments: async () => readRemovedDocuments } as never);
}

/**
 * The id is the text itself, so the card of `cloze("heart")` can be read as "heart:1" in the
 * results.
 */
const cloze = (text: string) => ({ i: "m" as const, text, cId: text });
/**
 * The blank is called c1 whatever the text, so two such formulas in one line collide until one of
 * them is renumbered.
 */
const formula = (text: string) => ({ i: "x" as const, text, latexClozes: ["c1"] });

test.each(["next", "child"])(
  "what was learnt goes with the words into the %s line, back with undo, and there again",
  async (kind) => {
    const text = { key: [cloze("heart"), " pumps. ", cloze("lung"), " breathes: "], value: ["why"] };
    const { outline, learnt } = await openLearnt({ text, off: "lung", direction: "both" });
    const before = ["b:1, f:1, heart:1, lung:1 off"];
    expect(await learnt()).toEqual(before);
    const [line] = outline.tree.root.childrenNodes;
    // The words of a cloze count like others: 5 for "heart" and 8 for " pumps. ". The line is
    // parted at 13, behind the first sentence, so "heart" stays above while "lung", the back and
    // both directions go with the rest.
    outline.focus.focusOn(line, "heart pumps. ".length);
    const { addChild } = await import("./editing/special_lines.ts");
    if (kind === "child") await addChild(outline, line, { split: true });
    else outline.onPressedEnter();
    const after = ["heart:1", "b:1, f:1, lung:1 off"];
    expect(await learnt()).toEqual(after);
    await outline.undo();
    expect(await learnt()).toEqual(before);
    await outline.redo();
    expect(await learnt()).toEqual(after);
  },
);

test("cut words whose paste alone is taken back leave nothing to practice in their empty line", async () => {
  const text = { key: ["heart"], value: ["pumps"] };
  const { outline, learnt } = await openLearnt({ text }, { text: { key: ["below"] } });
  const { notes, tree, writes } = outline;
  const [line, below] = tree.root.childrenNodes.map(({ zibId }) => zibId);
  await writes.add("cut", () => notes.writeText(line, { key: [] }));
  expect(await learnt()).toEqual(["f:1 off", ""]);
  await writes.add("paste", async () => {
    await notes.writeText(below, text);
    await notes.moveCards(line, below, true);
  });
  expect(await learnt()).toEqual(["", "f:1"]);
  await outline.undo();
  // Only the paste is taken back, so the words are in neither line. The card returns to the line
  // it was cut from, but has to rest there, because that line is still empty.
  await expect.poll(learnt).toEqual(["f:1 off", ""]);
});

test("what was learnt of a cloze stays when its answer becomes the first of several", async () => {
  const { outline, learnt } = await openLearnt({ text: { key: ["Planets"], value: [cloze("Mercury")] } });
  const { insertMultiLineCard } = await import("./editing/special_lines.ts");
  await insertMultiLineCard(outline, outline.tree.root.childrenNodes[0], false);
  // The rows are the question, its first answer in a line of its own, and an empty one for the
  // next. The cloze goes along with its word, while the front card stays with the question.
  expect(await learnt()).toEqual(["f:1", "Mercury:1", ""]);
});

test.each([
  [
    "a direction",
    [{ text: { key: ["Note: "] } }, { text: { key: ["France"], value: ["Paris"] }, direction: "back" as const }],
    "b:1",
  ],
  [
    "a cloze that is off, and a line that is",
    [
      { text: { key: [cloze("heart"), cloze("lung")] }, off: "heart" },
      { text: { key: [cloze("eye")], value: ["sees"] }, off: "all" },
    ],
    "eye:1 off, f:1 off, heart:1 off, lung:1",
  ],
  [
    "blanks of formulas",
    [{ text: { key: [formula("{{c1::a}}")] } }, { text: { key: [formula("{{c1::b::hint}}")] } }],
    "c1:1, c2:1",
  ],
])("joined lines ask as they did before: %s", async (_, lines, after) => {
  const { outline, learnt } = await openLearnt(...lines);
  const before = await learnt();
  outline.focus.focusOn(outline.tree.root.childrenNodes[1], 0);
  outline.mergeOnBackspace(-1);
  // One row is left, and its cards are those of both lines. In the last case both blanks were c1,
  // and the one that came second is c2 afterwards.
  expect(await learnt()).toEqual([after]);
  await outline.undo();
  expect(await learnt()).toEqual(before);
});

test("a card that was joined with the one above is itself again when Enter parts them", async () => {
  const card = (name: string) => ({ text: { key: [name, cloze(`in ${name}`)], value: [`back of ${name}`] } });
  const { outline, learnt } = await openLearnt(
    card("one"),
    { ...card("two"), direction: "both" },
    { ...card("three"), off: "all" },
  );
  await recallRemovedHere();
  const { notes, tree } = outline;
  for (const [i, delimiter] of [";;", "::"].entries()) outline.edits.markAsCard(tree.root.childrenNodes[i]!, delimiter);
  const before = await learnt();
  const lines = () =>
    tree.root.childrenNodes.map(({ zibId }) => {
      // The two delimiters show in these marks and not in the text, so they are compared beside
      // it.
      const { isConcept, isDescriptor } = notes.look(zibId, tree.rootId);
      return [notes.text(zibId), isConcept, isDescriptor];
    });
  const linesBefore = lines();
  const join = async () => {
    // Runs twice with the same index: once the second line has gone up into the first, the third
    // one is the second.
    for (const _ of [2, 3]) {
      outline.focus.focusOn(tree.root.childrenNodes[1], 0);
      outline.mergeOnBackspace(-1);
    }
    return learnt();
  };
  const joined = ["f:1, in one:1, in three:1 off, in two:1"];
  for (const _ of ["once", "again"]) {
    expect(await join()).toEqual(joined);
    // The caret stands where the last joining left it, in front of the third card's words, so this
    // Enter parts that card off again. The next one needs the caret at the end of the first card,
    // with 1 for the arrow.
    outline.onPressedEnter();
    await outline.writes.whenIdle();
    outline.focus.focusOn(tree.root.childrenNodes[0], "onein oneback of one".length + 1);
    outline.onPressedEnter();
    // Equal to the state before in everything: "two" has both directions again, and "three" rests
    // as a whole. The second round shows that lines which were parted can be joined and parted
    // once more.
    expect([await learnt(), lines()]).toEqual([before, linesBefore]);
  }
  expect(before[1]).toBe("b:1, f:1, in two:1");
  for (const _ of [2, 3]) await outline.undo();
  expect(await learnt()).toEqual(joined);

  const [{ zibId }] = tree.root.childrenNodes;
  const withoutDelimiter = outline.texts.richTextOf(zibId).filter((item) => typeof item === "string" || item.i !== "s");
  outline.texts.edit(zibId, withoutDelimiter);
  // No 1 is added here, since the arrow was taken out of the line just before. The front card then
  // has no back to ask for, which is why it rests in the result below.
  outline.focus.focusOn(tree.root.childrenNodes[0], "onein oneback of onetwoin two back of two".length);
  outline.onPressedEnter();
  expect(await learnt()).toEqual(["f:1 off, in one:1, in two:1", "f:1 off, in three:1 off"]);
});

test("a formula that is cut into a line with another one keeps what was learnt of its blank", async () => {
  const [stays, moves] = [formula("{{c1::a}}"), formula("{{c1::b}}")];
  const { outline, learnt } = await openLearnt({ text: { key: [stays] } }, { text: { key: [moves, " rest"] } });
  const { writeWhenInserted } = await import("./pasting/line_clipboard.ts");
  const [upperId, cutFrom] = outline.tree.root.childrenNodes.map(({ zibId }) => zibId) as [string, string];
  const paste = { text: "", html: "", entries: {}, files: [], richText: [moves], cutFrom };
  outline.texts.edit(cutFrom, [" rest"]);
  writeWhenInserted(paste, outline, () => upperId);
  // The words are read from `paste` after the call above and not from `moves`, as its blank has to
  // differ from the c1 that is there already.
  outline.texts.edit(upperId, [stays, ...paste.richText]);
  await null;
  expect(await learnt()).toEqual(["c1:1, c2:1", ""]);
  await outline.undo();
  // A single undo takes back the cut and the paste together, and each formula has its own c1
  // again.
  expect(await learnt()).toEqual(["c1:1", "c1:1"]);
});

test.each([
  ["into an empty line", false, [], ["", "b:1, heart:1"]],
  ["once their line is deleted", true, [], ["b:1, heart:1"]],
  ["into another card", false, ["of its own", { i: "s" as const }, "back"], ["b:1 off", "f:1, heart:1"]],
])("a card whose words are cut goes on where they are pasted: %s", async (_, isDeleted, there, after) => {
  const card = { key: [cloze("heart")], value: ["pumps"] };
  const { outline, learnt } = await openLearnt({ text: card, direction: "back" }, { text: lineTextOf(there) });
  await recallRemovedHere();
  const { writeWhenInserted } = await import("./pasting/line_clipboard.ts");
  const before = await learnt();
  const [from, to] = outline.tree.root.childrenNodes;
  const richText = outline.texts.richTextOf(from.zibId);
  outline.texts.edit(from.zibId, []);
  await outline.texts.flush(from.zibId);
  if (isDeleted) outline.edits.removeLines([from]);
  // Used for its waiting: the cut, and the deletion if there is one, are written and the cards
  // have followed before the paste begins.
  await learnt();
  const paste = { text: "", html: "", entries: {}, files: [], richText, cutFrom: from.zibId };
  writeWhenInserted(paste, outline, () => to.zibId, there.length === 0);
  // Into a line with words of its own, the cut ones are added behind its back without their arrow.
  // So "heart" goes along, while the card that asked from back to front stays behind and rests.
  outline.texts.edit(to.zibId, there.length > 0 ? [...there, cloze("heart"), "pumps"] : richText);
  await Promise.resolve();
  expect(await learnt()).toEqual(after);
  // Cut and paste are one step each, and the deletion is a third between them.
  for (let steps = isDeleted ? 3 : 2; steps > 0; steps--) await outline.undo();
  expect(await learnt()).toEqual(before);
});

test("a line that is made again has what came to it silently since", async () => {
  const { outline, getZibCollection } = await openOutline();
  const { writeGuarantee } = await import("#client/storage/locks/write_guarantee.ts");
  const find = (id: string) => getZibCollection("userA").findOne(id, { reactive: false })!;
  const { zibId } = outline.edits.insertZib(outline.tree.root, 0, "insert", { text: { key: ["notes"] } });
  await outline.writes.whenIdle();
  const source = find(outline.tree.rootId);
  // Comes after the insertion but adds no step, so the undo below takes back the insertion. A redo
  // that used only what the insertion once wrote would bring the line back without its source.
  await writeGuarantee("silent", { pauseUndoRedo: true }, () => find(zibId).setSources([source]));
  await outline.undo();
  expect(find(zibId)).toBeUndefined();
  await outline.redo();
  expect(await find(zibId).getSourcesAsync()).toEqual([source]);
});
