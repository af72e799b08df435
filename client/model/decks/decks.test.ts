/*
 * Checks deck states, exams, card counts, the cached status of the decks around a note, and folder
 * queues. A test opens a small indented outline, changes its Zibs through their own methods and
 * reads the result back the same way. Raw slot writes are used to put in values directly, such as
 * a status that is not known or text that can't be parsed.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import { provide } from "#libs/shared/service.ts";
import { questions } from "../card_settings/needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { addDays, startOfDay, toDayText } from "../todos/calendar_days.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";

const { Deck } = BuiltInPowerupCode;
const { ExamSchedulerDate, RetrievabilityPeriodStartDate, Status } = PowerupSlotCodes.Deck;

beforeEach(() => {
  registerBuiltInPowerups([]);
  vi.restoreAllMocks();
});

test("a deck has one of the known states, and is a document", async () => {
  const zib = (await openOutline("a"))("a");
  expect(zib.getDeckStatus()).toBe("No Priority");
  await zib.setDeckStatus("Active");
  expect([zib.getDeckStatus(), zib.isTaggedAsDocument()]).toEqual(["Active", true]);
  // Written past setDeckStatus, so that a status nobody knows gets stored. Reading has to turn it
  // into a known one.
  await zib.setPowerupPropertyAsEnum(Deck, Status, "Sleeping");
  expect(zib.getDeckStatus()).toBe("Maintaining");
  await zib.setDeckStatus("No Priority");
  expect([zib.isDeck(), zib.isTaggedAsDocument()]).toEqual([false, true]);
});

test("an exam is given up only when the user agrees", async () => {
  const zib = (await openOutline("a"))("a");
  // Counts whole days from the start of today, so the test holds on whatever day it runs: 3 is an
  // exam still to come, -1 a period that began yesterday.
  const inDays = (days: number) => toDayText(addDays(startOfDay(new Date()), days));
  await zib.setDeckStatus("Exam");
  await zib.setPowerupPropertyAsEnum(Deck, ExamSchedulerDate, inDays(3));
  await zib.setPowerupPropertyAsEnum(Deck, RetrievabilityPeriodStartDate, inDays(-1));
  expect(zib.getDeckExamData()?.inRetrievabilityPeriod).toBe(true);
  // With the answer no, setDeckStatus must leave both the status and the exam date as they were.
  // The later answer yes replaces this one and lets the same call drop the date.
  provide(questions, { confirm: async () => false });
  await zib.setDeckStatus("Paused");
  expect([zib.getDeckStatus(), toDayText(zib.getExamDate()!)]).toEqual(["Exam", inDays(3)]);
  provide(questions, { confirm: async () => true });
  await zib.setDeckStatus("Paused");
  expect([zib.getDeckStatus(), zib.getExamDate()]).toEqual(["Paused", undefined]);
});

test("an exam keeps the time at which it was first configured, and an unreadable configuration is none", async () => {
  const zib = (await openOutline("a"))("a");
  // The date has to be there first: without one, getExamConfig returns undefined whatever the
  // configuration slot holds.
  await zib.setPowerupPropertyAsEnum(Deck, ExamSchedulerDate, "2030-01-01");
  await zib.setExamConfig({ version: 2, firstConfiguredAt: 5 });
  // The earlier time wins: the smaller of 9 and 5 is 5. The date comes from its own slot, and the
  // values not given here are filled in on reading.
  await zib.setExamConfig({ version: 2, firstConfiguredAt: 9, goal: 10 });
  expect(zib.getExamConfig()).toEqual({
    version: 2,
    firstConfiguredAt: 5,
    goal: 10,
    examDate: new Date(2030, 0, 1),
    dailyGoalRangeMin: 20,
    dailyGoalRangeMax: 30,
    enableMasteryGuarantee: true,
    enableRetrievabilityPeriod: true,
    prioritizedStudyDays: [],
  });
  // This replaces the stored configuration instead of merging with it; only the time 5 is carried
  // over. Limits given as 50 and 8 are read back as 8 and 50.
  await zib.setExamConfig({ dailyGoalRangeMin: 50, dailyGoalRangeMax: 8, enableMasteryGuarantee: false });
  expect(zib.getExamConfig()).toMatchObject({
    dailyGoalRangeMin: 8,
    dailyGoalRangeMax: 50,
    enableMasteryGuarantee: false,
  });
  // The slot is not empty but holds no object, so getExamConfig logs an error and gives undefined,
  // although the exam date is still set.
  await zib.setPowerupPropertyAsEnum(Deck, PowerupSlotCodes.Deck.ExamConfig, "{");
  expect(zib.getExamConfig()).toBeUndefined();
  expect(() => zib.getExamConfigOrThrow()).toThrow("doesn't represent an exam");
});

test("counting a deck again writes nothing", async () => {
  const zib = (await openOutline("a"))("a");
  const counts = await zib.countOfActiveAndDueCardsRecomputeAndCache();
  expect(counts).toEqual({ activeCardsCount: 0, dueCardsCount: 0, masteryLevelCounts: {} });
  const listener = vi.fn();
  // Added after the first count, which may write its result. The listener thus hears only what the
  // second count would write.
  getZibCollection(zib.owner).ReactiveStore.changes.addListener(listener);
  await zib.countOfActiveAndDueCardsRecomputeAndCache();
  expect(listener).not.toHaveBeenCalled();
});

test("a note keeps what the decks around it make of its cards, until that is worked out again", async () => {
  const zib = await openOutline("deck\n  a");
  const line = zib("a");
  await zib("deck").setDeckStatus("Active");
  expect(line.cachedDeckActiveStatusRecursive()).toBeUndefined();
  const status = await line._recomputeAndCacheDeckActiveStatusRecursiveSlowInWorker();
  await zib("deck").setDeckStatus("Paused");
  // Pausing the deck leaves the cached value alone: it is still the one computed while the deck
  // was active, until the next line computes it again.
  expect([status, line.cachedDeckActiveStatusRecursive()]).toEqual([DeckActiveStatus.InAnyActive, status]);
  await line._recomputeAndCacheDeckActiveStatusRecursiveSlowInWorker();
  expect(line.cachedDeckActiveStatusRecursive()).toBe(DeckActiveStatus.OnlyInPaused);
});

test("the queue of a folder leaves out what is in a paused deck, unless that is the folder", async () => {
  const zib = await openOutline("folder\n  a\n  paused\n    b\n  c", {
    c: { key: [{ i: "q", _id: "named" }] },
  });
  await zib("paused").setDeckStatus("Paused");
  // The paused deck is listed but not b below it. The folder comes last because it is added after
  // what was found below it.
  expect(idsOf(await zib("folder").allZibInFolderQueue())).toEqual(["a", "paused", "c", "folder"]);
  expect(idsOf(await zib("paused").allZibInFolderQueue())).toEqual(["b", "paused"]);
});
