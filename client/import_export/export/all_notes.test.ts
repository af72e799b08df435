import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { FieldType, HideColumn } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { TreeFormatter } from "./tree_formatters.ts";

const server = await TestServer.start();
// The models go first, while the server they were opened on still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("events of the calendar go out with their days and notes, and pages that hold nothing of the user's don't", async () => {
  const { createZib, flush } = await openModel(server);
  const { createCalendarEvent } = await import("#client/model/daily/calendar_events.ts");
  const { getZibForPowerup } = await import("#client/model/powerups/powerup_zibs.ts");
  const { BuiltInPowerupCode } = await import("#client/records/builtin_powerups.ts");
  const owner = "userA";
  const event = await createCalendarEvent({ title: "Dentist", date: "2020-03-04", owner });
  await createZib(owner, { parent: event._id, key: ["Bring the X-ray"] });
  // A page with one child that has a mark but no text. The exact comparison below fails if this
  // page gets a file of its own.
  const todos = await getZibForPowerup(BuiltInPowerupCode.Todo, owner);
  await createZib(owner, { parent: todos!._id, applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } });
  await flush();

  // The event's line carries its day, and the note below it is indented by four spaces.
  expect(await exportAll(owner)).toEqual({ "Calendar.txt": "Dentist · Wed, Mar 4, 2020\n    Bring the X-ray\n" });
});

test("the first export after a start has the pages that are only named elsewhere, with what is written in them", async () => {
  const { createZib, flush } = await openModel(server);
  const { createRichTextWithSingleReferenceFromId } = await import("#client/model/rich_text/elements.ts");
  const owner = "userC";
  const trip = await createZib(owner, { key: ["Trip"] });
  await createZib(owner, { parent: trip._id, key: ["Take the passport"] });
  // Nothing makes "Trip" a document by `setIsDocument`. This reference is what makes it a page
  // with a file of its own.
  await createZib(owner, { key: ["packed for ", ...createRichTextWithSingleReferenceFromId(trip._id)] });
  await flush();
  // A fresh model stands for the new start: the notes must come from what the flush above stored,
  // not from what the first model still held.
  await openModel(server);
  // The line with the reference may go to some other file, so only "Trip.txt" is compared.
  expect(await exportAll(owner)).toMatchObject({ "Trip.txt": "Take the passport\n" });
});

test("rows go out with what their table leaves out: by a filter, in a hidden column, or as a list", async () => {
  const { createZib, flush } = await openModel(server);
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const { getTableData, loadTableData, rowsOfTable } = await import("#client/model/tables/table_data.ts");
  const { forgetRemovedRows, writeCells } = await import("#client/model/tables/row_writing.ts");
  const { showResultsAsTable } = await import("#client/search/portals/result_views.ts");
  const owner = "userB";
  const document = await createZib(owner, { key: ["Books"] });
  await document.setIsDocument(true);
  const table = await createBlankTable(document, 0, false);
  await loadTableData(table);
  // The name of a row is written under the id of the tag itself, so the columns for other values
  // are taken from index 1 on.
  const { tag, columns } = getTableData(table)!;
  const [emma, ivanhoe, waverley] = rowsOfTable(table);
  const [author, note] = [columns[1]!._id, columns[2]!._id];
  await writeCells(table, [
    { rowId: emma!, columnId: tag._id, text: ["Emma"] },
    { rowId: emma!, columnId: author, text: ["Austen"] },
    { rowId: ivanhoe!, columnId: tag._id, text: ["Ivanhoe"] },
    { rowId: ivanhoe!, columnId: note, text: ["too long"] },
    { rowId: waverley!, columnId: tag._id, text: ["Waverley"] },
  ]);
  // The three rows now differ in what the table shows of them: all of Emma, Ivanhoe without "too
  // long", and nothing of Waverley once the next call has filtered it out.
  await table.updateHiddenColumns([{ zibId: note, type: HideColumn.HIDE }]);
  await forgetRemovedRows(table, [waverley!], { areOnlyUntagged: true });
  await flush();
  const files = async () => Object.keys(await exportAll(owner)).sort();
  // Emma has no file, because the table in "Books.txt" already tells everything about her.
  expect(await files()).toEqual(["Books.txt", "Books/Ivanhoe.txt", "Books/Waverley.txt"]);
  // As a list, the table no longer shows the author, so "Austen" would be lost if Emma didn't get
  // a file too.
  await showResultsAsTable(table, false);
  await flush();
  expect(await files()).toEqual(["Books.txt", "Books/Emma.txt", "Books/Ivanhoe.txt", "Books/Waverley.txt"]);
});

