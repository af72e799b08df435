/*
 * Opens and closes shared articles against a test server, with the backend call replaced by one
 * that answers each path with the same article, titled "Asked for". A title therefore tells where
 * an article came from: the page data or a request. The models are opened before the cards are
 * provided, and closed before the server stops.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const zib = [
  { _id: "root", parent: null, f: "a0", key: ["Cells"] },
  { _id: "line", parent: "root", f: "a1", key: ["Wall"] },
];
const answer = (title: string) => ({
  article: { _id: "one", title },
  articleVersion: { _id: "v1", rootZibId: "root", zib },
});
vi.mock("#client/storage/backend/backend_request.ts", async (load) => ({
  ...(await load<object>()),
  callServerApi: async (_path: string, { schema }: { schema: { parse(reply: unknown): unknown } }) =>
    schema.parse(answer("Asked for")),
}));

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
  await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("an article stays on the page when it was also read to be saved", async () => {
  const { loadArticle, contentOfArticle } = await import("./open_article.ts");
  const onPage = await loadArticle({ articleId: "one" });
  const toSave = await loadArticle({ articleId: "one" });
  // Both loads share one entry with two readers. This takes it from 2 to 1, so the notes stay in
  // memory; had they gone, reading the content below would throw.
  toSave.close();
  expect((await contentOfArticle(onPage)).text).toBe("- Wall");
  onPage.close();
});

test.each([
  ["one", "Came along"],
  ["another", "Asked for"],
])("article %s, on a page that the server has drawn for one", async (articleId, title) => {
  const { loadArticle } = await import("./open_article.ts");
  const article = await loadArticle({ articleId, pageData: answer("Came along") });
  expect(article.title).toBe(title);
  article.close();
});
