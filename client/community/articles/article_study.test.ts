import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { IS_NOT_SHOWN_IN_EDITOR } = ZibFieldKeys;
const published = vi.hoisted(() => ({
  articleVersion: { _id: "v1", rootZibId: "root", zib: [] as object[] },
}));
vi.mock("#client/storage/backend/backend_request.ts", async (load) => ({
  ...(await load<object>()),
  callServerApi: async (_path: string, { schema }: { schema: { parse(reply: unknown): unknown } }) =>
    schema.parse({ article: { _id: "one", title: "Cells" }, ...published }),
}));

function publish(version: string, ...lines: string[]): void {
  const zib = lines.map((line, i) => {
    const [key, back] = line.split(" >> ");
    return { _id: `line${i}`, parent: "root", f: `a${i}`, key: [key], ...(back && { value: [back] }) };
  });
  published.articleVersion = {
    _id: version,
    rootZibId: "root",
    zib: [{ _id: "root", parent: null, f: "a0", key: ["Cells"] }, ...zib],
  };
}

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("the plan of an article goes along into the notes, and is made anew only when the article says something else", async () => {
  await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { loadArticle } = await import("./open_article.ts");
  const { prepareArticleStudy, saveStudy } = await import("./article_study.ts");
  const { learnPdfPageSetGeneratedContent } = await import("#client/learning/plan/state/source_state.ts");
  const { learnPdfPageGetSectionsInOrder } = await import("#client/learning/plan/state/plan_sections.ts");
  const open = async () => prepareArticleStudy(await loadArticle({ articleId: "one" }));
  const plan = async (zibId: string) => {
    const section = {
      ...{ sectionId: "1", title: "Wall", includedH1Sections: [1], outlineText: ["# Wall"], outlineTextWithPages: [] },
      ...{ headers: ["Wall"], progress: { hasLearned: true, didQuiz: true, didFlashcards: true, didOpenRead: true } },
    };
    await learnPdfPageSetGeneratedContent(zibId, { sections: [section], plan: {}, replacesOld: false });
  };
  const sectionsOf = async (zibId: string) => (await learnPdfPageGetSectionsInOrder(zibId)) ?? [];

  publish("v1", "The wall >> keeps it together");
  const first = await open();
  expect(first.isSaved).toBe(false);
  await plan(first.source._id);
  expect((await open()).source._id).toBe(first.source._id);
  const saved = await saveStudy(first);
  expect(saved.owner).not.toBe(first.source.owner);
  expect(await sectionsOf(saved._id)).toMatchObject([{ title: "Wall", progress: { hasLearned: false } }]);

  expect(await open()).toMatchObject({ isSaved: true, source: { _id: saved._id } });
  expect(await sectionsOf(saved._id)).toHaveLength(1);
  publish("v2", "The wall", "and the core");
  await open();
  // The notes with their cards are the reader's own since they were saved.
  const shown = (await saved.childrenZibAsync()).filter((zib) => !zib[IS_NOT_SHOWN_IN_EDITOR]);
  const notes = shown.map(({ key, value }) => [key, value]);
  expect(notes).toEqual([[["The wall"], ["keeps it together"]]]);
  expect(await sectionsOf(saved._id)).toEqual([]);
  await plan(saved._id);
  await open();
  expect(await sectionsOf(saved._id)).toHaveLength(1);
});
