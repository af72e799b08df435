/*
 * Presses cards by calling `writeCard` against a model on a test server and reads the notes
 * afterwards. The cards stay "pending" throughout, since `writeCard` is handed the same object
 * again, which is how a press looks when the application ended before the card was marked. The
 * main rules are that a repeated press makes nothing twice, that later edits by the user survive,
 * and that a write which cannot be done rejects instead of reporting success. One server serves
 * all tests, and each test opens the model on it anew.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { AgentCard } from "./agent_card.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

const knowledgeBaseId = "userA";

/**
 * Has to run first in a test, as it opens the model that the notes are made in. `write_card.ts` is
 * imported after that, and the line texts are provided before any card is written.
 */
async function openNotes() {
  const { getZibCollection } = await openModel(server);
  const { provideLineTexts } = await import("#client/editor/outline/notes/zib_notes.ts");
  const { writeCard } = await import("./write_card.ts");
  provideLineTexts();
  return { getZibCollection, writeCard };
}

test("a document is made once, also when the application ended before its card was marked", async () => {
  const { getZibCollection, writeCard } = await openNotes();
  const text = { title: "Cells", markdownText: "- Golgi\n- Ribosomes", position: "bottom", images: [] } as const;
  const card: AgentCard = {
    ...text,
    kind: "create_document",
    knowledgeBaseId,
    newZibId: "abcdefghijklmnopq",
    state: "pending",
  };
  const first = await writeCard(card);
  // The second press finds the document under `newZibId` and must give the same result, including
  // the ids. The count of 2 is that of the lines, without the document.
  expect(await writeCard(card)).toEqual(first);
  expect(first.result).toMatchObject({ document_id: card.newZibId, created_zib_count: 2 });

  const document = await getZibCollection(knowledgeBaseId).findOneAsync(card.newZibId!);
  await document!.remove(RemoveReason.TEST);
  const again = await writeCard(card);
  expect(again.result).toMatchObject({ created_zib_count: 2 });
  // The trash keeps the ids of what was removed, so `idsForNew` offers none of the chosen ones.
  // The document is made again, under other ids.
  expect(again.madeZibIds).not.toEqual(first.madeZibIds);
});

test("lines and tables come into a document once, and what was deleted comes again", async () => {
  const { getZibCollection, writeCard } = await openNotes();
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const document = await createDocument(knowledgeBaseId, {});
  // A function, since the children must be read anew after each write.
  const texts = async () => (await document.childrenZibAsync()).map((line) => line.getKeyAsString());
  const place = { knowledgeBaseId, zibId: document._id, state: "pending" } as const;
  // One id serves for several lines: for two, `chosenIds` gives this one and a second one derived
  // from it, the same at each press.
  const lines = { ...place, newZibId: "qponmlkjihgfedcba", markdownText: "- Golgi\n- Ribosomes", images: [] };
  const card: AgentCard = { ...lines, kind: "append_to_document", position: "bottom" };
  const first = await writeCard(card);
  expect(await writeCard(card)).toEqual(first);
  expect(await texts()).toEqual(["Golgi", "Ribosomes"]);

  // Once both lines are in the trash, a press is no repetition any more and has to bring them
  // back.
  for (const line of await document.childrenZibAsync()) await line.remove(RemoveReason.TEST);
  await writeCard(card);
  expect(await texts()).toEqual(["Golgi", "Ribosomes"]);

  const rows = [["Test"], [`**Na** $x^2$ [[Doc]](/doc/${document._id})`]];
  const table: AgentCard = { ...place, newZibId: "bcdefghijklmnopqr", kind: "simple_table", title: "Blood", rows };
  // The two presses run one after the other. Equal results alone would not show a second table, so
  // the list of the document's lines is checked as well.
  expect(await writeCard(table)).toEqual(await writeCard(table));
  expect(await texts()).toEqual(["Golgi", "Ribosomes", "Blood"]);
  const made = getZibCollection(knowledgeBaseId).findOne(table.newZibId!)!;
  expect(made.parent).toBe(document._id);
  // Only the cell of the second row is expected among the values. Its Markdown has become bold
  // text, a formula and a reference, with the spaces between them kept.
  const cells = (await made.allDescendantsAsync()).flatMap(({ value }) => (value ? [value] : []));
  expect(cells).toEqual([
    [{ i: "m", text: "Na", b: true }, " ", { i: "x", text: "x^2" }, " ", { i: "q", _id: document._id }],
  ]);
});

