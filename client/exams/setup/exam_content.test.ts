/*
 * Runs findExamContent on a real course, with models opened on a test server, and checks which of
 * its documents are offered for an exam. The four documents differ in their cards, sources and
 * powerups, so each takes its own way through the filters. The server is shared by the whole run,
 * from before the first test until after the last.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  // The models go first, while the server they were opened on still runs.
  await closeModels();
  await server.stop();
});

test("an exam can be on documents and files, but not on an earlier exam on some of them", async () => {
  const { createZib } = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
  const { findExamContent } = await import("./exam_content.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const course = await createZib("userA", { key: ["Medicine"] });
  const write = async (title: string) => {
    const document = await createZib("userA", { key: [title], parent: course._id });
    await document.setIsDocument(true);
    return document;
  };
  const anatomy = await write("Anatomy");
  await createZib("userA", { key: ["Femur"], value: ["Thigh bone"], parent: anatomy._id });
  const midterm = await write("Midterm");
  await midterm.setSources([anatomy]);
  await midterm.setDeckStatus(DeckStatus.Active);
  // What was missed in a quiz stands below it.
  const quiz = await write("Quiz");
  await quiz.addPowerupByCode(BuiltInPowerupCode.AIPracticeExam);
  await quiz.setSources([anatomy]);
  // This child keeps the quiz from counting as an empty deck, though its source lies in the course
  // just like that of Midterm.
  await createZib("userA", { key: ["Longest bone"], value: ["Femur"], parent: quiz._id });
  // A file may have a priority, too.
  const file = await write("Slides");
  await file.addPowerupByCode(BuiltInPowerupCode.UploadedFile);
  await file.setDeckStatus(DeckStatus.Active);
  await waitUntilFinishedAllConsumerJobs();
  const { documents } = await findExamContent(course);
  // Slides has no cards and stays, because it is a file that no lecture has among its materials.
  expect(documents.map(({ title }) => title)).toEqual(["Anatomy", "Quiz", "Slides"]);
});
