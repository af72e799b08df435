import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";
import { LATER } from "./upgrade_step.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

async function openApplication() {
  const model = await openModel(server);
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const runner = await import("./upgrade_runner.ts");
  const isDone = (version: number) => UserDataStore.hasRunGlobalMigrationUpToVersion(version).get({ owner: "userA" });
  return { ...model, ...runner, isDone };
}

test("steps run once each, a failed one again at the next start, and none for notes of this version", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const ran: number[] = [];
  let fails = true;
  let outcome: unknown = LATER;
  const step = (number: number) => ({
    name: `step ${number}`,
    action: async () => {
      if (number === 20 && fails) throw new Error("no");
      ran.push(number);
      return number === 49 ? outcome : undefined;
    },
  });
  const upgrades = new Map([19, 20, 49, 126].map((number) => [number, step(number)]));
  const start = async () => {
    const application = await openApplication();
    await application.runUpgradeMigration("userA", upgrades);
    await application.waitUntilHasFinishedUpgradeChecks();
    await application.flush();
    return [19, 20, 49, 126].map(application.isDone);
  };

  const first = await openApplication();
  await first.createZib("userA", { v: 4 });
  await first.flush();
  expect(await start()).toEqual([true, false, false, false]);
  fails = false;
  // What waits for a later version keeps the whole from being done.
  expect(await start()).toEqual([true, true, false, false]);
  outcome = undefined;
  expect(await start()).toEqual([true, true, true, true]);
  expect(ran).toEqual([19, 20, 49, 126, 49, 126]);

  await (await openApplication()).runUpgradeMigration("other", upgrades);
  expect(ran.length).toBe(6);
});

test("the newest step is the one that says that all are done", async () => {
  const { globalUpgrades } = await import("./global_upgrades.ts");
  const { GLOBAL_UPGRADE_VERSION } = await import("./upgrade_runner.ts");
  expect([...globalUpgrades.keys()].at(-1)).toBe(GLOBAL_UPGRADE_VERSION);
});
