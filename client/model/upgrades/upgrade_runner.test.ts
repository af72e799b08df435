import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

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
  const { GLOBAL_UPGRADE_VERSION } = await import("./global_upgrades.ts");
  const isDone = (version: number) => UserDataStore.hasRunGlobalMigrationUpToVersion(version).get({ owner: "userA" });
  return { ...model, ...runner, isDone, newest: GLOBAL_UPGRADE_VERSION };
}

test("steps run once each, a failed one again at the next start, and none for notes of this version", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const ran: number[] = [];
  let fails = true;
  const step = (number: number) => ({
    name: `step ${number}`,
    action: async () => {
      if (number === 20 && fails) throw new Error("no");
      ran.push(number);
    },
  });
  const upgrades = new Map([19, 20, 126].map((number) => [number, step(number)]));

  const first = await openApplication();
  const old = await first.createZib("userA", { v: 4 });
  await first.flush();
  await first.runUpgradeMigration("userA", upgrades);
  await first.waitUntilHasFinishedUpgradeChecks();
  expect([ran, first.isDone(19), first.isDone(20), first.isDone(first.newest)]).toEqual([[19], true, false, false]);
  await first.flush();

  fails = false;
  const second = await openApplication();
  await second.runUpgradeMigration("userA", upgrades);
  expect([ran, second.isDone(second.newest)]).toEqual([[19, 20, 126], true]);

  const third = await openApplication();
  await third.runUpgradeMigration("other", upgrades);
  expect([ran.length, old.v]).toEqual([3, 4]);
});
