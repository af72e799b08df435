/*
 * Takes shared articles through loading, preparing and saving against a test server, while the
 * article itself comes from a mocked request. `publish` sets what the next load will receive, so a
 * test plays the author by calling it again with another version id. The tests then compare the
 * reader's notes, cards, plan and quizzes with what was published. They share the `published`
 * object and therefore set its article or lines before they load.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { Code, MultiLineCard } = BuiltInPowerupCode;
const { ENABLE_BACK_SR, IS_COLLAPSED, IS_NOT_SHOWN_IN_EDITOR } = ZibFieldKeys;
/**
 * Vitest moves `vi.mock` above the imports, so what its factory refers to has to be hoisted as
 * well.
 */
const published = vi.hoisted(() => ({
  article: { _id: "one", title: "Cells" },
  articleVersion: { _id: "v1", rootZibId: "root", zib: [] as object[] },
}));
vi.mock("#client/storage/backend/backend_request.ts", async (load) => ({
  ...(await load<object>()),
  // Ignores the path: every call that goes through it gets `published`. The schema of the caller
  // is still applied, so the made-up lines have to satisfy it.
  callServerApi: async (_path: string, { schema }: { schema: { parse(reply: unknown): unknown } }) =>
    schema.parse(published),
}));

/**
 * Ids follow the position, so the first line is `line0`. An object overrides the defaults, which
 * is how a line gets another parent than the root.
 */
function publish(version: string, ...lines: (string | object)[]): void {
  const zib = lines.map((line, i) => {
    const place = { _id: `line${i}`, parent: "root", f: `a${i}` };
    if (typeof line === "object") return { ...place, ...line };
    // "The wall >> keeps it together" becomes a key and a value. Without the arrow `back` is
    // undefined, and no value is added.
    const [key, back] = line.split(" >> ");
    return { ...place, key: [key], ...(back && { value: [back] }) };
  });
  // Replaced as a whole, since articles loaded earlier may still hold the former version.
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
// The models are closed while their server still runs.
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
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  // Goes the whole way each time, as opening the page anew would.
  const open = async () => prepareArticleStudy(await loadArticle({ articleId: "one" }));
  // All progress is set to true, so that a section copied for a new reader, which starts at false,
  // can be told from this one.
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
  const { examStore } = await import("#client/learning/quizzes/exam/exam_store.ts");
  const quiz = { examName: "Wall", questions: [{ type: "free_response", question: "Why?" }], learnPdfSectionId: "1" };
  const state = {
    generationStatus: "completed",
    generationOptions: {},
    currentQuestionIndex: 0,
    updatedAt: 1,
  } as const;
  // The state says "completed" because saving passes over quizzes that are still being generated.
  await examStore.add("seen", { ...quiz, ...state, learnPdfZibId: first.source._id } as PracticeExam);
  const saved = await saveStudy(first);
  expect(saved.owner).not.toBe(first.source.owner);
  const quizzes = Object.entries(await examStore.readAll(saved._id));
  // The questions are the same, but the copy is stored under a new id, of which only the type can
  // be known here.
  expect(quizzes).toMatchObject([[expect.any(String), quiz]]);
  await examStore.remove(quizzes[0]![0], saved._id);
  expect(await sectionsOf(saved._id)).toMatchObject([{ title: "Wall", progress: { hasLearned: false } }]);

  expect(await open()).toMatchObject({ isSaved: true, source: { _id: saved._id } });
  expect(await sectionsOf(saved._id)).toHaveLength(1);
  // Drops the back of the first line and adds a second, which is enough of a change for the plan
  // to go. The notes below still have the old line with its answer.
  publish("v2", "The wall", "and the core");
  await open();
  expect(shownToasts.getNonReactive()).toMatchObject([{ text: expect.stringContaining("keep the older text") }]);
  // The notes with their cards are the reader's own since they were saved.
  const shown = (await saved.childrenZibAsync()).filter((zib) => !zib[IS_NOT_SHOWN_IN_EDITOR]);
  const notes = shown.map(({ key, value }) => [key, value]);
  expect(notes).toEqual([[["The wall"], ["keeps it together"]]]);
  expect(await sectionsOf(saved._id)).toEqual([]);
  // Nobody loses what they have learnt because somebody else has corrected a letter.
  await plan(saved._id);
  // Only one letter differs from v2, so the plan made just before stays, and the toast offers an
  // action instead.
  publish("v3", "The walls", "and the core");
  await open();
  expect(await sectionsOf(saved._id)).toHaveLength(1);
  expect(shownToasts.getNonReactive().at(-1)).toMatchObject({ action: {} });
});

