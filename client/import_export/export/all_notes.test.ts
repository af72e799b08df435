import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { HideColumn } from "#client/records/stored_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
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
  const todos = await getZibForPowerup(BuiltInPowerupCode.Todo, owner);
  await createZib(owner, { parent: todos!._id, applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } });
  await flush();

  expect(await exportAll(owner)).toEqual({ "Calendar.txt": "Dentist · Wed, Mar 4, 2020\n    Bring the X-ray\n" });
});

test("the first export after a start has the pages that are only named elsewhere, with what is written in them", async () => {
  const { createZib, flush } = await openModel(server);
  const { createRichTextWithSingleReferenceFromId } = await import("#client/model/rich_text/elements.ts");
  const owner = "userC";
  const trip = await createZib(owner, { key: ["Trip"] });
  await createZib(owner, { parent: trip._id, key: ["Take the passport"] });
  await createZib(owner, { key: ["packed for ", ...createRichTextWithSingleReferenceFromId(trip._id)] });
  await flush();
  await openModel(server);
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
  await table.updateHiddenColumns([{ zibId: note, type: HideColumn.HIDE }]);
  await forgetRemovedRows(table, [waverley!], { areOnlyUntagged: true });
  await flush();
  const files = async () => Object.keys(await exportAll(owner)).sort();
  expect(await files()).toEqual(["Books.txt", "Books/Ivanhoe.txt", "Books/Waverley.txt"]);
  await showResultsAsTable(table, false);
  await flush();
  expect(await files()).toEqual(["Books.txt", "Books/Emma.txt", "Books/Ivanhoe.txt", "Books/Waverley.txt"]);
});

async function exportAll(knowledgeBaseId: string): Promise<Record<string, string>> {
  const { ArchiveFile } = await import("./archive_file.ts");
  const { exportDocuments } = await import("./export_documents.ts");
  const { textFormatter } = await import("./tree_formatters.ts");
  const texts: Record<string, string> = {};
  const archive = {
    addText: (name: string, text: string) => Object.assign(texts, { [name]: text }),
    ...{ save: async () => {}, dispose: async () => {} },
  };
  vi.spyOn(ArchiveFile, "ask").mockResolvedValue(archive as never);
  await exportDocuments(textFormatter, { knowledgeBaseId });
  return texts;
}
