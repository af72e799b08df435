import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openDevice } from "./device.ts";
import { TestBackend, type Trouble } from "./test_backend.ts";

type Device = Awaited<ReturnType<typeof openDevice>>;

/** A longer run: KESSARO_TEST_KILLS=100 */
const CRASHES = Number(process.env.KESSARO_TEST_KILLS ?? 4);

let backend: TestBackend;
let servers: TestServer[];
const devices: Device[] = [];
beforeAll(async () => {
  servers = [await TestServer.start(), await TestServer.start()];
});
afterAll(async () => {
  for (const server of servers ?? []) await server.stop();
});
beforeEach(async () => {
  backend = await TestBackend.start();
});
afterEach(async () => {
  for (const device of devices.splice(0)) device.kill();
  await backend.stop();
  vi.restoreAllMocks();
});

async function open(number: 0 | 1): Promise<Device> {
  const device = await openDevice(servers[number], backend);
  devices.push(device);
  return device;
}

/** What all devices must have in common. Fields that are absent and those that were cleared read alike. */
async function rows(number: 0 | 1, table: string): Promise<StoredDocument[]> {
  const stored = await servers[number].query("kessaro-userA", `SELECT doc FROM ${table} ORDER BY _id`);
  const ownFields = new Set(["x", "y", "o", "p", "z"]);
  return stored.map(({ doc }) =>
    JSON.parse(doc as string, (key, value) => (ownFields.has(key) ? undefined : (value ?? undefined))),
  );
}

test("what one device writes arrives at the other; of edits to one note both stay", async () => {
  const [here, there] = [await open(0), await open(1)];
  const [mine, theirs] = [here.notes("both"), there.notes("both")];
  await mine.insert({ _id: "a", title: "one", parent: "p" });
  await mine.insert({ _id: "gone", title: "two" });
  await here.sync.syncAll("test");
  await there.sync.syncAll("test");
  expect(await theirs.findOneAsync("a")).toMatchObject({ title: "one", parent: "p" });

  await mine.update("a", { $set: { title: "changed" } });
  await mine.remove("gone");
  await theirs.update("a", { $set: { parent: "q" } });
  await theirs.insert({ _id: "b", title: "three" });
  for (const device of [here, there, here]) await device.sync.syncAll("test");
  expect(await rows(0, "both")).toMatchObject([
    { _id: "a", title: "changed", parent: "q" },
    { _id: "b", title: "three" },
  ]);
  expect(await rows(1, "both")).toEqual(await rows(0, "both"));
});

test("whatever two devices write while one of them is offline, both end with equal rows", async () => {
  const table = "random";
  const [here, there] = [await open(0), await open(1)];
  const random = (count: number) => Math.floor(Math.random() * count);
  const edit = async (device: Device, notes: ReturnType<Device["notes"]>) => {
    const _id = `note${random(15)}`;
    const exists = await notes.findOneAsync(_id);
    if (!exists) await notes.insert({ _id, title: `new ${random(100)}` });
    else if (random(4) === 0) await notes.remove(_id);
    else await notes.update(_id, { $set: { [["title", "parent", "map.a", "map.b"][random(4)]]: `${random(100)}` } });
    if (random(5) === 0) await device.flush();
  };
  const [mine, theirs] = [here, there].map((device) => device.notes(table, { schema: { map: { isNested: true } } }));
  for (let round = 0; round < 8; round++) {
    for (let count = 0; count < 20; count++) await Promise.all([edit(here, mine), edit(there, theirs)]);
    // `there` comes online now and then only.
    await here.sync.syncAll("test");
    if (round % 3 === 2) await Promise.all([there.sync.syncAll("test"), edit(there, theirs), edit(here, mine)]);
  }
  for (const device of [here, there, here]) await device.sync.syncAll("test");
  expect(await rows(0, table)).not.toEqual([]);
  expect(await rows(1, table)).toEqual(await rows(0, table));
});

test.each<Trouble>(["throttle", "refuse", "silence", "loseAnswer", "silenceAfter"])(
  "an exchange that ends with %s loses nothing and doubles nothing",
  async (trouble) => {
    const table = `trouble_${trouble}`;
    const [here, there] = [await open(0), await open(1)];
    const [mine, theirs] = [here.notes(table), there.notes(table)];
    await mine.insert({ _id: "a", reviews: [1] });
    for (const device of [here, there]) await device.sync.syncAll("test");

    let isOver = false;
    backend.trouble = ({ sent }) => (sent > 0 && !isOver ? trouble : undefined);
    await mine.update("a", { $set: { reviews: [1, 2] } });
    await mine.insert({ _id: "b", reviews: [3] });
    const synced = here.sync.syncAll("test");
    await vi.waitFor(() => expect(backend.requests.length).toBeGreaterThan(4));
    await mine.update("a", { $set: { reviews: [1, 2, 4] } });
    isOver = true;
    // As when the user comes back to the window: nothing waits any longer.
    await new Promise((resolve) => setTimeout(resolve, 300));
    here.sync.restartSync("focus");
    await synced;
    await here.sync.syncAll("test");
    await there.sync.syncAll("test");
    expect(await theirs.findManyAsync(["a", "b"])).toMatchObject([{ reviews: [1, 2, 4] }, { reviews: [3] }]);
    expect(await rows(1, table)).toEqual(await rows(0, table));
  },
);

