/*
 * Writes notes, cards and settings in the shape that older versions stored, runs the upgrade over
 * them and checks what is there afterwards. Some tests go through runUpgradeMigration, others call
 * a single step of card_steps. All share one server and one opened application, so settings
 * written without an owner are seen by later tests too, and the data is kept apart by the owner's
 * name. Where a step may meet data that is already upgraded, it runs twice and has to give the
 * same result.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
/**
 * Typed by what openApplication returns, so modules that are loaded at run time still have their
 * types in the tests.
 */
let application: Awaited<ReturnType<typeof openApplication>>;
// The server has to be up first, as openModel is given it.
beforeAll(async () => {
  server = await TestServer.start();
  application = await openApplication();
});
// The models are closed while the server that they were opened on still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Imports the modules one after the other once openModel has finished, and calls provideCards
 * before the collections and the steps are asked for. The result holds the fields of the model as
 * well, so a test takes createZib and Cards from the same object.
 */
async function openApplication() {
  const model = await openModel(server);
  (await import("../provide_cards.ts")).provideCards();
  const { Cards } = await import("../card/card_collection.ts");
  const { SpacedRepetitionSchedulerCollection } = await import("../schedulers/scheduler_collection.ts");
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { runUpgradeMigration } = await import("#client/model/upgrades/upgrade_runner.ts");
  const steps = await import("./card_steps.ts");
  return { ...model, Cards, SpacedRepetitionSchedulerCollection, UserDataStore, runUpgradeMigration, steps };
}

/** Before May 2026 powerups were tags, with a child for each value and a copy of all of them. */
const oldZibs: Record<string, Partial<ZibDocument>> = {
  todo: { rcrt: "t" },
  status: { parent: "todo", deprecated_represents_powerup_slot: "t.s" },
  finished: { parent: "status", deprecated_represents_powerup_enum: "t.s.Finished" },
  task: {
    key: ["Buy milk"],
    type_parents: { todo: { t: true }, shopping: { t: true } },
    crt: {
      t: { s: { v: [{ i: "q", _id: "finished" }], s: "Finished" }, dd: { v: ["2026-03-09"], s: "2026-03-09" } },
      // Nothing else says that the Zib is a document.
      o: { s: { v: ["Draft"], s: "Draft" } },
    },
  },
  due: { parent: "task", rcrp: "t.dd", value: ["2026-03-09"] },
  priority: { parent: "task", rcrp: "t.p", value: ["1"] },
  note: { parent: "priority", key: ["written below it"] },
  shopping: { key: ["Shopping"] },
  card: { key: ["front"], value: ["back"] },
};

// Both knowledge bases get the same old notes. The settings have no owner and are met by both
// runs, so a conversion that is not prepared for its own result would show here.
test("an old knowledge base comes up to date, and a second one of the account changes no choice", async () => {
  const { Cards, createZib, flush, getZibCollection, runUpgradeMigration, UserDataStore } = application;
  for (const owner of ["userA", "userB"]) {
    for (const [_id, fields] of Object.entries(oldZibs)) {
      // The version stands behind the spread so that each note begins at 4. The upgraded task is
      // expected at 5.
      await createZib(owner, { _id: `${owner}${_id}`, ...renamed(fields, owner), v: 4 });
    }
  }
  const date = "2024-01-02T03:04:05.000Z";
  // The history holds its date as text. Afterwards it is expected in milliseconds, with the text
  // kept as preMigrationDate.
  await Cards("userA").insert({ _id: "c", zibId: "userAcard", cardType: "f", nextTime: 1, h: [{ date, score: 1 }] });
  // The old form of an answer is the bare index: 2 has to become an object with answerIndex 2, and
  // stay that object when the second knowledge base is upgraded.
  await UserDataStore.mcqAnswers.set({ quiz: { 1: 2 } });
  // Switched off on purpose: an upgrade that wrote a default over it would turn the value back.
  await UserDataStore.enableAIFeatures.set(false);
  await flush();

  for (const owner of ["userA", "userB"]) {
    await runUpgradeMigration(owner);
    expect(UserDataStore.hasRunGlobalMigrationUpToVersion(126).get({ owner })).toBe(true);
  }

  const answer = { answerIndex: 2, timeTaken: 0, flaggedForReview: false };
  expect([UserDataStore.mcqAnswers.get(), UserDataStore.enableAIFeatures.get()]).toEqual([
    { quiz: { 1: answer } },
    false,
  ]);
  const card = await Cards("userA").findOneAsync("c");
  expect(card?.h).toEqual([{ date: Date.parse(date), preMigrationDate: date, score: 1 }]);

  // Looks into the knowledge base that was upgraded second, so its notes are shown to be converted
  // although the account had been through the upgrade before.
  const zib = (id: string) => getZibCollection("userB").findOne(`userB${id}`);
  const task = zib("task")!;
  expect(task).toMatchObject({ v: 5, powerup_slots: { t_s: { v: { v: ["Finished"], s: "Finished" } } } });
  // The three values come from different places: "s" from a reference to an enum note, "dd" from
  // the copy in crt and from the child "due", "p" from the child "priority" alone.
  expect(["s", "dd", "p"].map((slot) => task.getPowerupProperty("t", slot))).toEqual(["Finished", "2026-03-09", "1"]);
  expect([task.isTaggedAsDocument(), task.typeParentIds(), zib("due")]).toEqual([false, ["userBshopping"], undefined]);
  // "priority" held a value too, but has a note below it. Removing it would take that note along
  // or leave it without a parent.
  expect([zib("note")?.parent, zib("priority")?.parent]).toEqual(["userBpriority", "userBtask"]);
  expect(zib("shopping")!.hasPowerup("g")).toBe(true);
});