test("others get of a table what it shows: no rows that a filter leaves out, no hidden columns, and nothing that stands in either", async () => {
  const { createZib, flush } = await openModel(server);
  const { createBlankTable, createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { getTableData, loadTableData, rowsOfTable } = await import("#client/model/tables/table_data.ts");
  const { forgetRemovedRows, writeCells } = await import("#client/model/tables/row_writing.ts");
  const { getZibCollection } = await import("#client/model/zib/zib_lookup.ts");
  const { markdownFormatter } = await import("./tree_formatters.ts");
  const owner = "userD";
  const club = await createZib(owner, { key: ["Club"] });
  await club.setIsDocument(true);
  const table = await createBlankTable(club, 0, false);
  await loadTableData(table);
  const { tag, columns } = getTableData(table)!;
  const [phone, iban] = [columns[1]!._id, columns[2]!._id];
  const definition = await createPropertyOfTag(tag, { key: ["Why"] });
  // The type makes this property a definition, which is written beside the name and not as a plain
  // value. It has to stay hidden as well.
  await definition.update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.DEFINITION });
  const [ann, bob, cleo] = rowsOfTable(table);
  await writeCells(
    table,
    [ann!, bob!, cleo!].flatMap((rowId, i) => [
      { rowId, columnId: tag._id, text: [["Ann", "Bob", "Cleo"][i]!] },
      { rowId, columnId: phone, text: [`11${i}`] },
      { rowId, columnId: iban, text: [`secret ${i}`] },
      { rowId, columnId: definition._id, text: [`secret reason ${i}`] },
    ]),
  );
  const find = async (id: string) => (await getZibCollection(owner).findOneAsync(id))!;
  // A remark has no place in a table row, so Bob needs a file besides his row. Ann gets none.
  await createZib(owner, { parent: bob!, key: ["Prefers e-mail"] });
  // As a document, Cleo could get a file by a way other than the table, and must not.
  await (await find(cleo!)).setIsDocument(true);
  // A table in what nobody sees has rows with remarks, too.
  for (const hidden of [await find(cleo!), (await (await find(bob!)).getSlotChildAsync(iban))!]) {
    // One table stands in the filtered row and one in Bob's hidden cell. The remark in its first
    // row would earn that row a file if the export went in there.
    const inner = await createBlankTable(hidden, 0, false);
    await createZib(owner, { parent: rowsOfTable(inner)[0]!, key: ["secret remark"] });
  }
  await table.updateHiddenColumns([iban, definition._id].map((zibId) => ({ zibId, type: HideColumn.HIDE })));
  await forgetRemovedRows(table, [cleo!], { areOnlyUntagged: true });
  await flush();

  // Cleo's 112 is missing because of the filter, and the texts with "secret" because of the hidden
  // columns.
  const list = "Name | Column 1\nAnn | 110\nBob | 111\n";
  const remark = "Column 1: 111\nPrefers e-mail\n";
  expect(await exportAll(owner, { document: club })).toEqual({ "Club.txt": list, "Club/Bob.txt": remark });
  // Exported by its tag, the table keeps the same limits. The tag was given no name, hence
  // "Untitled".
  const page = await exportAll(owner, { document: tag });
  expect(page).toEqual({ "Untitled.txt": list, "Untitled/Bob.txt": remark });
  // The Markdown formatter keeps what the table hides, so the same document now has the hidden
  // definition.
  const own = await exportAll(owner, { document: club, formatter: markdownFormatter });
  expect(own["Club.md"]).toContain("secret reason 0");
  // Who hides the names doesn't want them on files either.
  const hidden = [tag._id, iban, definition._id].map((zibId) => ({ zibId, type: HideColumn.HIDE }));
  await table.updateHiddenColumns(hidden);
  // Bob's file is gone although his remark is still there: its name would give away his own.
  expect(await exportAll(owner, { document: club })).toEqual({ "Club.txt": "Column 1\n110\n111\n" });
  const kept = await exportAll(owner, { document: club, formatter: markdownFormatter });
  expect(Object.keys(kept)).toEqual(expect.arrayContaining(["Club/Ann.md", "Club/Bob.md", "Club/Cleo.md"]));
  // The `s` flag lets the dot cross line ends, so the hidden value may stand some lines below the
  // definition.
  expect(kept["Club/Bob.md"]).toMatch(/Bob >> secret reason 1\n.*secret 1/s);
});