test("edits and removals made offline leave after a restart, also those of notes that are not in memory", async () => {
  const table = "offline";
  let here = await open(0);
  let notes = here.notes(table);
  await Promise.all(["a", "b", "c"].map((_id) => notes.insert({ _id, grade: 0 })));
  await here.sync.syncAll("test");

  await backend.goAway();
  await notes.update("a", { $set: { grade: 4 } });
  await notes.remove("b");
  await here.flush();
  here.kill();
  here = await open(0);
  notes = here.notes(table);
  await backend.comeBack();
  expect(await here.sync.haveUnsyncedInformation("userA")).toBe(true);
  await here.sync.syncAll("test");
  expect(await here.sync.haveUnsyncedInformation("userA")).toBe(false);

  const there = await open(1);
  const theirs = there.notes(table);
  await there.sync.syncAll("test");
  expect(await theirs.findManyAsync(["a", "b", "c"])).toMatchObject([{ grade: 4 }, { grade: 0 }]);
  expect(notes.findOne("b")).toBeUndefined();
});

test(
  "a large download goes on after crashes: what is staged goes in first, and everything arrives once",
  async () => {
    const table = "download";
    const [here, there] = [await open(0), 1 as const];
    const notes = here.notes(table);
    await Promise.all(
      Array.from({ length: 3000 }, (_, count) => notes.insert({ _id: `${count}`, text: "x".repeat(200) })),
    );
    await here.sync.syncAll("test");

    backend.largestBatch = 700;
    let crashes = 0;
    for (; ; crashes++) {
      const device = await open(there);
      const theirs = device.notes(table);
      await theirs.hasInitialized.waitUntilTrue();
      const crash = new Promise<false>((resolve) =>
        setTimeout(() => resolve(false), crashes < CRASHES ? Math.random() * 600 : 30_000),
      );
      const isDone = await Promise.race([device.sync.syncAll("test").then(() => true), crash]);
      // The first exchange counts as finished only when everything is in the database.
      if (theirs.isNotDoingFirstSync()) expect(await rows(there, table)).toHaveLength(3000);
      if (isDone) break;
      device.kill();
      await servers[there].restart();
    }
    expect(crashes).toBeGreaterThan(0);
    expect(await rows(there, table)).toEqual(await rows(0, table));
    expect(await servers[there].query("kessaro-userA", `SELECT _id FROM staged_${table}`)).toEqual([]);
  },
  60_000 + CRASHES * 5000,
);

test("after the clock was set back, edits are sent once it has caught up", async () => {
  const here = await open(0);
  const notes = here.notes("clock");
  await notes.insert({ _id: "a", text: "before" });
  await here.sync.syncAll("test");
  const now = vi.spyOn(Date, "now");
  now.mockImplementation(() => performance.timeOrigin + performance.now() - 3_600_000);
  await notes.update("a", { $set: { text: "in the past" } });
  now.mockRestore();
  await new Promise((resolve) => setTimeout(resolve, 5));
  await here.sync.syncAll("test");
  expect(backend.documentsOf("userA", "clock").storedById.get("a")?.state.doc.text).toBe("in the past");
});

test("once the first exchange is over, an edit leaves about two seconds after it was made, and wakes other devices", async () => {
  const [here, there] = [await open(0), await open(1)];
  const [mine, theirs] = [here.notes("soon"), there.notes("soon")];
  for (const device of [here, there]) await device.sync.syncAll("test");
  await mine.insert({ _id: "a", text: "typed" });
  await vi.waitFor(() => expect(theirs.findOne("a")).toMatchObject({ text: "typed" }), { timeout: 6000 });
});

test("an edit that is made during a long first exchange follows soon", async () => {
  const here = await open(0);
  const notes = here.notes("meanwhile");
  await notes.insert({ _id: "a", text: "first" });
  let hasRefused = false;
  backend.trouble = ({ sent }) => {
    if (sent === 0 || hasRefused) return undefined;
    hasRefused = true;
    void notes.update("a", { $set: { text: "second" } });
    return "refuse";
  };
  // It begins by itself as soon as there is a connection, and once more after ten seconds.
  const sentText = () => backend.documentsOf("userA", "meanwhile").storedById.get("a")?.state.doc.text;
  await vi.waitFor(() => expect(sentText()).toBe("second"), { timeout: 8000 });
});
