/*
 * Builds a small knowledge base on a test server and checks what the index reports below one
 * document: its own lines, nested or not, and one that a portal brings in from elsewhere. The
 * server starts once before the tests; afterwards the models are closed before it stops.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openSearch } from "./test_search.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("lists the lines of a document, those in its portals too, with their tags", async () => {
  const app = await openSearch(server);
  const { readLinesBelow } = await import("./lines_below.ts");
  const make = (text: string) => app.createZib(app.knowledgeBaseId, { key: [text] });
  const [document, elsewhere, tag] = [await make("Document"), await make("Elsewhere"), await make("urgent")];
  const call = await app.createChildZib(document, { key: ["Call"], value: ["today"] });
  await call.addTypeParent(tag);
  const inner = await app.createChildZib(call, { key: ["Inner"] });
  const portal = await app.createChildZib(document, { type: ZibType.PORTAL, portalType: PortalType.PORTAL });
  const foreign = await app.createChildZib(elsewhere, { key: ["Foreign"] });
  await foreign.addToPortal(portal._id);
  // The lines are read from index rows, so the new notes must have been written there first.
  await app.waitForSearchToFlush(app.knowledgeBaseId);

  const lines = await readLinesBelow(document._id, app.knowledgeBaseId);
  // The portal was made without key or value; blank lines are left out of the comparison.
  const withText = lines.filter(({ text }) => text.trim() !== "");
  // Sorting makes the comparison independent of the order in which lines come back.
  expect(withText.map((line) => [line.text.trim(), line.shownById, line.aboveIds, line.tagIds]).sort()).toEqual([
    ["Call today", call._id, [document._id], [tag._id]],
    ["Foreign", portal._id, [document._id], []],
    ["Inner", inner._id, [document._id, call._id], []],
  ]);
});
