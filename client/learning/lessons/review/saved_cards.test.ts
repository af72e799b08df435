/*
 * Takes lesson cards through a round trip on a model opened on a test server: save two clusters,
 * answer one question, take both back, save them again. The practised line must survive switched
 * off and come back with its history, while the untouched one is deleted and made anew.
 * `changeDeck` takes a browser lock and waits for the worker's writes, so both are replaced before
 * the first save.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { LessonSource } from "../run/lesson_source.ts";

vi.mock("#client/storage/worker/wait_for_worker_writes.ts", () => ({ waitForWorkerWrites: async () => {} }));

const server = await TestServer.start();
afterAll(async () => {
  vi.unstubAllGlobals();
  await closeModels();
  await server.stop();
});

test("who wants no cards of a slide and then wants them again has those that were practised, with their answers", async () => {
  // Runs the callback at once and locks nothing, which is enough here because each change of the
  // deck is awaited before the next.
  vi.stubGlobal("navigator", { locks: { request: (_: string, run: () => unknown) => run() } });
  const { createZib } = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const { updateCardRepetitionStatus } = await import("#client/cards/card/answers.ts");
  const { learnPdfPageSetGeneratedContent } = await import("../../plan/state/source_state.ts");
  const { findDeck, removeLessonCards, saveLessonCards } = await import("./saved_cards.ts");

  const zib = await createZib("userA", { key: ["Cells.pdf"] });
  const progress = { hasLearned: false, didQuiz: false, didFlashcards: false, didOpenRead: false };
  const section = { sectionId: "s", title: "Cells", progress, outlineText: [] as string[] } as LessonSource["section"];
  // The section has to be stored first: `findDeck` looks it up by its id, and `makeDeck` records
  // the new deck on it.
  await learnPdfPageSetGeneratedContent(zib._id, {
    sections: [section],
    plan: { generatedAt: 1 },
    replacesOld: false,
  });
  const source = { zib, section } as LessonSource;
  const clusterOf = (blockId: string) => ({
    ...{ blockId, title: blockId },
    questions: [1, 2].map((n) => ({ question: `${blockId} ${n}?`, answer: `It is ${n}.` })),
  });
  const clusters = ["practised", "new"].map(clusterOf);
  const lines = async () => (await (await findDeck(source))!.childrenZibAsync()).map(({ _id }) => _id);
  // For each card, whether it has an active next time and how many answers it holds. Disabled
  // cards are included, or a line that is switched off could not be checked.
  const cardsOf = async (id: string) => {
    const line = (await (await findDeck(source))!.childrenZibAsync()).find(({ _id }) => _id === id)!;
    const cards = await Promise.all(
      (await line.childrenZibAsync()).map((each) => each.getCards({ includeDisabled: true })),
    );
    return cards.flat().map(({ activeNextTime, history }) => [!!activeNextTime, history.length]);
  };

  await saveLessonCards(source, "g", clusters);
  const [practised, neverAsked] = await lines();
  const [question] = await (await findDeck(source))!.childrenZibLazy()[0]!.childrenZibAsync();
  const [card] = await question!.getCards();
  await updateCardRepetitionStatus(card!, { score: RepetitionScore.GOOD });

  await removeLessonCards(source, "g", ["practised", "new"]);
  // One answer in its history makes "practised" count as touched, so it is only disabled. "new"
  // has an unchanged hash and no answers, so its line is removed.
  expect(await lines()).toEqual([practised]);
  expect(await cardsOf(practised!)).toEqual([
    [false, 1],
    [false, 0],
  ]);
  await saveLessonCards(source, "g", clusters);
  // The practised line is still marked complete, so it is not written again and only loses
  // `DisableCards`. The other has no line left to find, so it gets a note with a new id.
  expect(await lines()).toEqual([practised, expect.not.stringMatching(neverAsked!)]);
  expect(await cardsOf(practised!)).toEqual([
    [true, 1],
    [true, 0],
  ]);
});
