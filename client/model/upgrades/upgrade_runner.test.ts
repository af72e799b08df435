/*
 * Tests which upgrade steps run for knowledge bases of different age, and what is marked as done
 * afterwards. One test server serves the whole file, and the tests keep apart by using owners of
 * their own. The first test passes made-up steps to the runner, the second lets it use its own
 * path for a device that lags behind, and the last only compares numbers.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

// Without a backend address the runner returns before it looks for older notes of this device, and
// the second test would have nothing to see.
vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("steps run once each, a failed one again at the next start, and only newer ones for notes of an earlier version", async () => {
  const { createZib, flush } = await openModel(server);
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { runUpgradeMigration } = await import("./upgrade_runner.ts");
  vi.spyOn(console, "error").mockImplementation(() => {});
  const ran: number[] = [];
  let fails = true;
  const step = (number: number) => ({
    name: `step ${number}`,
    action: async () => {
      // Throws before the push, so `ran` holds completed steps only.
      if (number === 20 && fails) throw new Error("no");
      ran.push(number);
    },
  });
  const upgrades = new Map([19, 20, 49, 131].map((number) => [number, step(number)]));
  const start = async (owner: string) => {
    await runUpgradeMigration(owner, upgrades);
    const isDone = (version: number) => UserDataStore.hasRunGlobalMigrationUpToVersion(version).get({ owner });
    return [19, 20, 49, 131].filter(isDone);
  };

  await createZib("userA", { v: 4 });
  await flush();
  // The record with `v: 4` makes this an old knowledge base. Step 20 ends the run, so 49 and 131
  // are not tried and only 19 is marked.
  expect(await start("userA")).toEqual([19]);
  fails = false;
  expect(await start("userA")).toEqual([19, 20, 49, 131]);
  // No records and no marks: it counts as new, gets the newest mark alone and runs nothing, as
  // `ran` shows below.
  expect(await start("other")).toEqual([131]);
  expect(ran).toEqual([19, 20, 49, 131]);

  // A version that knew no newer step made this one.
  await UserDataStore.hasRunGlobalMigrationUpToVersion(126).set(true, { owner: "made earlier" });
  // The mark 126 stands for the version that made it. Steps 19, 20 and 49 lie below that and are
  // skipped without a mark.
  expect(await start("made earlier")).toEqual([131]);
  expect(ran).toEqual([19, 20, 49, 131, 131]);
});

test("what a device has written with an earlier version is brought up to date where another one has done the steps", async () => {
  const { createZib, flush } = await openModel(server);
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { GLOBAL_UPGRADE_VERSION, runUpgradeMigration } = await import("./upgrade_runner.ts");
  const todo = await createZib("userB", { rcrt: "t" });
  const tagged = { type_parents: { [todo._id]: { t: true } }, crt: { t: { s: { s: "Finished" } } } };
  const zib = await createZib("userB", { v: 4, ...tagged });
  await flush();
  // Stands in for another device that has done the steps. The runner then only checks for older
  // records here and finds the one with `v: 4`.
  await UserDataStore.hasRunGlobalMigrationUpToVersion(GLOBAL_UPGRADE_VERSION).set(true, { owner: "userB" });
  await runUpgradeMigration("userB");
  expect(zib.getTodoStatus()).toBe("Finished");
});

test("the newest step is the one that says that all are done", async () => {
  const { globalUpgrades } = await import("./global_upgrades.ts");
  const { GLOBAL_UPGRADE_VERSION } = await import("./upgrade_runner.ts");
  expect([...globalUpgrades.keys()].at(-1)).toBe(GLOBAL_UPGRADE_VERSION);
});
