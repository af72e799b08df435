/*
 * Runs the plan upgrade against a deck on a test server, with `contentToCome` replaced so that a
 * save can be slipped in while the plan is being worked out. One deck is carried through the whole
 * test, so each step starts from the configuration that the step before it left.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const { Deck } = BuiltInPowerupCode;
const { ExamConfig, ExamSchedulerDate } = PowerupSlotCodes.Deck;

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a plan is made once, follows what the user sets, and takes nothing that was saved meanwhile", async () => {
  const model = await openModel(server);
  (await import("../provide_cards.ts")).provideCards();
  const { upgradeExamLearningPlanIfNeeded } = await import("./plan_building.ts");
  const deck = await model.createZib("userA", { key: ["Exam"] });
  const store = (config: object) => deck.setPowerupPropertyAsEnum(Deck, ExamConfig, JSON.stringify(config));
  const stored = () => deck.getPowerupPropertyJSON(Deck, ExamConfig);
  await deck.setPowerupPropertyAsEnum(Deck, ExamSchedulerDate, new Date(Date.now() + 30 * 864e5).toISOString());
  // 14 cards a week are two a day, so the check for more than 40 expected cards needs at least 21
  // days up to the end of learning.
  await store({ version: 2, newAmountAddedDaily: { week: 14 } });

  // While it is being worked out, the user saves another daily goal.
  const { provide } = await import("#libs/shared/service.ts");
  const { contentToCome } = await import("../needs.ts");
  // Called after the old configuration was read and before the plan is written. The daily goal is
  // not part of what a plan follows from, so the first attempt still writes and has to keep the
  // 77.
  const countCards = async () => store({ ...stored(), dailyGoalRangeMin: 77 }).then(() => 0);
  const restore = provide(contentToCome, { countCards });
  expect(await upgradeExamLearningPlanIfNeeded(deck)).toBe(true);
  restore();
  expect(stored()).toMatchObject({ dailyGoalRangeMin: 77, learningPlan: { unitsVersion: 1, baselineCards: 0 } });
  expect(stored().learningPlan.expectedNewCards).toBeGreaterThan(40);
  expect(await upgradeExamLearningPlanIfNeeded(deck)).toBe(false);

  // The plan remembers 14 cards a week, so 0 counts as a change.
  await store({ ...stored(), newAmountAddedDaily: { week: 0 } });
  expect(await upgradeExamLearningPlanIfNeeded(deck)).toBe(true);
  expect(stored().learningPlan.expectedNewCards).toBe(0);
  await store({ version: 1 });
  expect(await upgradeExamLearningPlanIfNeeded(deck)).toBe(false);
});
