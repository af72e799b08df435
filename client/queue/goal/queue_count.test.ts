/*
 * Checks the numbers of the queue against a model opened on a test server: the live count that
 * screens read, and the figures that the heavy worker gives once. Each test has a server of its
 * own and imports the modules it needs only after openModel. The first test leads one count
 * through writes, pending answers and a removal, so each number it expects builds on the steps
 * before it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  // The models close while the server they were opened on still runs.
  await closeModels();
  await server.stop();
});

test("an answer takes its card out of the number at once, and what is written or forgotten meanwhile is in it", async () => {
  const { createZib, getZibCollection } = await openModel(server);
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  const { noteDailyGoalActionSubmitted } = await import("#client/cards/goals/pending_answers.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { readQueueCount } = await import("./queue_count.ts");
  const { Tracker } = await import("#client/runtime/signals/tracker.ts");
  provideCards();
  setCurrentKnowledgeBaseId("userA");
  const due = () => readQueueCount().due;
  const writeCard = async (key: string, value: string) => {
    const zib = await createZib("userA", { key: [key], value: [value] });
    await zib.ensureCardsExistForZib();
    return `${zib._id}.f`;
  };
  // Recounts are delayed and asynchronous, so the number is polled until it arrives.
  const until = (value: number) => expect.poll(due).toBe(value);

  // Nobody is told that nothing is due before it is known.
  expect(readQueueCount()).toMatchObject({ due: 0, isCounted: false });
  await writeCard("France", "Paris");
  const italy = await writeCard("Italy", "Rome");
  await until(2);
  const answer = { countsTowardDailyGoal: true };
  // This answer names no card, so nothing leaves the number for it. The next one has a doneCardId
  // and takes Italy out: 2 becomes 1.
  noteDailyGoalActionSubmitted("userA", answer);
  const pending = noteDailyGoalActionSubmitted("userA", { ...answer, doneCardId: italy });
  // Runs the computation that collects pending card ids now, so the lower number is there without
  // waiting for a recount.
  Tracker.flush();
  expect(due()).toBe(1);
  await writeCard("Spain", "Madrid");
  // France and Spain. The recount leaves Italy out as long as its answer is pending.
  await until(2);
  // It could not be written.
  pending.end();
  // With the answer ended, Italy counts again: France, Italy, Spain and Greece make 4.
  await writeCard("Greece", "Athens");
  await until(4);
  const [gone] = await getZibCollection("userA").findManyAsync([italy.replace(".f", "")]);
  await removeZibs([gone!], RemoveReason.EDITOR_REMOVE_SINGLE_LINE);
  await until(3);
});

test("whoever asks the heavy worker learns what is left to do, and how much of it is being studied", async () => {
  const { createZib, flush } = await openModel(server);
  const { provideCards } = await import("#client/cards/provide_cards.ts");
  provideCards();
  const { getQueueIndicatorDataAsync } = await import("./queue_goal.ts");
  // Both cards are due, but only Italy lies in an active deck, hence 2 in the queue and 1 of them
  // active.
  for (const [key, status] of [["France"], ["Italy", DeckStatus.Active]] as const) {
    const zib = await createZib("userA", { key: [key], value: ["capital"] });
    if (status) await zib.setDeckStatus(status);
    await zib.ensureCardsExistForZib();
  }
  await flush();
  const data = await getQueueIndicatorDataAsync("userA");
  expect(data).toEqual({ displayCount: 2, remainingToDailyTarget: 2, numActivePhaseCardsInQueue: 1 });
});
