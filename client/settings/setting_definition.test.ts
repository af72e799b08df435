/*
 * Runs settings against a real test server, from a single value up to several windows that write
 * at once. Each test opens its own storage, which stands for one thread, and opening another plays
 * a restart or a further window. The server is shared by all tests, so what one stored is still
 * there for the next, and the tests use different keys.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import { NEW_DATABASE_FILE } from "#libs/shared/sqlite_wire.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
  // Node has no lock that would keep several threads from making the same tables at once.
  await (await openStorage(server)).storesLoadState.waitUntilLoaded();
});
afterAll(() => server.stop());

/** The settings as one thread has them after its start. */
async function openSettings(role?: Parameters<typeof openStorage>[1]) {
  const storage = await openStorage(server, role);
  // Imported here and not at the top of the file, where a single import would give all the threads
  // the same module.
  const { createNestedSetting, createSetting } = await import("./setting_definition.ts");
  return { ...storage, createNestedSetting, createSetting };
}

test("a value is read back at once, woken readers see it, and it is there after a restart", async () => {
  const storage = await openSettings();
  const theme = storage.createSetting<string | null>({ key: "theme", syncType: "Local", defaultValue: "light" });
  const seen: (string | null)[] = [];
  storage.Tracker.autorun(() => void seen.push(theme.get()), "test");
  // Nothing is stored yet, so the reader falls back to a default, and the one passed with the call
  // wins over the declared one.
  expect(theme.getObject()).toBeUndefined();
  expect(theme.get({ default: "dim" })).toBe("dim");

  // Neither write is awaited. The first shows at once, while the function waits its turn and then
  // gets "dark", which makes "darker".
  const written = [theme.set("dark"), theme.set((current) => `${current}er`)];
  expect(theme.get()).toBe("dark");
  await Promise.all(written);
  expect(theme.get()).toBe("darker");
  storage.Tracker.flush();
  expect(seen[0]).toBe("light");
  // Just the first and last values are checked, since a reader may be woken once for several
  // changes.
  expect(seen.at(-1)).toBe("darker");

  // A value that equals the default is stored all the same: upgrades ask whether the user ever chose.
  await theme.set("light");
  expect(theme.getObject()).toMatchObject({ key: "theme", value: "light" });
  await theme.set(null);
  await storage.flush();
  // Null is a value of its own: it stays in the one document that all the writes above went to.
  expect(await server.query("kessaro-browser", "SELECT doc FROM local_stored_data")).toHaveLength(1);

  const restarted = await openSettings();
  const again = restarted.createSetting<string | null>({ key: "theme", syncType: "Local", defaultValue: "light" });
  // Until the stored value has been fetched the default is read. Fetching it from the database
  // also updates what later plain reads return.
  expect(again.get()).toBe("light");
  expect(await again.getFromDb()).toBeNull();
  expect(again.get()).toBeNull();
});

test("each knowledge base, the account and the device keep values of their own under one key", async () => {
  const folder = path.join(server.homeFolder, "kessaro/kessaro-local-b");
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, NEW_DATABASE_FILE), "");
  const { createSetting } = await openSettings();
  const inKnowledgeBase = createSetting<number>({ key: "goal", syncType: "SyncKB", defaultValue: 30 });
  const ofAccount = createSetting<number>({ key: "goal", syncType: "Sync", defaultValue: 1 });
  await inKnowledgeBase.set(50, { owner: "local-b" });
  // Without an owner the current knowledge base is read. It has no goal of its own, hence the
  // default 30 beside the 50 of the other one.
  expect([inKnowledgeBase.get(), inKnowledgeBase.get({ owner: "local-b" }), ofAccount.get()]).toEqual([30, 50, 1]);
});

test("a value that fails the check is not written, and reads as the default where another has stored it", async () => {
  const { createSetting } = await openSettings();
  const hour = createSetting<number>({ key: "hour", syncType: "Sync", defaultValue: 4, validateFn: (h) => h < 24 });
  // 24 is not below 24, so the write is dropped, yet the promise resolves without an error.
  await hour.set(24);
  expect(hour.getObject()).toBeUndefined();
  // A second handle on the same key has no check and does store 24, as another writer might.
  await createSetting<number>({ key: "hour", syncType: "Sync" }).set(24);
  expect(hour.get()).toBe(4);
  expect(hour.get({ default: 5 })).toBe(5);
});

test("a failed write gives the old value back", async () => {
  const { createSetting } = await openSettings();
  const setting = createSetting<number>({ key: "failing", syncType: "Sync", defaultValue: 0 });
  await setting.set(1);
  // The first write made the document, so the next one is an update, and that single call is made
  // to fail.
  vi.spyOn(setting.getCollection(), "update").mockRejectedValueOnce(new Error("closed"));
  await expect(setting.set(2)).rejects.toThrow("closed");
  expect(setting.get()).toBe(1);
});

test("two windows that count different days of one setting lose none, and neither do two calls of one window", async () => {
  const worker = await openSettings({ ownsLocalStore: true, hasOtherThreads: true });
  const collectionOf = (storage: typeof worker) => storage.getSettingsCollection("SyncKB") as ClientCollection;
  await collectionOf(worker).waitUntilReactiveStoreLoaded();
  const a = await openSettings({ ownsLocalStore: false, hasOtherThreads: true });
  const b = await openSettings({ ownsLocalStore: false, hasOtherThreads: true });
  const counters = [a, b].map((storage) =>
    storage.createNestedSetting<number>({ key: "actions", syncType: "SyncKB", defaultValue: 0 }),
  );
  // Plays the messages between threads: the worker takes in what each window changed, then sends
  // the merged result back to both. It is cloned so that the windows share no objects.
  const settle = async () => {
    for (const [i, storage] of [a, b].entries()) {
      // A window that wrote nothing in this round may have nothing to hand over.
      const made = collectionOf(storage).takeMadeChanges(`${i}`);
      if (made) await collectionOf(worker).applyMadeChanges(made);
    }
    const merged = collectionOf(worker).takeMergedChanges()!;
    for (const storage of [a, b]) await collectionOf(storage).applyMergedChanges(structuredClone(merged));
  };
  // The count is undefined at a path nobody has written, and counting then starts from 0.
  const addOne = (count = 0) => count + 1;

  expect(counters[0].getNested("Mon.pc")).toBeUndefined();
  // Nothing is stored yet, so each window makes a document of its own.
  await Promise.all([counters[0].setNested("Mon.pc", addOne), counters[1].setNested("Sun.pc", addOne)]);
  await settle();
  // Two calls of one window without waiting in between: the second must build on the first, taking
  // Monday from 1 to 3.
  await Promise.all([counters[0].setNested("Mon.pc", addOne), counters[0].setNested("Mon.pc", addOne)]);
  await settle();
  await Promise.all([counters[0].setNested("Mon.pc", addOne), counters[1].setNested("Tue.pc", addOne)]);
  await settle();
  // Monday gets 1, then 2, then 1, which makes 4. Sunday and Tuesday are counted once each by the
  // other window, and both windows must end with the same record.
  const all = { "Sun.pc": { v: 1 }, "Mon.pc": { v: 4 }, "Tue.pc": { v: 1 } };
  for (const counter of counters) expect(counter.getNestedDict()).toEqual(all);
});