test("others get the rows that any table of their document shows, each with the columns of its own table", async () => {
  const { createZib, flush, getZibCollection } = await openModel(server);
  const { createBlankTable, createPropertyOfTag, createTableOfTag } = await import(
    "#client/model/tables/new_tables.ts"
  );
  const { getTableData, loadTableData, rowsOfTable } = await import("#client/model/tables/table_data.ts");
  const { forgetRemovedRows, orderRows, writeCells } = await import("#client/model/tables/row_writing.ts");
  const { createRichTextWithSingleReferenceFromId } = await import("#client/model/rich_text/elements.ts");
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const owner = "userE";
  const fleet = await createZib(owner, { key: ["Fleet"] });
  await fleet.setIsDocument(true);
  const open = await createBlankTable(fleet, 0, false);
  await loadTableData(open);
  const { tag, columns } = getTableData(open)!;
  const [port, price] = [columns[1]!._id, columns[2]!._id];
  const definition = await createPropertyOfTag(tag, { key: ["Why"] });
  await definition.update({ [ZibFieldKeys.FIELD_TYPE]: FieldType.DEFINITION });
  const rowIds = rowsOfTable(open);
  const [ares, boreas, chimera] = await getZibCollection(owner).findManyAsync(rowIds);
  // The rows get equal names and values on purpose: the files can then be told apart only by their
  // number and by the column they show.
  for (const row of [ares!, boreas!, chimera!]) {
    const texts = { [tag._id]: "Ship", [port]: "Riga", [price]: "9", [definition._id]: "named so" };
    const cells = Object.entries(texts).map(([columnId, text]) => ({ rowId: row._id, columnId, text: [text] }));
    await writeCells(open, cells);
    await createChildZib(row, { key: ["leaks"] });
  }
  // A document within a row gets its own file in the folder of that row, and its line stays in the
  // row's file.
  const history = await createChildZib(ares!, { key: ["History"], value: ["a Greek word"] });
  await history.setIsDocument(true);
  // A second table of the same tag. It shows Boreas, which the first one filters out, so Boreas
  // must still go out.
  const done = await createTableOfTag(fleet, 1, tag);
  await orderRows(done, [boreas!._id], [boreas!._id]);
  // It stands in a row that is filtered out itself.
  const inRow = await createTableOfTag(chimera!, 0, tag);
  await orderRows(inRow, [chimera!._id], [chimera!._id]);
  // Writes a value as a child line whose key refers to the property, so it can also be put under
  // lines that are no rows.
  const addValue = (line: ZibObject, propertyId: string) =>
    createChildZib(line, { key: createRichTextWithSingleReferenceFromId(propertyId), value: ["secret"] });
  // No line may show the value in which it stands.
  const yard = await createPropertyOfTag(fleet, { key: ["Yard"] });
  // This table shows Chimera but stands inside the value of a property, where a reader doesn't get
  // to see it, so it must not bring Chimera in.
  const inValue = await createTableOfTag(
    await addValue(await createChildZib(fleet, { key: ["Dock"] }), yard._id),
    0,
    tag,
  );
  await orderRows(inValue, [chimera!._id], [chimera!._id]);
  // What was a row once has its values still.
  await addValue(await createChildZib(ares!, { key: ["was a ship"] }), price);
  // From here the first table shows only Ares. Chimera is left in two tables, neither of which
  // counts.
  await forgetRemovedRows(open, [boreas!._id, chimera!._id], { areOnlyUntagged: true });
  const hide = (ids: string[]) => ids.map((zibId) => ({ zibId, type: HideColumn.HIDE }));
  await open.updateHiddenColumns(hide([price, definition._id]));
  await done.updateHiddenColumns(hide([port, definition._id]));
  await flush();

  // The page itself is taken out and not compared. The other files must match exactly.
  const { "Fleet.txt": _, ...files } = await exportAll(owner, { document: fleet });
  // Ares shows the port and Boreas the price, as their tables do. A "Ship 3" would mean that
  // Chimera got out, and the value under "was a ship" is missing because its column is hidden.
  expect(files).toEqual({
    "Fleet/Ship.txt": "Column 1: Riga\nleaks\nHistory → a Greek word\nwas a ship\n",
    "Fleet/Ship/History.txt": "History → a Greek word\n",
    "Fleet/Ship 2.txt": "Column 2: 9\nleaks\n",
  });
  expect(Object.keys(await exportAll(owner, { document: tag }))).toHaveLength(3);
});

async function exportAll(
  knowledgeBaseId: string,
  given: { document?: ZibObject; formatter?: TreeFormatter } = {},
): Promise<Record<string, string>> {
  const { ArchiveFile } = await import("./archive_file.ts");
  const { exportDocuments } = await import("./export_documents.ts");
  const { textFormatter } = await import("./tree_formatters.ts");
  const texts: Record<string, string> = {};
  const archive = {
    // Texts are kept by name, so a second file of the same name would replace the first.
    addText: (name: string, text: string) => Object.assign(texts, { [name]: text }),
    ...{ save: async () => {}, dispose: async () => {} },
  };
  vi.spyOn(ArchiveFile, "ask").mockResolvedValue(archive as never);
  await exportDocuments(given.formatter ?? textFormatter, { knowledgeBaseId, document: given.document });
  return texts;
}
