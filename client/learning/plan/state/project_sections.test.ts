/*
 * Builds an exam with a planned PDF and a notes document holding one card, then checks the groups
 * and titles that come out for it. The plan is stored through the source's own state functions and
 * the card through the model, so both kinds of section pass through the same grouping and sorting.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  // Models are closed while the server they were opened on still runs.
  await closeModels();
  await server.stop();
});

const section = (sectionId: string, more: Partial<LearnPdfSection> = {}): LearnPdfSection => ({
  ...{ sectionId, title: sectionId, includedH1Sections: [1], headers: [], outlineText: [], outlineTextWithPages: [] },
  progress: { hasLearned: false, didQuiz: false, didFlashcards: false, didOpenRead: false },
  ...more,
});

test("what is to be learnt for an exam is listed as it stands there: cards, and sections that are wanted", async () => {
  const { createZib } = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { learnPdfPageSetGeneratedContent } = await import("./source_state.ts");
  const { buildLearningProjectSectionGroups } = await import("./project_sections.ts");

  const exam = await createZib("userA", { key: ["Biology"] });
  const pdf = await createZib("userA", { key: ["Cells.pdf"], parent: exam._id });
  await pdf.addPowerupByCode(BuiltInPowerupCode.UploadedFile);
  // The unwanted section stands in the middle on purpose: a gap in the numbering shows only if
  // something wanted follows it.
  const sections = [section("Walls"), section("Rest", { dontWantToLearn: true }), section("Water")];
  await learnPdfPageSetGeneratedContent(pdf._id, { sections, plan: { generatedAt: 1 }, replacesOld: false });
  const notes = await createZib("userA", { key: ["Genes"], parent: exam._id });
  await notes.setIsDocument(true);
  const line = await createZib("userA", { key: ["DNA"], value: ["A molecule"], parent: notes._id });
  await line.ensureCardsExistForZib();
  await line.update({ [ZibFieldKeys.IS_OR_WAS_NEED_TO_LEARN_CARD]: true });
  await waitUntilFinishedAllConsumerJobs();

  const groups = await buildLearningProjectSectionGroups(exam);
  // Groups with cards are built first and sources appended after them, so the PDF comes first here
  // through the sort by document order. "Section 1" is the card's index 0 plus one.
  expect(groups.map((group) => [group.title, group.sections.map(({ title }) => title)])).toEqual([
    ["Cells.pdf", ["Walls", "Water"]],
    ["Genes", ["Section 1"]],
  ]);
  // Water is second in the list but keeps index 2 of the plan, as ids count the left-out section
  // too.
  expect(groups[0]!.sections[1]!.id).toBe(`${exam._id}:${pdf._id}:learn-pdf:2`);
});
