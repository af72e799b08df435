/*
 * Reads articles whose notes live in memory and practises their cards, while the answers and the
 * list of recently practised articles have to outlast the loaded article. One test walks through
 * opening, answering, unloading and opening again, also under a new version id.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("whoever reads an article again finds its cards as they were left", async () => {
  const model = await openModel(server);
  (await import("./provide_cards.ts")).provideCards();
  const { ArticleCardCollection, openArticle } = await import("./article_cards.ts");
  const { createInMemorySettingsStores, unloadInMemoryKnowledgeBase } = await import(
    "#client/storage/documents/in_memory_knowledge_base.ts"
  );
  const { updateCardRepetitionStatus } = await import("./card/answers.ts");
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  // Each version gets its own settings stores, made before the cards are loaded. The article keeps
  // its articleId while the version id may differ.
  const read = async (number: number, id = `v${number}`) => {
    const zib = [
      { _id: "root", key: ["Countries"] },
      { _id: "line", parent: "root", key: ["Capital of France"], value: ["Paris"] },
    ] as unknown as ZibDocument[];
    const version = { _id: id, articleId: `article${number}`, title: "Countries", rootZibId: "root", zib };
    createInMemorySettingsStores(`a/${version._id}`);
    const cards = new ArticleCardCollection(version);
    await cards.loadCards(openArticle(version));
    return cards.findAllNonReactive();
  };
  // The list is filled with article0 to article19, so article1 is already in it and article20
  // isn't.
  const earlier = Array.from({ length: 20 }, (_, number) => ({ articleId: `article${number}` }));
  await UserDataStore.recentlyPracticedArticles.set(earlier);
  const [card, ...others] = await read(1);
  expect(others).toEqual([]);
  // Opening an article isn't practice, so the list stays as it was.
  expect(UserDataStore.recentlyPracticedArticles.get()).toEqual(earlier);
  for (const each of [card!, (await read(20))[0]!]) {
    await updateCardRepetitionStatus(each, { score: RepetitionScore.GOOD, responseTime: 5000 });
  }
  const practised = () => UserDataStore.recentlyPracticedArticles.get().map(({ articleId }) => articleId);
  await expect.poll(() => practised().slice(0, 3)).toEqual(["article20", "article1", "article0"]);
  // article1 moved to the front and article20 was added. That would make 21, so one had to go.
  expect(practised()).toHaveLength(20);

  // Drops what is in memory, so the next read has to get the answer from where it was stored.
  unloadInMemoryKnowledgeBase("a/v1");
  const [again] = await read(1);
  expect(again).toMatchObject({ h: [{ score: RepetitionScore.GOOD }] });
  // Its author has corrected something.
  const [corrected] = await read(1, "v-2");
  // The version id is new but the articleId is the same, and the answer is found by the latter.
  expect(corrected).toMatchObject({ h: [{ score: RepetitionScore.GOOD }] });
  expect(model.hasDatabaseError()).toBe(false);
});
