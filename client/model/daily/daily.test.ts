/*
 * Checks the documents of days, the clock that rings when a learning day begins, and counting with
 * days. The document tests share one server and keep apart by using other owners or other days.
 * Opening a second model after a flush plays the part of a restart. The clock tests reset the
 * modules and set a fake time before they import the clock, so that it starts anew at a known
 * hour.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";
import { addDays, daysBetween, parseDayText, toDayText } from "../todos/calendar_days.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  // The models are closed while the server they were opened on still runs.
  await closeModels();
  await server.stop();
});

async function openDays() {
  const model = await openModel(server);
  return { ...model, ...(await import("./daily_documents.ts")), ...(await import("./daily_history.ts")) };
}

test("a day has one document, in its place among the others, also after a restart", async () => {
  const first = await openDays();
  const open = (day: string) => first.getOrCreateDailyDocument(parseDayText(day)!, "userA");
  // Both calls begin before either has ended. The lock for owner and day makes the second wait,
  // and it then finds what the first has made.
  const [one, again] = await Promise.all([open("2026-03-09"), open("2026-03-09")]);
  expect(again).toBe(one);
  // Opened out of order, so that the order below can only come from the days, not from when the
  // documents were made.
  for (const day of ["2026-03-11", "2026-03-10", "2025-12-31"]) await open(day);
  const days = (await (await one!.parentZibAsync())!.childrenZibAsync()).map(first.dayOfDailyDocument);
  expect(days).toEqual(["2026-03-11", "2026-03-10", "2026-03-09", "2025-12-31"]);
  expect([one!.key, one!.isTaggedAsDocument()]).toEqual([["March 9th, 2026"], true]);
  // Who types its title means this one. "9 March" may be a title of something else.
  const { findDayTitled } = await import("./titled_day.ts");
  expect(await findDayTitled(" March 9th, 2026", "userA")).toBe(one);
  expect(await findDayTitled("9 March", "userA")).toBeUndefined();

  const { documents, hasMore } = first.earlierDailyDocuments((await open("2026-03-11"))!, 2);
  // December 31 is left over beyond the two that were asked for, hence hasMore.
  expect([documents.map(first.dayOfDailyDocument), hasMore]).toEqual([["2026-03-10", "2026-03-09"], true]);
  const oldest = (await open("2025-12-31"))!;
  // The limit is 1, but the list goes on as far as the document whose id is given.
  expect(first.earlierDailyDocuments((await open("2026-03-11"))!, 1, oldest._id).documents.at(-1)).toBe(oldest);
  await first.flush();

  const second = await openDays();
  // Ids are compared here, because the second model need not hold the same object.
  expect((await second.getOrCreateDailyDocument(parseDayText("2026-03-09")!, "userA"))?._id).toBe(one!._id);
});

test("two documents that other devices made for one day become the older one", async () => {
  const { createZib, getOrCreateDailyDocument, getZibCollection } = await openDays();
  // Writes the fields directly, since getOrCreateDailyDocument would find the first document and
  // never make a second. The singleton key is what it searches by.
  const made = (createdAt: number, text: string) =>
    createZib("userA", {
      key: [text],
      createdAt,
      singleton_key: "p.d.2020-01-01",
      applied_powerups: { d: { v: true } },
      powerup_slots: { d_d: { v: { v: ["2020-01-01"], s: "2020-01-01" } } },
    });
  const newer = await made(2, "Moving house");
  const older = await made(1, "January 1st, 2020");
  const line = await createZib("userA", { parent: newer._id });
  // Age goes by createdAt, not by the order of the calls here.
  expect(await getOrCreateDailyDocument(parseDayText("2020-01-01")!, "userA")).toBe(older);
  expect([line.parent, getZibCollection("userA").findOne(newer._id)]).toEqual([older._id, undefined]);
  // The older one still had the plain title of its day, so it takes over the name that the user
  // gave the other.
  expect(older.key).toEqual(["Moving house"]);
});

test("the day clock rings when the learning day begins, once for several days slept through", async () => {
  vi.resetModules();
  vi.useFakeTimers({ now: new Date(2026, 2, 9, 23, 0) });
  const { addNewDayListener, reactOnNewDay } = await import("./day_clock.ts");
  const { Tracker } = await import("#client/runtime/signals/tracker.ts");
  const listener = vi.fn();
  addNewDayListener(listener);
  const readToday = vi.fn(reactOnNewDay);
  Tracker.autorun(readToday, "readToday");
  // From 23:00 this is one millisecond before 04:00, when the learning day begins.
  vi.advanceTimersByTime(5 * 3_600_000 - 1);
  expect(listener).toHaveBeenCalledTimes(0);
  vi.advanceTimersByTime(1);
  expect(listener).toHaveBeenCalledTimes(1);
  vi.setSystemTime(new Date(2026, 2, 12, 9, 0));
  vi.advanceTimersByTime(60_000);
  // The starts of the 11th and the 12th have both passed, but the clock rings only once more.
  expect(listener).toHaveBeenCalledTimes(2);
  Tracker.flush();
  // The first run, and one for each ring.
  expect(readToday).toHaveBeenCalledTimes(3);
  // Somebody has flown from Europe to Japan, where the next day has begun.
  vi.setSystemTime(Date.UTC(2026, 2, 12, 20, 0));
  vi.advanceTimersByTime(60_000);
  // In Tokyo it is now shortly after 05:00 on the 13th, so the learning day has changed.
  vi.stubEnv("TZ", "Asia/Tokyo");
  vi.advanceTimersByTime(60_000);
  expect(listener).toHaveBeenCalledTimes(3);
  // From there to China it is the same day, but another midnight.
  vi.stubEnv("TZ", "Asia/Shanghai");
  vi.advanceTimersByTime(60_000);
  vi.unstubAllEnvs();
  // Shanghai is an hour behind, shortly after 04:00 and still on the 13th. It rings all the same,
  // because today is given as a local midnight and that is another moment now.
  expect(listener).toHaveBeenCalledTimes(4);
  vi.useRealTimers();
});

test("the day clock rings at the hours of all knowledge bases whose days somebody has asked for", async () => {
  vi.resetModules();
  vi.useFakeTimers({ now: new Date(2026, 2, 9, 23, 0) });
  const { createInMemorySettingsStores } = await import("#client/storage/documents/in_memory_knowledge_base.ts");
  const { coreUserSettings } = await import("#client/settings/core_user_settings.ts");
  const { getNextDayStartsAtHour } = await import("#client/settings/learning_day_settings.ts");
  const { addNewDayListener } = await import("./day_clock.ts");
  const hours = { first: 0, second: 2, third: 5 };
  for (const [owner, hour] of Object.entries(hours)) {
    createInMemorySettingsStores(owner);
    await coreUserSettings.nextDayStartsAt.set(hour, { owner });
  }
  // Asking is what makes the clock heed an hour. Nobody asks for the third, so there is no ring at
  // 5 although the eight hours run until 07:00.
  expect(["first", "second"].map((owner) => getNextDayStartsAtHour(owner))).toEqual([0, 2]);
  const rings: number[] = [];
  addNewDayListener(() => rings.push(new Date().getHours()));
  vi.advanceTimersByTime(8 * 3_600_000);
  expect(rings).toEqual([0, 2]);
  vi.useRealTimers();
});

// 2026 is no leap year, and months and days need two digits.
test.each(["2026-02-29", "2026-2-1", "tomorrow", "", undefined])("%s is no day", (text) => {
  expect(parseDayText(text)).toBeUndefined();
});

test("days are counted over changes of the clocks and ends of months", () => {
  const day = parseDayText("2024-02-28")!;
  // 2024 is a leap year: one day leads to February 29, the second to March 1.
  expect(toDayText(addDays(day, 2))).toBe("2024-03-01");
  expect(daysBetween(parseDayText("2026-03-01")!, parseDayText("2026-11-01")!)).toBe(245);
});

test("another format for dates renames the days, but not those that the user has named", async () => {
  const days = await openDays();
  const { renameDailyDocuments } = await import("./renamed_days.ts");
  const open = async (day: string) => (await days.getOrCreateDailyDocument(parseDayText(day)!, "userC"))!;
  const [plain, named] = [await open("2026-03-09"), await open("2026-03-10")];
  await named.update({ key: ["Exam"] });
  await days.flush();
  await renameDailyDocuments("userC", "MMMM Do, YYYY", "DD.MM.YYYY");
  // Only a title that reads as the old format writes that day is changed. "Exam" does not.
  expect([plain.key, named.key]).toEqual([["09.03.2026"], ["Exam"]]);
  // The day is found by its singleton key, so a new title does not lead to a second document.
  expect(await open("2026-03-09")).toBe(plain);
});
