import { afterAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openSearch } from "./test_search.ts";

const NUM_LINES = 200;

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

const countRows = async () =>
  (await server.query("kessaro-userA", "SELECT count(*) AS n FROM search_row"))[0].n as number;

test("lines that are in the index already follow a title that changes while it is being filled", async () => {
  const app = await openSearch(server);
  const { knowledgeBaseId } = app;
  await app.deleteSearchCacheForKnowledgeBase(knowledgeBaseId);
  const chapter = await app.createZib(knowledgeBaseId, { key: ["Botany"] });
  for (let count = 0; count < NUM_LINES; count++) await app.createChildZib(chapter, { key: [`leaf ${count}`] });

  // Beside searches it is filled in small batches.
  const searching = setInterval(() => app.askForRightOfWay(knowledgeBaseId), 50);
  app.askForRightOfWay(knowledgeBaseId);
  const filling = app.prepSearchCache(knowledgeBaseId);
  await expect.poll(countRows, { interval: 10, timeout: 15_000 }).toBeGreaterThan(1);
  await chapter.update({ key: ["Zoology"] });
  clearInterval(searching);
  await filling;

  await app.waitForSearchToFlush(knowledgeBaseId);
  const listedBelow = async (word: string) =>
    (await server.query("kessaro-userA", "SELECT rowid FROM search_text WHERE search_text MATCH ?", `">${word}"*`))
      .length;
  expect([await listedBelow("zoology"), await listedBelow("botany")]).toEqual([NUM_LINES, 0]);
});