/** With the owner before each id, as ids are unique in the account. */
function renamed(fields: Partial<ZibDocument>, owner: string): Partial<ZibDocument> {
  // The ids are plain letters, so they can go into the pattern unescaped. The closing quote in the
  // pattern lets whole ids match, not beginnings of longer ones.
  const ids = Object.keys(oldZibs).join("|");
  // For userA, "parent":"task" becomes "parent":"userAtask". References inside crt have an _id as
  // well and are renamed by the same pattern.
  const text = JSON.stringify(fields).replace(new RegExp(`"(parent|_id)":"(${ids})"`, "g"), `"$1":"${owner}$2"`);
  return JSON.parse(text.replace(/"(todo|shopping)":\{"t"/g, `"${owner}$1":{"t"`));
}

test("a step tells how far it has come", async () => {
  const { TabSyncedSession } = await import("#client/storage/worker/tab_synced_session.ts");
  const { inBatches } = await import("#client/model/upgrades/stored_documents.ts");
  const { numZibToUpgrade, progress } = TabSyncedSession.runningMigration;
  const told: string[] = [];
  // Notes the two counters as they stand at the moment of the call, so the list shows what
  // somebody watching would read at that time.
  const note = async () => told.push(`${progress.get()} / ${numZibToUpgrade.get()}`);
  const ids = Array.from({ length: 250 }, (_, i) => `id${i}`);
  await inBatches(application.getZibCollection("userA"), "step", ids, note);
  // The last entry comes from this call. The two before it were noted by inBatches at 0 and 200,
  // so a batch holds 200 ids and is counted once it is done.
  await note();
  expect(told).toEqual(["0 / 250", "200 / 250", "250 / 250"]);
});

test("goals, counts and streaks of the account become those of the knowledge base", async () => {
  const { steps, UserDataStore } = application;
  const owner = "userC";
  const day = "Mon Mar 09 2026";
  const dayBefore = "Sun Mar 08 2026";
  const actions = UserDataStore.numberOfActionsInQueueByDeviceNested;
  // Six of the day's actions are already counted for a device. The old total of ten includes them,
  // so 10 - 6 = 4 go to "legacy".
  await actions.setNested(`${day}|1`, 6, { owner });
  const old = UserDataStore.numberOfActionsInQueueOverTimeNested__DEPRECATED__;
  // The old counter is keyed by a time in milliseconds here and by the text of a day below. Both
  // have to end at a key with the day's text.
  await old.setNested(String(new Date(2026, 2, 9).getTime()), 10, { owner });
  await old.setNested(dayBefore, 3, { owner });
  const goals = UserDataStore.dailyGoalNested;
  // A goal that exists already keeps its total of 20 although the old target says 30. Its
  // streakGoal of 0 is filled with the 10 from the target without exams.
  await goals.setNested(`${day}|legacy`, { totalGoal: 20, streakGoal: 0 }, { owner });
  const targets = UserDataStore.historicalTargetForCardsNestedLegacyUserLevel__DEPRECATED__;
  await targets.amount.setNested(day, 30);
  await targets.todaysTargetWithoutExamScheduler.setNested(day, 10);
  // This day has no target without exams, so its 5 serves as totalGoal and as streakGoal.
  await targets.amount.setNested(dayBefore, 5);
  await UserDataStore.dailyDontBreakTheChain__DEPRECATED__.set({
    queueDontBreakTheChainLastDate: new Date(2026, 2, 9).getTime(),
    queueDontBreakTheChainRunningDays: 15_000,
  });
  await UserDataStore.maxDailyTargetLegacyUserLevel.set(50);

  // The second run meets the entries that the first one wrote. Were they added or subtracted
  // again, the 4 and the 3 would change.
  for (let run = 0; run < 2; run++) {
    await steps.migrateDailyGoalAndCountersToCRDT({ knowledgeBaseId: owner });
    expect(actions.getNestedDict({ owner })).toMatchObject({
      [`${day}|1`]: { v: 6 },
      [`${day}|legacy`]: { v: 4 },
      [`${dayBefore}|legacy`]: { v: 3 },
    });
    expect(goals.getNestedDict({ owner })).toMatchObject({
      [`${day}|legacy`]: { v: { totalGoal: 20, streakGoal: 10 } },
      [`${dayBefore}|legacy`]: { v: { totalGoal: 5, streakGoal: 5 } },
    });
  }
  // Each credited day is an entry of its own. Of the 15,000 running days 10,000 are written, and
  // the day before the last date is among them.
  const credited = UserDataStore.dailyDontBreakTheChainNested.getNestedDict({ owner })!;
  expect([Object.keys(credited).length, credited[dayBefore]?.v]).toEqual([10_000, true]);

  await steps.perKbStreakAndGoals({ knowledgeBaseId: owner });
  // The 50 was set without an owner and is now read for this knowledge base.
  expect(UserDataStore.maxDailyTarget.get({ owner })).toBe(50);
  expect(UserDataStore.activeDailyTargetMode.get({ owner })).toBe("include_in_global_cap");
});

test("of more than a hundred schedulers the oldest stay", async () => {
  // Keeps what the step may report as an error out of the output of the tests.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { SpacedRepetitionSchedulerCollection, steps } = application;
  const schedulers = SpacedRepetitionSchedulerCollection("userC");
  const count = () => schedulers.findAllNonReactive().length;
  // "s0" gets 100 and "s99" gets 1, so the order of insertion is the reverse of the age. A step
  // that went by position would not pass for one that goes by createdAt.
  for (let i = 0; i < 100; i++) await schedulers.insert({ _id: `s${i}`, createdAt: 100 - i });
  // Exactly a hundred is still within the limit, so nothing may go.
  await steps.deleteTooManySchedulers({ knowledgeBaseId: "userC" });
  expect(count()).toBe(100);
  await schedulers.insert({ _id: "newest", createdAt: 1000 });
  // With 101 there is one too many, and it has to be the one with the latest createdAt.
  await steps.deleteTooManySchedulers({ knowledgeBaseId: "userC" });
  expect([count(), schedulers.findOne("newest")]).toEqual([100, undefined]);
});

test("checking all cards makes what is missing, finds next times and counts anew", async () => {
  const { Cards, createZib, flush, SpacedRepetitionSchedulerCollection } = application;
  const owner = "userD";
  // Upgrades leave such a knowledge base alone. Who asks for the check wants all cards.
  await SpacedRepetitionSchedulerCollection(owner).insert({ _id: "own", schedulerType: "plugin" });
  const document = await createZib(owner, { _id: "page", key: ["Cells"], applied_powerups: { o: { v: true } } });
  await createZib(owner, { _id: "dna", parent: "page", key: ["DNA"], value: ["nucleus"] });
  await createZib(owner, { _id: "rna", parent: "page", key: ["RNA"], value: ["everywhere"] });
  await flush();
  // This card has no nextTime, and "dna" has no card at all. The check has to complete the one and
  // make the other.
  await Cards(owner).insert({ _id: "lost", zibId: "rna", cardType: "f" });
  const { checkAllCards } = await import("#client/cards/exams/schedule_repairs.ts");
  await checkAllCards(owner);
  const cards = Cards(owner).findAllNonReactive();
  // Two entries and no more: the card that was there is kept and not made a second time.
  expect(cards.map(({ zibId }) => zibId).toSorted()).toEqual(["dna", "rna"]);
  expect(cards.every((card) => card.nextTime)).toBe(true);
  // Both cards belong to notes below the page, so the count is that of the deck and not of its own
  // cards.
  expect(document.countOfActiveCardsInDeckCached()).toBe(2);
});

test("notes that were new for an earlier version get cards for the clozes in their tables", async () => {
  const { Cards, createZib, flush, runUpgradeMigration, UserDataStore } = application;
  const owner = "userE";
  await createZib(owner, { _id: "where", key: ["Where"], applied_powerups: { y: { v: true } } });
  await createZib(owner, { _id: "row", key: ["DNA"], value: ["no cloze"] });
  const value = ["in the ", { i: "m", text: "nucleus", cId: "c1" } as const];
  // The key refers to "where" and the parent is the row, which makes this note the row's cell in
  // that column.
  await createZib(owner, { _id: "cell", parent: "row", key: [{ i: "q", _id: "where" }], value });
  await flush();
  // Sets by hand the mark that the first test has the upgrade set, so this knowledge base enters
  // the upgrade as one that has been through it before.
  await UserDataStore.hasRunGlobalMigrationUpToVersion(126).set(true, { owner });
  await runUpgradeMigration(owner);
  const cards = Cards(owner).findAllNonReactive();
  // Other cards may be made as well. What counts is the one for the cloze, whose card type is the
  // id of the cloze.
  expect(cards.map(({ zibId, cardType }) => [zibId, cardType])).toContainEqual(["cell", "c1"]);
});

test("lines whose cards an earlier version never made are asked, and nothing else changes", async () => {
  const { Cards, createZib, flush, steps } = application;
  const owner = "userF";
  const MultiLineCard = { w: { v: true } };
  await createZib(owner, { _id: "ignis", key: ["ignis"], value: ["fire"] });
  await createZib(owner, { _id: "list", key: ["Planets"] });
  // The parent has no value of its own. It is this line below that gives "list" a card.
  await createZib(owner, { _id: "item", parent: "list", key: ["Mars"], applied_powerups: MultiLineCard });
  await createZib(owner, { _id: "cloze", key: ["The ", { i: "m", text: "sun", cId: "c1" }] });
  await createZib(owner, { _id: "plain", key: ["no card"] });
  // It has cards already, and somebody has switched one direction off.
  const asked = await createZib(owner, { _id: "asked", key: ["aqua"], value: ["water"] });
  await asked.ensureCardsExistForZib();
  await flush();
  // Creating a note makes no cards by itself: the only one so far is that of "asked", which was
  // requested above.
  const before = Cards(owner).findAllNonReactive().length;
  await steps.cardsNeverMade({ knowledgeBaseId: owner });
  const made = Cards(owner)
    .findAllNonReactive()
    .map(({ zibId, cardType }) => `${zibId} ${cardType}`);
  // "plain" gets nothing, and neither does "item" for itself. "asked" still has its one card.
  expect([before, made.toSorted()]).toEqual([1, ["asked f", "cloze c1", "ignis f", "list f"]]);
});

/**
 * One case of the table below. A missing plan means that the upgrade must not plan any learning.
 */
interface OldExam {
  name: string;
  inDays: number;
  newCards: number;
  status?: string;
  /** Else it stands in the configuration alone. */
  hasDate?: boolean;
  /** In the configuration, without a time. */
  isDayOnly?: boolean;
  /** For how many days after today cards are to be learnt, and how many on each. */
  plan?: { days: number; perDay: number };
}

/**
 * Today counts as a day of learning besides those in plan.days. Four cards over 1 + 1 days make 2
 * on each, and 34 cards over 33 + 1 days make 1. For the exam in forty days learning ends seven
 * days before it, for the one in two days a single day before.
 */
const oldExams: OldExam[] = [
  { name: "in two days", inDays: 2, newCards: 4, plan: { days: 1, perDay: 2 } },
  { name: "in forty days", inDays: 40, newCards: 34, plan: { days: 33, perDay: 1 } },
  { name: "without a date of the deck", inDays: 2, newCards: 2, hasDate: false, plan: { days: 1, perDay: 1 } },
  { name: "by its day alone", inDays: 40, newCards: 0, hasDate: false, isDayOnly: true },
  { name: "today", inDays: 0, newCards: 2 },
  { name: "over", inDays: -5, newCards: 2 },
  { name: "without new cards", inDays: 20, newCards: 0 },
  // Nobody would ask its cards any more.
  { name: "given up", inDays: 20, newCards: 2, status: "Active", hasDate: false },
];

// Takes one deck through a failed upgrade, a successful one and a repeated one, and compares its
// configuration, its place among the upcoming exams and its learning plan with the case.
test.each(oldExams)("an exam configured by an old version: $name", async (exam) => {
  const { hasDate = true, inDays, isDayOnly, name, newCards, plan, status = "Exam" } = exam;
  const { createZib, getZibCollection, steps } = application;
  const { addDays, daysBetween, parseDayText, toDayText } = await import("#client/model/todos/calendar_days.ts");
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const { getToday } = await import("../learning_plan/weeks.ts");
  const { getLearningProjectCards } = await import("../learning_plan/project_cards.ts");
  const { waitUntilFinishedAllConsumerJobs } = await import("#client/storage/locks/consumer_jobs.ts");
  // An owner for each case, so the decks and cards of one do not count in another.
  const owner = `exam ${name}`;
  // At noon, so that an exam of today is still expected as upcoming when the test runs in the
  // afternoon.
  const examDate = new Date(addDays(getToday(), inDays).setHours(12)).toISOString();
  const storedDate = isDayOnly ? toDayText(new Date(examDate)) : examDate;
  // The old text has no version. ownField stands for fields that the upgrade does not know and has
  // to carry over.
  const old = JSON.stringify({ dailyGoalRangeMin: 30, ownField: "kept", examDate: storedDate });
  const slot = (text: string) => ({ v: { v: [text], s: text } });
  const deck = await createZib(owner, {
    key: ["Biology"],
    applied_powerups: { de: { v: true }, o: { v: true } },
    powerup_slots: { de_s: slot(status), de_ec: slot(old), ...(hasDate && { de_e: slot(examDate) }) },
  });
  for (let i = 0; i < newCards; i++) {
    const line = await createZib(owner, { parent: deck._id, key: [`${i}`], value: ["answer"] });
    await line.ensureCardsExistForZib();
  }
  await waitUntilFinishedAllConsumerJobs();
  // Reads from the collection at each call, as the text changes between the upgrades.
  const stored = () => getZibCollection(owner).findOne(deck._id)!.getPowerupProperty("de", "ec")!;
  const upgrade = async () => {
    await steps.rewriteExamConfigs({ knowledgeBaseId: owner });
    await waitUntilFinishedAllConsumerJobs();
  };

  // Only the next call fails, later ones reach the real method. It works because the step gets
  // this same object from the collection.
  vi.spyOn(deck, "setExamConfig").mockRejectedValueOnce(new Error("no room"));
  await expect(upgrade()).rejects.toThrow("no room");
  // A step that fails leaves the old text in place, so the next run finds it as it was and can
  // begin again.
  expect(stored()).toBe(old);

  await upgrade();
  const config = JSON.parse(stored());
  expect(config).toMatchObject({ version: 2, dailyGoalRangeMin: 30, ownField: "kept" });
  // An exam that is over keeps its date. The deck that is not in the status "Exam" gets none,
  // although its configuration names one.
  expect(deck.getExamDate()?.toISOString()).toBe(status === "Exam" ? examDate : undefined);
  const isUpcoming = status === "Exam" && inDays >= 0;
  // The list belongs to the account and may hold decks of earlier cases, so it is searched for
  // this one.
  const listed = coreUserSettings.upcomingExams.get().some(({ zibId }) => zibId === deck._id);
  expect([!!deck.getDeckExamData(), listed]).toEqual([isUpcoming, isUpcoming]);
  const end = parseDayText(config.learningEndDate);
  const perDay = config.dailyNumberOfLearningProjectSectionsInNeedToLearnGoal;
  // Without a date for the end of learning this is undefined, just as plan is in such a case.
  expect(end && { days: daysBetween(getToday(), end), perDay }).toEqual(plan);
  expect(await getLearningProjectCards(deck)).toHaveLength(plan ? newCards : 0);

  // The text has to be identical after another run, not merely equal in meaning.
  const written = stored();
  await upgrade();
  expect(stored()).toBe(written);
});