test("an article is saved with all that makes its cards, in one step, and its lines come once", async () => {
  const { getZibCollection, undoHistory } = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { loadArticle } = await import("./open_article.ts");
  const { prepareArticleStudy, saveStudy } = await import("./article_study.ts");
  const save = async () => saveStudy(await prepareArticleStudy(await loadArticle({ articleId: "two" })));
  published.article._id = "two";
  const code = "if a:\n    b()";
  // One line for each thing that has to survive the copying: a card asked both ways, a collapsed
  // line whose answer is the line below it, code over two lines, and a reference to `line1`.
  publish(
    "v1",
    { key: ["Acid"], value: ["gives protons"], [ENABLE_BACK_SR]: true },
    { key: ["Planets"], [IS_COLLAPSED]: true },
    { key: ["Mars\nis red"], parent: "line1", applied_powerups: { [MultiLineCard]: { v: true } } },
    { key: [code], applied_powerups: { [Code]: { v: true } } },
    { key: ["See ", { i: "q", _id: "line1" }] },
  );
  // Answered before anything is saved, so the histories have to be carried over from the article's
  // own cards.
  const practised = await loadArticle({ articleId: "two" });
  const { Cards } = await import("#client/cards/card/card_collection.ts");
  const { answerCard } = await import("#client/cards/answer_cards.ts");
  const cardsThere = Cards(practised.localPseudoKnowledgeBaseId).findAllNonReactive();
  // The backward card of "Acid" and the forward card of "Planets" are answered, the latter with a
  // score for its answer line `line2`.
  for (const type of ["b", "f"]) {
    const zibId = type === "b" ? "line0" : "line1";
    const card = cardsThere.find((each) => each.zibId === zibId && each.cardType === type)!;
    const subCardScores = type === "f" ? [{ zibId: "line2", score: RepetitionScore.AGAIN }] : undefined;
    await answerCard({ card }, { score: RepetitionScore.GOOD, subCardScores });
  }
  const saved = await save();
  const linesOf = async () =>
    (await saved.childrenZibAsync()).filter((zib) => !zib[IS_NOT_SHOWN_IN_EDITOR] && !zib.isTaggedAsDocument());
  const lines = await linesOf();
  // The line under "Planets" is not at this level, which makes four. The last one reads "See
  // Planets" because its reference still finds a line.
  expect(lines.map((line) => line.getKeyAsString())).toEqual(["Acid", "Planets", code, "See Planets"]);
  expect([lines[0]![ENABLE_BACK_SR], lines[2]!.getIsCode()]).toEqual([true, true]);
  const [answer] = await lines[1]!.childrenZibAsync();
  expect([answer!.getKeyAsString(), answer!.hasPowerup(MultiLineCard)]).toEqual(["Mars\nis red", true]);
  expect(saved[ZibFieldKeys.SHARED_ARTICLE_SOURCE_TEXT]).toContain("is red");
  // Only the backward card of "Acid" has a history, so the directions were not mixed up. The score
  // within "Planets" names the copied answer line and no longer `line2`.
  const historyOf = async (line: number, type: string) => (await lines[line]!.getCardByCardTypeAsync(type))?.history;
  expect(await historyOf(0, "b")).toMatchObject([{ score: 1 }]);
  expect(await historyOf(0, "f")).toEqual([]);
  expect(await historyOf(1, "f")).toMatchObject([{ score: 1, subCardScores: [{ zibId: answer!._id }] }]);

  // Lines the reader has deleted must not return with the next save.
  for (const line of lines) await line.remove(RemoveReason.DeleteDocument);
  await save();
  expect(await linesOf()).toEqual([]);
  // One that an earlier version has left without lines.
  await saved.setPowerupPropertyAsEnum(BuiltInPowerupCode.SavedSharedArticleStudy, "l", "");
  await save();
  // Four again, as the fifth published line sits under "Planets".
  expect(await linesOf()).toHaveLength(4);

  await saved.remove(RemoveReason.DeleteDocument);
  // A deleted document is not revived: saving makes a new one, and a single undo takes it away.
  const again = await save();
  expect(again._id).not.toBe(saved._id);
  await undoHistory.undo();
  expect(getZibCollection(again.owner).findOne(again._id)).toBeUndefined();
});

test("lines of a saved article refer to each other as those of the article do", async () => {
  await openModel(server);
  const { loadArticle, contentOfArticle } = await import("./open_article.ts");
  const { saveArticle } = await import("./saved_items.ts");
  const { ownerOfReferenced } = await import("#client/editor/references/open_note.ts");
  published.article = { _id: "linked", title: "Kidney" };
  publish("v-linked", "nephron", { key: ["The ", { i: "q", _id: "line0" }, " filters"] });
  const loaded = await loadArticle({ articleId: "linked" });
  // While the article is open, an id in it leads to the article's own knowledge base.
  expect(ownerOfReferenced("line0")).toBe(loaded.localPseudoKnowledgeBaseId);
  const saved = await saveArticle(loaded, await contentOfArticle(loaded));
  // Closed before the copy is read, so the copy has to stand without it.
  loaded.close();
  const [nephron, line] = await saved.childrenZibAsync();
  // The reference now names the copied "nephron" and not `line0`.
  expect([nephron!.key, line!.key]).toEqual([["nephron"], ["The ", { i: "q", _id: nephron!._id }, " filters"]]);

  // Cells name them.
  const { linesFromElsewhere } = await import("#client/editor/clipboard/foreign_lines.ts");
  // The reference sits in a table cell, not in the key, and comes out as the plain text that
  // `names` has for it.
  const table = { key: [], kind: { table: [{ cells: [[{ i: "q", _id: "line0" } as const]] }] }, children: [] };
  const origin = { knowledgeBaseId: "other", names: { line0: "nephron" }, comingIds: new Set(["line0"]) };
  expect(linesFromElsewhere([table], origin)[0]!.kind!.table![0]!.cells).toEqual([["nephron"]]);
});
