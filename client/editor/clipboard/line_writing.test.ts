/*
 * Sends pasted text through the outline and the paste functions, with a test server behind them,
 * and checks the notes that come out. The stages build on each other: the notes made at the start
 * are those that the first text refers to, and the later pastes all go below "Known". Each stage
 * waits for its writes before it reads notes back.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import { openSearch } from "#client/search/test_search.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("pasted lines become what they are: to-dos, cards, tagged, with references to notes that are there or made", async () => {
  const { createZib, createChildZib, getZibCollection, knowledgeBaseId, waitForSearchToFlush } =
    await openSearch(server);
  const { HierarchyEditorTreeController } = await import("../outline/controller.ts");
  const { getZibNotes } = await import("../outline/notes/zib_notes.ts");
  const { textToLineTree } = await import("./markdown/text_lines.ts");
  const document = await createZib(knowledgeBaseId, { key: ["doc"] });
  const known = await createChildZib(document, { key: ["Known"] });
  const aliasId = await known.addAlias("Famous");
  // The pasted text names both in lower case, so this also covers finding them whatever their
  // case.
  await waitForSearchToFlush(knowledgeBaseId);
  const outline = new HierarchyEditorTreeController({
    notes: getZibNotes(knowledgeBaseId),
    rootId: document._id,
    focusId: [],
  });
  await outline.open();
  await outline.grower.whenDone();

  // "yes" and "no" are further in than "Q", so they come below it and can be its answers.
  const text = "- [x] a #[[Exam]]\n- [[known]], [[famous]] and [[New]]\nCell :: unit\nQ >>A)\n  yes\n  no";
  outline.edits.insertLines(outline.tree.root, 1, await textToLineTree(text));
  await outline.writes.whenIdle();
  // The two nodes skipped are the document and "Known", behind which the lines were put in.
  const [done, references, card, question, yes] = outline.nodesAsList
    .slice(2)
    .map(({ zibId }) => getZibCollection(knowledgeBaseId).findOne(zibId)!);
  expect([done.getTodoStatus(), done.typeParentZib().map((tag) => tag.getKeyAsString())]).toEqual([
    "Finished",
    ["Exam"],
  ]);
  // Two names lead to the same note, and only the one that is an alias brings an `aliasId`. "New"
  // had no note before, so any id will do.
  expect(references.key).toEqual([
    { i: "q", _id: known._id },
    ", ",
    { i: "q", _id: known._id, aliasId },
    " and ",
    { i: "q", _id: expect.any(String) },
  ]);
  expect([card.type, card.value]).toEqual([1, ["unit"]]);
  // The back "A)" is a sign and no answer: it leaves no value but makes "yes" a choice.
  expect([question.value, question.getIsMultiChoiceCard(), yes.getIsMultiChoiceCardItem()]).toEqual([
    undefined,
    true,
    true,
  ]);

  const { pasteInsertText, pasteInsertTextUnderZib } = await import("../outline/pasting/paste_into_zib.ts");
  const { createdHierarchy } = (await pasteInsertText("- one\n  - below\n- two", known))!;
  const [first, second] = createdHierarchy.map(({ zib }) => zib._id);
  const textsBelow = async (id: string) =>
    (await getZibCollection(knowledgeBaseId).findOne(id)!.childrenZibAsync()).map((zib) => zib.getKeyAsString());
  expect([await textsBelow(known._id), await textsBelow(first), await textsBelow(second)]).toEqual([
    ["one", "two"],
    ["below"],
    [],
  ]);
  const { taskOfZib } = await import("#client/model/todos/tasks.ts");
  // Both lines hold the same date. Only the to-do takes it as its due date and loses it from its
  // words; the other keeps it as text.
  const taken = (await pasteInsertText("[] return books 2031-05-17\ncall 2031-05-17", known, { readsDates: true }))!;
  const texts = taken.createdHierarchy.map((line) => [line.zib.getKeyAsString(), !!taskOfZib(line.zib).dueDate]);
  expect(texts).toEqual([
    ["return books", true],
    ["call 2031-05-17", false],
  ]);
  // The line below the bold one arrives as its child, although neither is indented.
  const [{ zib, children }] = (await pasteInsertTextUnderZib("**Top**\nnext[^1]\n\n[^1]: a note", known))!
    .createdHierarchy;
  expect(zib.key).toEqual([{ i: "m", text: "Top", b: true }]);
  const [footnote] = await children[0].zib.childrenZibAsync();
  // The footnote is a child of the line that refers to it, and the pinned reference has that
  // child's id.
  expect(children[0].zib.key).toEqual(["next", { i: "q", _id: footnote._id, pin: true }]);
  expect(footnote.getKeyAsString()).toBe("[^1]: a note");
});