test("a new question keeps the answer of its card, and a text of several lines takes no line's place", async () => {
  const { writeCard } = await openNotes();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const zib = await createZib(knowledgeBaseId, { key: ["Capital of France"], value: ["Paris"] });
  // These cards carry no `shown`, so there is no earlier text to compare with, and the key is
  // replaced as a whole.
  const save = (markdownText: string) =>
    writeCard({ kind: "replace_zib", zibId: zib._id, markdownText, images: [], knowledgeBaseId, state: "pending" });
  // The line refers to itself with an empty label. Neither the reference nor the space before it
  // may remain in the key, and without ">>" the answer "Paris" is left alone.
  await save(`Where is the Louvre? [[]](/doc/${zib._id})`);
  expect([zib.key, zib.value]).toEqual([["Where is the Louvre?"], ["Paris"]]);
  // Here ">>" parts question and answer, so both fields are replaced.
  await save("Largest city of France >> Paris, too");
  expect([zib.key, zib.value]).toEqual([["Largest city of France"], ["Paris, too"]]);
  await expect(save("- One\n- Two")).rejects.toThrow("The text must be one line.");
});

test("what was added to a line since the tutor saw it stays, and nothing is written twice", async () => {
  const { writeCard } = await openNotes();
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const zib = await createZib(knowledgeBaseId, { key: ["A gateway joins networks"] });
  const card = { kind: "replace_zib", zibId: zib._id, images: [], knowledgeBaseId, state: "pending" } as const;
  const change = { ...card, shown: "A gateway joins networks", markdownText: "A gateway joins several networks" };
  // Stands for an edit by the user after the model has read the line: the old text is still its
  // beginning, and more follows.
  await zib.update({ key: ["A gateway joins networks, and each has an address"] });
  await writeCard(change);
  expect(zib.key).toEqual(["A gateway joins several networks, and each has an address"]);
  // The line now begins with "A gateway joins several", no longer with the `shown` text. The
  // change is refused, so "several" cannot come in twice.
  await expect(writeCard(change)).rejects.toThrow("has changed meanwhile");
  // The line already reads as the change wants it, which counts as done: no error, though it
  // differs from `shown`.
  await zib.update({ key: ["A gateway joins several networks"] });
  await writeCard(change);
  expect(zib.key).toEqual(["A gateway joins several networks"]);

  // The last word itself went on, and the whole text would be another one.
  const [pumps, empty] = await Promise.all(
    ["The heart pumps 5 litres", "Blood"].map((text) => createZib(knowledgeBaseId, { key: [text] })),
  );
  // "The heart pump" is a beginning of the line, but ends inside the word "pumps". Keeping the
  // remainder "s 5 litres" would give "The heart pumps bloods 5 litres".
  const longer = { ...card, zibId: pumps!._id, shown: "The heart pump", markdownText: "The heart pumps blood" };
  await expect(writeCard(longer)).rejects.toThrow("has changed meanwhile");
  // An empty text is the beginning of any line, so "Blood" would become "CellsBlood". A line that
  // was empty when shown must still be so.
  const filled = { ...card, zibId: empty!._id, shown: "", markdownText: "Cells" };
  await expect(writeCard(filled)).rejects.toThrow("has changed meanwhile");

  const todo = await createZib(knowledgeBaseId, { key: ["Buy mlk"] });
  await todo.setTodoStatus("Finished");
  await writeCard({ ...card, zibId: todo._id, shown: "[ ] Buy mlk", markdownText: "[ ] Buy milk" });
  expect([todo.key, todo.getTodoStatus()]).toEqual([["Buy milk"], "Finished"]);
});

