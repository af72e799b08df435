/*
 * Exercises the settings and the usage counters against a real test server instead of mocks. Each
 * test opens the storage, waits until its stores are loaded and takes the functions it needs from
 * one merged object. Writes go through the settings themselves, and the reactive readers are then
 * compared with what was written.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(() => server.stop());

async function openUserData() {
  // The modules are imported after the storage is open and its stores are loaded, so the settings
  // find their stores ready.
  const storage = await openStorage(server);
  await storage.storesLoadState.waitUntilLoaded();
  return {
    ...storage,
    ...(await import("./user_data_store.ts")),
    ...(await import("./setting_definition.ts")),
    ...(await import("./date_format.ts")),
    ...(await import("./learning_day_settings.ts")),
    ...(await import("./usage/record_usage.ts")),
    ...(await import("./usage/click_counts.ts")),
    ...(await import("./account/device_id.ts")),
  };
}

test("every use counts, also of calls that overlap, but only the first where one is enough", async () => {
  const { getRecentTrackables, getTaskCount, recordUsage } = await openUserData();
  // Both calls start before either has finished. Each hands over a function of the present count
  // instead of a number, so neither overwrites the other and the count is 2.
  await Promise.all([recordUsage("indent"), recordUsage("indent")]);
  await recordUsage("indent", {}, { onlyRecordOnce: true });
  expect(getTaskCount("indent")).toBe(2);
  // The check for an earlier use sits inside that update function, so the second call sees the
  // first one's count of 1 and changes nothing.
  await Promise.all([1, 2].map(() => recordUsage("tour", {}, { onlyRecordOnce: true })));
  expect(getTaskCount("tour")).toBe(1);
  expect(getRecentTrackables()).toEqual(["indent", "indent", "tour"]);
  // Three entries and 98 more make 101. The list keeps 100, so the oldest "indent" drops out and
  // the second one leads.
  await Promise.all(Array.from({ length: 98 }, () => recordUsage("type")));
  expect([getRecentTrackables().length, ...getRecentTrackables().slice(0, 2)]).toEqual([100, "indent", "tour"]);
});

test("counts of clicks under names of an earlier form are added to those of the present one", async () => {
  const { actionsClickedNested, repairNestedActionCounters, trackClick } = await openUserData();
  // The first two keys become the same name once the separator is replaced, so their counts are
  // summed: 2 + 1 = 3.
  await actionsClickedNested.setNested("day", { "quiz\0Done": 2, "quiz|Done": 1, other: 4 });
  await repairNestedActionCounters();
  expect(actionsClickedNested.getNested("day")).toEqual({ "quiz|Done": 3, other: 4 });

  // The argument is a plain number without a target, which still counts as a click. The handler's
  // result comes back at once.
  expect(trackClick("quiz", "Recap", "Done.", (answer: number) => answer + 1)(1)).toBe(2);
  const counts = () => Object.values(actionsClickedNested.getNestedDict() ?? {}).map(({ v }) => v);
  // Nobody can await the count of a click, hence the polling. The entry's key holds the day and
  // the device, so the values alone are compared.
  await expect.poll(counts).toContainEqual({ "quiz|Recap|Done.": 1 });
});

test("the date format is the chosen pattern, or the user's own", async () => {
  const { getDateFormat, getDateFormatFromDb, UserDataStore } = await openUserData();
  const cases = [
    ["YYYY-MM-DD", null, "YYYY-MM-DD"],
    ["Custom", null, "MMMM Do, YYYY"],
    ["Custom", "D. M.", "D. M."],
    [null, "D. M.", "MMMM Do, YYYY"],
  ] as const;
  // The user's own pattern matters only while "Custom" is chosen; the last case has one stored but
  // still gets the default. The reactive read and the one from the database must agree.
  for (const [chosen, custom, expected] of cases) {
    await UserDataStore.dateFormatting.set(chosen);
    await UserDataStore.dateFormattingCustom.set(custom);
    expect([getDateFormat(), await getDateFormatFromDb()]).toEqual([expected, expected]);
  }
});

test("the start of the learning day follows the setting at once, though it is kept between reads", async () => {
  const { createSetting, getNextDayStartsAtHour, UserDataStore, Tracker } = await openUserData();
  const seen: number[] = [];
  const reader = Tracker.autorun(() => void seen.push(getNextDayStartsAtHour()), "test");
  // Not awaited yet, so that the next line proves the new hour is readable before the write is
  // done.
  const written = UserDataStore.nextDayStartsAt.set(0);
  expect(getNextDayStartsAtHour()).toBe(0);
  Tracker.flush();
  await written;
  // An hour of 30 given to the setting in use leaves the start at 0.
  await UserDataStore.nextDayStartsAt.set(30);
  Tracker.flush();
  expect(getNextDayStartsAtHour()).toBe(0);
  // As another device may have stored it.
  await createSetting({ key: "nextDayStartsAt", syncType: "SyncKB" }).set(30);
  Tracker.flush();
  // A rerun may push the same hour again, so repeats in a row are dropped. The stored 30 reads as
  // the default 4.
  expect(seen.filter((hour, i) => hour !== seen[i - 1])).toEqual([4, 0, 4]);
  reader.stop();
});

test("a device has one id, however many ask for it first", async () => {
  const first = await openUserData();
  const [a, b] = await Promise.all([first.getDeviceId(), first.getDeviceId()]);
  // The id must be written out before the storage is opened again, or the second start could not
  // find it.
  await first.flush();
  const restarted = await openUserData();
  expect([b, await restarted.getDeviceId()]).toEqual([a, a]);
  expect(a).toMatch(/^\d+$/);
});

test("a stored key leads to the setting in use, not to one that an upgrade has replaced", async () => {
  const { mapSettingNameToStore, UserDataStore } = await openUserData();
  expect(mapSettingNameToStore("maxDailyTarget")).toBe(UserDataStore.maxDailyTarget);
  // The search goes by the stored key, which differs here from the property's name.
  expect(mapSettingNameToStore("newDarkMode")).toBe(UserDataStore.darkMode);
  expect(mapSettingNameToStore("darkMode")).toBeUndefined();
});
