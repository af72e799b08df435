/*
 * Checks that the search index stays right while it is filled, when it is left alone and after
 * notes are numbered anew. The tests share one database server, and the second opens no search of
 * its own: it watches the index that the first has left, so their order matters.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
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
  // The interval fires only after 50 ms, so the first request is made here, before the filling
  // begins.
  app.askForRightOfWay(knowledgeBaseId);
  const filling = app.prepSearchCache(knowledgeBaseId);
  // A single row could be the chapter's own. With two, at least one line is already listed below
  // the old title when that changes.
  await expect.poll(countRows, { interval: 10 }).toBeGreaterThan(1);
  await chapter.update({ key: ["Zoology"] });
  clearInterval(searching);
  await filling;

  await app.waitForSearchToFlush(knowledgeBaseId);
  const listedBelow = async (word: string) =>
    (await server.query("kessaro-userA", "SELECT rowid FROM search_text WHERE search_text MATCH ?", `">${word}"*`))
      .length;
  // The mark `>` stands before words handed down from ancestors, so the chapter's own title is not
  // counted: 200 lines below the new word, none below the old.
  expect([await listedBelow("zoology"), await listedBelow("botany")]).toEqual([NUM_LINES, 0]);
});

test("left alone, the index is merged further, and then nothing more is written", async () => {
  const numChanges = async () => (await server.query("kessaro-userA", "SELECT total_changes() AS n"))[0].n as number;
  const before = await numChanges();
  await expect.poll(numChanges).toBeGreaterThan(before);
  const changesInAWhile = async () => {
    const first = await numChanges();
    // Merging steps are 40 ms apart, so a stretch of 300 ms without changes is more than a pause
    // between two of them.
    await sleep(300);
    return (await numChanges()) - first;
  };
  await expect.poll(changesInAWhile).toBe(0);
});

test("an edit takes no other note out of the index after the graph was built anew, with other numbers", async () => {
  let app = await openSearch(server);
  const { knowledgeBaseId } = app;
  const names = Array.from("abcdefghijkl", (letter) => `fruit ${letter}`);
  // The new numbers follow the ids.
  for (const [i, key] of names.entries()) await app.createZib(knowledgeBaseId, { _id: `fruit${20 - i}`, key: [key] });
  // The ids run down from fruit20 to fruit9 while the names run up from a to l, so numbering by id
  // differs from the order of creation.
  expect(await app.find("fruit", { numResults: 20 })).toHaveLength(names.length);
  const { forgetStoredGraph } = await import("#client/storage/tinygraph/graph_rebuild.ts");
  await forgetStoredGraph("test", knowledgeBaseId);

  app = await openSearch(server);
  for (const i of [20, 19, 18]) {
    const zib = await app.getZibCollection(knowledgeBaseId).findOneAsync(`fruit${i}`);
    await zib!.update({ key: [`${zib!.getKeyAsString()}!`] });
  }
  // Had an edit removed the row of another note by its old number, a name would be lacking here.
  const found = await app.find("fruit", { numResults: 20 });
  expect(found.map((text) => text.replace("!", "")).sort()).toEqual(names);
});