test("a table with types has its options and cards, and one choice in a cell that takes one", async () => {
  const { getZibCollection, writeCard } = await openNotes();
  const columns = [
    { name: "Element" },
    { name: "Group", type: "single_select", options: ["Metal"] },
    { name: "Symbol", shouldEnableCards: true },
    { name: "Authors", type: "multi_select" },
  ] as const;
  // "Group" takes a single choice, so of the two given only the first, "Metal", may arrive. "Berg,
  // Anna" is one author and must not be split at the comma.
  const rows = [{ name: "Iron", cells: { Group: ["Metal", "Gas"], Symbol: "Fe", Authors: ["Berg, Anna"] } }];
  const card = { kind: "tag_table", title: "Elements", columns, rows, knowledgeBaseId, state: "pending" } as const;
  const { madeZibIds } = await writeCard(card);
  // The card names no `zibId`, so a document is made for the table. Its id comes first in
  // `madeZibIds`, and the table is its first line.
  const document = getZibCollection(knowledgeBaseId).findOne(madeZibIds[0]!)!;
  const [table] = await document.childrenZibAsync();
  // The rows are children of the tag that the table shows, not of the table itself.
  const tag = (await table!.getTagForSearchPortalAsync())!;
  const iron = (await tag.childrenZibAsync()).find((line) => line.getKeyAsString() === "Iron")!;
  const cells = await iron.childrenZibAsync();
  // The cell of a choice holds a reference to its option, which is followed to get the name. Other
  // cells hold their text directly.
  const textOf = async ({ value }: ZibObject) => {
    const [item] = value!;
    if (typeof item !== "object" || item.i !== "q") return item;
    return (await getZibCollection(knowledgeBaseId).findOneAsync(item._id))!.getKeyAsString();
  };
  const texts = await Promise.all(cells.map(textOf));
  expect(texts.toSorted()).toEqual(["Berg, Anna", "Fe", "Metal"]);
  // The column enables cards without a `cardDirection`, and "front" is what comes of that.
  expect(cells[texts.indexOf("Fe")]!.getFlashcardDirection()).toBe("front");
});

test("a line is deleted, and a document that stays for those who read it is not said to be", async () => {
  const { getZibCollection, writeCard } = await openNotes();
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const remove = ({ _id: zibId }: ZibObject) => writeCard({ kind: "delete", zibId, knowledgeBaseId, state: "pending" });
  const line = await createZib(knowledgeBaseId, { key: ["Golgi"] });
  expect((await remove(line)).result).toMatchObject({ deleted: true });
  expect(getZibCollection(knowledgeBaseId).findOne(line._id)).toBeUndefined();
  await expect(remove(await createDocument(knowledgeBaseId, {}))).rejects.toThrow("Nothing was deleted.");

  const { removalDialogs } = await import("#client/model/needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  // The question before the removal is answered with no. The note stays, and the press has to
  // reject, as a result would tell the model that it was deleted.
  provide(removalDialogs, { ...removalDialogs(), unsharingQuestion: async () => async () => false });
  await expect(remove(await createZib(knowledgeBaseId, { key: ["Cells"] }))).rejects.toThrow("Nothing was deleted.");
});

test("lines that are meant for a folder come into one document there", async () => {
  const { writeCard } = await openNotes();
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const folder = await createDocument(knowledgeBaseId, { isFolder: true });
  const text = { markdownText: "- Read\n- Repeat", position: "bottom", images: [] } as const;
  await writeCard({ ...text, kind: "append_to_document", zibId: folder._id, knowledgeBaseId, state: "pending" });
  // The folder gets a single child, tagged as a document, and the lines stand in that one instead
  // of directly in the folder.
  const [document, ...others] = await folder.childrenZibAsync();
  expect([others.length, document!.isTaggedAsDocument()]).toEqual([0, true]);
  expect((await document!.childrenZibAsync()).map((line) => line.getKeyAsString())).toEqual(["Read", "Repeat"]);
});

test("lines for a file are offered for the notes on it, unless those are private, and those for a table for its document", async () => {
  await openNotes();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { createDocument } = await import("#client/model/documents/new_documents.ts");
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const { cardSources } = await import("#client/ai/needs.ts");
  const { provide } = await import("#libs/shared/service.ts");
  const { draftingTools } = await import("../tools/drafting_tools.ts");
  setCurrentKnowledgeBaseId(knowledgeBaseId);
  const [file, notes] = [await createDocument(knowledgeBaseId, {}), await createDocument(knowledgeBaseId, {})];
  // Every source now has `notes` as its notes. The other members of the service are kept by the
  // spread.
  provide(cardSources, { ...cardSources(), notesOn: async () => notes });
  // Runs only the tool, which returns a proposal and is not followed by a press. The id in the
  // proposal tells where the lines would go.
  const place = async (id = file._id) => {
    const args = { id, text: "- Golgi", pos: "bottom" };
    const { proposal } = await draftingTools.append_doc!.execute(args, { isKnownUrl: () => false } as never);
    return proposal && "zibId" in proposal && proposal.zibId;
  };
  expect(await place()).toBe(notes._id);
  await notes.setIsPrivate(true);
  // The same call as before: only the private mark has changed, and the proposal falls back to the
  // file itself.
  expect(await place()).toBe(file._id);
  // A source is now its own notes, so nothing leads elsewhere. The id of the table must then give
  // way to that of the document it stands in.
  provide(cardSources, { ...cardSources(), notesOn: async (source) => source });
  expect(await place((await createBlankTable(file, 0, true))._id)).toBe(file._id);
});
