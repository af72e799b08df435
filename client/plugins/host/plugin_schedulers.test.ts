/*
 * Runs askSchedulerOfPlugin on a fake clock, with one enabled plugin that has registered no
 * scheduler at first. The three calls build on each other: the set of missing plugins and the
 * registered contributions belong to their modules and last from one call to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { contributionPoints } from "./contributions.ts";
import { askSchedulerOfPlugin } from "./plugin_schedulers.ts";

vi.mock("./installed_plugins.ts", () => ({ getInstalledPlugins: () => ({ p: { enabled: true } }) }));

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a plugin whose page can't load is waited for once, and asked again as soon as it is there", async () => {
  const request = { scheduler: { pluginId: "p" }, history: [], cardId: "c", zibId: "z" } as never;
  const waited = async () => {
    const start = Date.now();
    const asked = askSchedulerOfPlugin(request).then(
      (result) => [result?.nextDate, Date.now() - start],
      () => ["no date", Date.now() - start],
    );
    // The question is begun but not awaited before this, since its timeout fires only when the
    // fake clock is moved on.
    await vi.runAllTimersAsync();
    return asked;
  };
  expect(await waited()).toEqual(["no date", 5000]);
  expect(await waited()).toEqual(["no date", 0]);
  const widgetInstance = { call: async () => ({ nextDate: 77 }) };
  contributionPoints.Scheduler.register({ id: "scheduler", pluginId: "p", widgetInstance } as never);
  expect(await waited()).toEqual([77, 0]);
});
