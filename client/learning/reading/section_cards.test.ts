/*
 * Checks that cards of a lesson and cards of AI end up in one deck when both are written at the
 * same time. It runs the real storing code against a test server and replaces only the prompt, the
 * wait for the worker, the browser's locks and the pages. The faked prompt saves the lesson's
 * cards before it answers, which brings about the overlap in a fixed order.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { provide } from "#libs/shared/service.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { LessonSource } from "../lessons/run/lesson_source.ts";
import { runLearningPrompt } from "../plan/pipeline/learning_prompt.ts";

// Vitest lifts these mocks above the imports, so the `runLearningPrompt` imported above is already
// the fake one.
vi.mock("#client/storage/worker/wait_for_worker_writes.ts", () => ({ waitForWorkerWrites: async () => {} }));
vi.mock("../plan/pipeline/learning_prompt.ts", () => ({ runLearningPrompt: vi.fn() }));

const server = await TestServer.start();
afterAll(async () => {
  vi.unstubAllGlobals();
  await closeModels();
  await server.stop();
});

test("cards that AI writes while a lesson saves its first ones come into the same deck", async () => {
  // Runs the callback at once and keeps nobody waiting, so the order comes from the faked prompt
  // alone.
  vi.stubGlobal("navigator", { locks: { request: (_: string, run: () => unknown) => run() } });
  const { createZib } = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  (await import("#client/storage/ids/current_knowledge_base.ts")).setCurrentKnowledgeBaseId("userA");
  const { learnPdfPageSetGeneratedContent } = await import("../plan/state/source_state.ts");
  const { findDeck, saveLessonCards } = await import("../lessons/review/saved_cards.ts");
  const { runLearnPdfFlashcardsForSection } = await import("./section_cards.ts");
  // Asked for `visit` at the very start of the run, even when no queue is to open.
  provide((await import("#client/model/decks/needs.ts")).pages, { visit: () => ({}) } as never);

  const zib = await createZib("userA", { key: ["Cells.pdf"] });
  const progress = { hasLearned: false, didQuiz: false, didFlashcards: false, didOpenRead: false };
  const section = { sectionId: "s", title: "Cells", progress, outlineText: ["- Water"] } as LessonSource["section"];
  // The section must be stored first: the run looks it up by id and writes nothing without it.
  await learnPdfPageSetGeneratedContent(zib._id, {
    sections: [section],
    plan: { generatedAt: 1 },
    replacesOld: false,
  });
  const source = { zib, section } as LessonSource;
  // By now the run has looked for a deck and found none. The lesson's deck appears before the
  // answer, so the run has to look again before it saves.
  vi.mocked(runLearningPrompt).mockImplementation(async () => {
    const questions = [{ question: "Of the lesson?", answer: "Yes" }];
    await saveLessonCards(source, "g", [{ blockId: "b", title: "Lesson", questions }]);
    const flashcards = [{ type: "question_answer", question: "Of AI?", answer: "Yes", priority: "GOOD" }];
    return { output: JSON.stringify([{ concept: "", flashcards }]), wasCut: false } as never;
  });
  const deck = await runLearnPdfFlashcardsForSection({ source: zib, section, shouldOpenFlashcardQueue: false });
  expect(deck?._id).toBe((await findDeck(source))?._id);
  // One line from each writer, the lesson's first. A second deck would hold only "Of AI?".
  expect((await deck!.childrenZibAsync()).map((line) => line.getKeyAsString())).toEqual(["Lesson", "Of AI?"]);
});
