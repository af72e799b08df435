import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const { GOOD } = RepetitionScore;

let server: TestServer;
beforeEach(async () => {
  server = await TestServer.start();
});
afterEach(async () => {
  vi.useRealTimers();
  await closeModels();
  await server.stop();
});

/** Cards over a real database. A second call is the application after a restart. */
async function openCards() {
  const model = await openModel(server);
  const { provideCards } = await import("./provide_cards.ts");
  provideCards();
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  const { setCurrentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  setCurrentKnowledgeBaseId("userA");
  const practice = await import("./practice.ts");
  const goals = await import("./goals/daily_goal.ts");
  return { ...model, ...practice, ...goals, followUp: waitUntilFinishedAllConsumerJobs };
}

test("a question with an answer is practised, comes back in time, and is there again after a restart", async () => {
  const first = await openCards();
  await first.createZib("userA", { key: ["Capital of France"], value: ["Paris"] });
  await first.createZib("userA", { key: ["a line without an answer"] });
  await first.followUp();
  const [card, ...others] = await first.loadTodaysCards("userA");
  expect([card?.q.key, others.length]).toEqual([["Capital of France"], 0]);
  const previews = await first.previewAnswers(card!);
  expect(Object.values(previews).map(({ interval }) => interval)).toEqual(["1 h", "1 min", "24 h", "48 h", "8 days"]);
  await first.answerCard(card!, { score: GOOD, responseTime: 5000 });
  expect(await first.loadTodaysCards("userA")).toEqual([]);
  expect(first.getGoalCountingActionsToday("userA")).toBe(1);
  await first.flush();

  vi.useFakeTimers({ now: Date.now() + 2 * DAY, toFake: ["Date"] });
  const second = await openCards();
  const [again] = await second.loadTodaysCards("userA");
  expect([again?.cardId, again?.card.history.length]).toEqual([card!.cardId, 1]);
});
