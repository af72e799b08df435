/*
 * Runs two devices, each with its own SQLite server, against one test backend, and checks that
 * both end with the same notes despite lost answers, crashes, wrong clocks and edits made during
 * an exchange. A test opens devices with `open`, writes through their collections, calls `syncAll`
 * and compares the rows of the servers or the documents of the backend. The servers outlive a test
 * but the backend does not, so a test needs a table name or an owner that no other test uses.
 * Troubles are set on the shared `backend`, and spies on globals last until `afterEach`.
 */
import "fake-indexeddb/auto";
import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { withUnheardAnswers } from "#client/cards/card/unheard_answers.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TakenChanges } from "#client/storage/documents/made_changes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openDevice } from "./device.ts";
import { TestBackend, type Trouble } from "./test_backend.ts";

type Device = Awaited<ReturnType<typeof openDevice>>;

/** `npm run test:kills` has many more. */
const CRASHES = Number(process.env.KESSARO_TEST_KILLS ?? 4);

let backend: TestBackend;
/**
 * The index stands for the device: opening the same number again is a restart on the same
 * database.
 */
let servers: TestServer[];
const devices: Device[] = [];
beforeAll(async () => {
  servers = [await TestServer.start(), await TestServer.start()];
});
afterAll(async () => {
  // `servers` is still undefined if `beforeAll` failed, and the clean-up must not hide that error
  // with its own.
  for (const server of servers ?? []) await server.stop();
});
beforeEach(async () => {
  backend = await TestBackend.start();
});
afterEach(async () => {
  // `splice(0)` also empties the list, so the next test starts without the devices of this one.
  // They are killed before the backend stops, as they would otherwise go on calling it.
  for (const device of devices.splice(0)) device.kill();
  await backend.stop();
  // Puts back `setTimeout`, `fetch` and `Date.now` too, so a test that fails halfway leaves no spy
  // behind.
  vi.restoreAllMocks();
});

async function open(number: 0 | 1): Promise<Device> {
  const device = await openDevice(servers[number], backend);
  devices.push(device);
  return device;
}

/** Time limits and the waits after failures pass a hundred times as fast. */
function shortenLongWaits(): void {
  // Taken before the spy is set; `sooner` would otherwise call itself without end.
  const { setTimeout } = globalThis;
  // A wait of 10,000 ms becomes 100 ms, while one of 1999 ms stays as it is. `sleep` comes from
  // Node's own module and is not affected.
  const sooner = (run: () => void, milliseconds = 0, ...args: []) =>
    setTimeout(run, milliseconds >= 2000 ? milliseconds / 100 : milliseconds, ...args);
  vi.spyOn(globalThis, "setTimeout").mockImplementation(sooner as typeof setTimeout);
}

/** As many requests later, to the database or the backend, the device is killed: before that one has left, or while it is on its way. */
function crashAfterRequests(device: Device, count: number): Promise<false> {
  const { fetch } = globalThis;
  let requests = 0;
  return new Promise((resolve) => {
    // The count may be a fraction: with 3.4 three requests pass and the fourth is the crash. The
    // spy goes first, so that requests made from then on are real again. In half of the cases the
    // fatal request is still sent, so the other side may act on it although nobody hears the
    // answer. The promise given back never settles, so the code that waits for it in the dead
    // device does not go on.
    const spy = vi.spyOn(globalThis, "fetch").mockImplementation((...request) => {
      if (++requests < count) return fetch(...request);
      spy.mockRestore();
      device.kill();
      resolve(false);
      if (Math.random() < 0.5) fetch(...request).catch(() => {});
      return new Promise(() => {});
    });
  });
}

const onBackend = (table: string, id: string) => backend.documentsOf("userA", table).storedById.get(id)?.state;

/** What all devices must have in common. Fields that are absent and those that were cleared read alike. */
async function rows(number: 0 | 1, table: string): Promise<StoredDocument[]> {
  const stored = await servers[number].query("kessaro-userA", `SELECT doc FROM ${table} ORDER BY _id`);
  // The reviver sees keys at any depth, so a nested field with one of these names is left out of
  // the comparison as well. Null becomes undefined, which makes `JSON.parse` drop the key.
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
  await here.syncAll();
  await there.syncAll();
  expect(await theirs.findOneAsync("a")).toMatchObject({ title: "one", parent: "p" });

  await mine.update("a", { $set: { title: "changed" } });
  await mine.remove("gone");
  await theirs.update("a", { $set: { parent: "q" } });
  await theirs.insert({ _id: "b", title: "three" });
  // The first device goes twice: its first turn sends its own edits, but those of the second
  // device reach the backend only in the turn after that.
  for (const device of [here, there, here]) await device.syncAll();
  expect(await rows(0, "both")).toMatchObject([
    { _id: "a", title: "changed", parent: "q" },
    { _id: "b", title: "three" },
  ]);
  expect(await rows(1, "both")).toEqual(await rows(0, "both"));
});

test("two devices that practise a card without hearing of each other keep the answers of both, and what one takes back is gone", async () => {
  const [here, there] = [await open(0), await open(1)];
  // Each device writes the whole list `h`, so taking the later write alone would lose an answer:
  // [1, 2] and [1, 3] have to become [1, 2, 3].
  const options = { schema: { h: { updateTimeField: "h,u" } }, keepOwn: withUnheardAnswers };
  const [mine, theirs] = [here.notes("answers", options), there.notes("answers", options)];
  const give = (notes: typeof mine, ...dates: number[]) =>
    notes.update("card", { $set: { h: dates.map((date) => ({ date })) } });
  const exchange = async () => {
    for (const device of [here, there, here, there]) {
      // Lets the millisecond clock move on, so that an exchange does not fall into the same moment
      // as the write before it.
      await sleep(2);
      await device.syncAll();
    }
    const histories = await Promise.all([0, 1].map((number) => rows(number as 0 | 1, "answers")));
    return histories.map(([card]) => card!.h.map(({ date }: { date: number }) => date));
  };
  await mine.insert({ _id: "card", h: [{ date: 1 }] });
  await exchange();
  await give(mine, 1, 2);
  await give(theirs, 1, 3);
  expect(await exchange()).toEqual([
    [1, 2, 3],
    [1, 2, 3],
  ]);
  // This device has already heard of answer 3, so leaving it out means taking it back. The other
  // device still holds 3 and must not bring it back.
  await give(theirs, 1, 2);
  expect(await exchange()).toEqual([
    [1, 2],
    [1, 2],
  ]);
});

test("whatever two devices write while one of them is offline, both end with equal rows", async () => {
  const table = "random";
  const [here, there] = [await open(0), await open(1)];
  const random = (count: number) => Math.floor(Math.random() * count);
  const edit = async (device: Device, notes: ReturnType<Device["notes"]>) => {
    // Fifteen ids for two devices make it likely that both touch the same note.
    const _id = `note${random(15)}`;
    const exists = await notes.findOneAsync(_id);
    if (!exists) await notes.insert({ _id, title: `new ${random(100)}` });
    else if (random(4) === 0) await notes.remove(_id);
    else await notes.update(_id, { $set: { [["title", "parent", "map.a", "map.b"][random(4)]]: `${random(100)}` } });
    // Now and then what was written is flushed early, so that exchanges meet edits in different
    // states of being stored.
    if (random(5) === 0) await device.flush();
  };
  const [mine, theirs] = [here, there].map((device) => device.notes(table, { schema: { map: { isNested: true } } }));
  for (let round = 0; round < 8; round++) {
    for (let count = 0; count < 20; count++) await Promise.all([edit(here, mine), edit(there, theirs)]);
    // `there` comes online now and then only.
    await here.syncAll();
    // True in rounds 2 and 5, so `there` has sixty rounds of edits behind it at its first
    // exchange. One more edit on each device runs at the same time as that exchange.
    if (round % 3 === 2) await Promise.all([there.syncAll(), edit(there, theirs), edit(here, mine)]);
  }
  for (const device of [here, there, here]) await device.syncAll();
  // Two empty tables would be equal too, and the comparison below would then prove nothing.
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
    for (const device of [here, there]) await device.syncAll();

    shortenLongWaits();
    let troubles = 0;
    // Requests that carry no documents pass and are not counted. The first that carries some meets
    // the trouble, and the repeated ones get through.
    backend.trouble = ({ sent }) => (sent > 0 && troubles++ === 0 ? trouble : undefined);
    await mine.update("a", { $set: { reviews: [1, 2] } });
    await mine.insert({ _id: "b", reviews: [3] });
    const synced = here.syncAll();
    // The next edit has to fall between the upload's arrival at the backend and the end of the
    // exchange. Without this wait it could go out with the first upload, and the case would not be
    // tested.
    await vi.waitFor(() => expect(troubles).toBeGreaterThan(0));
    await mine.update("a", { $set: { reviews: [1, 2, 4] } });
    await synced;
    // The edit made meanwhile may have missed the exchange that was under way, so a second one
    // takes it along.
    await here.syncAll();
    await there.syncAll();
    expect(await theirs.findManyAsync(["a", "b"])).toMatchObject([{ reviews: [1, 2, 4] }, { reviews: [3] }]);
    expect(await rows(1, table)).toEqual(await rows(0, table));
  },
);

test("on a bad line, a text counts as another device's only when it is, and then it is heard of", async () => {
  const unheard: unknown[] = [];
  const options = {
    sharedTexts: ["title"],
    // `splice(0)` takes the texts out of `taken` as it reads them, so none is noted here twice.
    settleReceived: async (_: unknown, taken: TakenChanges) => {
      unheard.push(...(taken.unheardTexts?.splice(0) ?? []).map(({ text }) => text));
      return [];
    },
  };
  let here = await open(0);
  const there = await open(1);
  let mine = here.notes("texts", options);
  const theirs = there.notes("texts", options);
  await mine.insert({ _id: "a", title: "0" });
  for (const device of [here, there]) await device.syncAll();

  shortenLongWaits();
  // Chosen by `i % 5`: round 1 has "silenceAfter", round 3 no trouble, and rounds 4 and 5 both
  // "loseAnswer". Over twenty rounds each place in the list comes up four times.
  const troubles: (Trouble | undefined)[] = ["loseAnswer", "silenceAfter", "refuse", undefined, "loseAnswer"];
  for (let i = 1; i <= 20; i++) {
    let isAsked = false;
    backend.trouble = ({ sent }) => {
      // Only the first upload of a round is disturbed, so that `synced` can finish by a later
      // attempt.
      if (sent === 0 || isAsked) return undefined;
      isAsked = true;
      return troubles[i % troubles.length];
    };
    await mine.update("a", { $set: { title: `${i}` } });
    const synced = here.syncAll();
    await vi.waitFor(() => expect(isAsked).toBe(true));
    // Written while the text before it is on its way. If that older text comes back from the
    // backend, it is this device's own and must not be reported as unheard.
    await mine.update("a", { $set: { title: `${i}, corrected` } });
    await synced;
  }
  await here.syncAll();
  let isTaken = false;
  // Unlike in the loop, each upload meets the trouble until the handler is replaced after the
  // kill, so this exchange cannot end well before the crash.
  backend.trouble = ({ sent }) => {
    isTaken ||= sent > 0;
    return sent > 0 ? "silenceAfter" : undefined;
  };
  await mine.update("a", { $set: { title: "clos" } });
  here.syncAll().catch(() => {});
  await vi.waitFor(() => expect(isTaken).toBe(true));
  await mine.update("a", { $set: { title: "closed meanwhile" } });
  // The correction has to be in the database before the kill. The restarted device knows only what
  // is stored there, and still has to recognise its own earlier text.
  await here.flush();
  here.kill();
  backend.trouble = () => undefined;
  here = await open(0);
  mine = here.notes("texts", options);
  await here.syncAll();
  expect(unheard).toEqual([]);

  await there.syncAll();
  await theirs.update("a", { $set: { title: "theirs" } });
  // Makes "mine" the later of the two edits, so that "theirs" is the text that would vanish
  // unheard.
  await sleep(2);
  await mine.update("a", { $set: { title: "mine" } });
  backend.trouble = ({ sent }) => {
    if (sent === 0) return undefined;
    // The handler removes itself first, so the repeated upload is not refused. In between, the
    // other device's note is put on the backend, and the upload that follows meets a text this
    // device has never seen.
    backend.trouble = () => undefined;
    backend.takeFromOtherDevice("userA", "texts", [theirs.findOneRaw("a")!]);
    return "refuse";
  };
  await here.syncAll();
  expect(unheard).toEqual(["theirs"]);
});

test("after a time-out half as much is sent, and uploads that stop among edits of one moment miss none", async () => {
  const here = await open(0);
  const notes = here.notes("halves");
  await here.syncAll();
  // Holds the clock still, so that all seven notes are made in the same millisecond.
  const moment = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 1);
  for (const _id of "abcdefg") await notes.insert({ _id });
  moment.mockRestore();
  // The true clock has to pass the moment set above, which lay one millisecond ahead, before the
  // notes are due to be sent.
  await sleep(5);
  shortenLongWaits();
  const uploads: number[] = [];
  // `push` gives the new length, so it is 1 for the first upload alone, and only that one gets no
  // answer.
  backend.trouble = ({ sent }) => (sent > 0 && uploads.push(sent) === 1 ? "silence" : undefined);
  await here.syncAll();
  // Half of seven is rounded up to four. The three left over have the same time as the four sent,
  // so going on from a time alone would skip them.
  expect(uploads.slice(0, 2)).toEqual([7, 4]);
  expect([...backend.documentsOf("userA", "halves").storedById.keys()].join("")).toBe("abcdefg");
});

test("edits and removals made offline leave after a restart, also those of notes that are not in memory", async () => {
  const table = "offline";
  let here = await open(0);
  let notes = here.notes(table);
  await Promise.all(["a", "b", "c"].map((_id) => notes.insert({ _id, grade: 0 })));
  await here.syncAll();

  await backend.goAway();
  await notes.update("a", { $set: { grade: 4 } });
  await notes.remove("b");
  // The edit and the removal must be stored before the kill, as the next start has nothing but the
  // database to find them in.
  await here.flush();
  here.kill();
  here = await open(0);
  notes = here.notes(table);
  await backend.comeBack();
  // Asked before the new device has exchanged anything, so the answer rests on what was stored
  // before the restart.
  expect(await here.haveUnsynced()).toBe(true);
  await here.syncAll();
  expect(await here.haveUnsynced()).toBe(false);

  const there = await open(1);
  const theirs = there.notes(table);
  await there.syncAll();
  // Two results for three ids: the removed "b" is left out, and the length of the list is checked
  // too.
  expect(await theirs.findManyAsync(["a", "b", "c"])).toMatchObject([{ grade: 4 }, { grade: 0 }]);
  expect(notes.findOne("b")).toBeUndefined();
});

test(
  "a large download goes on after crashes: what is staged goes in first, and everything arrives once",
  async () => {
    const table = "download";
    // `there` is the number of a server, not a device, since each pass of the loop opens a new
    // device on it.
    const [here, there] = [await open(0), 1 as const];
    const notes = here.notes(table);
    await Promise.all(
      Array.from({ length: 3000 }, (_, count) => notes.insert({ _id: `${count}`, text: "x".repeat(200) })),
    );
    await here.syncAll();

    // 3000 notes at no more than 600 a batch take at least five batches, which leaves room for
    // crashes between them.
    backend.largestBatch = 600;
    let crashes = 0;
    for (; ; crashes++) {
      const device = await open(there);
      const theirs = device.notes(table);
      // Requests made while starting are over by now and do not count towards the crash.
      await theirs.hasInitialized.waitUntilTrue();
      // After the last planned crash the list is empty, so that pass can only end by finishing. If
      // a download finishes before its crash is due, the loop ends early.
      const crash = crashes < CRASHES ? [crashAfterRequests(device, 1 + Math.random() * 25)] : [];
      const isDone = await Promise.race([device.syncAll().then(() => true), ...crash]);
      // A crash that did not come in time must not hit the test's own requests.
      vi.restoreAllMocks();
      // The first exchange counts as finished only when everything is in the database.
      if (theirs.isNotDoingFirstSync()) expect(await rows(there, table)).toHaveLength(3000);
      if (isDone) break;
      await servers[there].restart();
    }
    // A download that was never interrupted would prove nothing, so a setting of 0 crashes fails
    // here.
    expect(crashes).toBeGreaterThan(0);
    expect(await rows(there, table)).toEqual(await rows(0, table));
    // Staged rows have to be gone once they are in the real table.
    expect(await servers[there].query("kessaro-userA", `SELECT _id FROM staged_${table}`)).toEqual([]);
  },
  60_000 + CRASHES * 5000,
);

test("after the clock was set back, edits are sent once it has caught up", async () => {
  const here = await open(0);
  const notes = here.notes("clock");
  await notes.insert({ _id: "a", text: "before" });
  await here.syncAll();
  const now = vi.spyOn(Date, "now");
  // Built on `performance`, as `Date.now` itself is replaced here. The clock keeps running, one
  // hour behind.
  now.mockImplementation(() => performance.timeOrigin + performance.now() - 3_600_000);
  await notes.update("a", { $set: { text: "in the past" } });
  await here.syncAll();
  const { TabSyncedSession } = await import("#client/storage/worker/tab_synced_session.ts");
  // The hour is 3,600,000 ms; the lower bound leaves room for the time the test itself takes.
  expect(TabSyncedSession.syncDataInMemoryTooBig.get()).toBeGreaterThan(3_000_000);
  now.mockRestore();
  await sleep(5);
  await here.syncAll();
  // The edit bears a time before the last upload, and still has to be sent.
  expect(onBackend("clock", "a")?.doc.text).toBe("in the past");
  expect(TabSyncedSession.syncDataInMemoryTooBig.get()).toBeUndefined();
});

test("with a clock that is days behind nothing is exchanged until it is set right", async () => {
  const here = await open(0);
  const notes = here.notes("day");
  backend.takeFromOtherDevice("userA", "day", [{ _id: "a" }]);
  const { TabSyncedSession } = await import("#client/storage/worker/tab_synced_session.ts");
  shortenLongWaits();
  // The backend is moved two days ahead, which to the device looks the same as its own clock being
  // two days behind.
  backend.timeAhead = 2 * 86_400_000;
  const isRefused = TabSyncedSession.futureSyncTimestamps("userA:day");
  // Not awaited, because the exchange is held up until the times agree. The same call has to
  // finish by itself once `timeAhead` is 0 again, and the shortened waits let that happen soon.
  const synced = here.syncAll();
  await vi.waitFor(() => expect(isRefused.get()).toBe(true));
  expect(notes.findOne("a")).toBeUndefined();
  backend.timeAhead = 0;
  await synced;
  expect(notes.findOne("a")).toBeDefined();
  expect(isRefused.get()).toBe(false);
});

test("whoever signs out waits for what is sent, not for all that others have written", async () => {
  const here = await open(0);
  const notes = here.notes("leaving");
  const others = Array.from({ length: 50 }, (_, count) => ({ _id: `other${count}` }));
  backend.takeFromOtherDevice("userA", "leaving", others);
  // With one note a batch, fetching everything would take fifty batches. The limit of ten below
  // shows that the device stopped long before that.
  backend.largestBatch = 1;
  const { TabSyncedSession } = await import("#client/storage/worker/tab_synced_session.ts");
  // Has to be set before the exchange starts, as this is what the test is about.
  TabSyncedSession.loggingOut.set(true);
  await notes.insert({ _id: "last" });
  await here.syncAll();
  expect(onBackend("leaving", "last")).toBeDefined();
  expect(notes.ReactiveStore.numDocs()).toBeLessThan(10);
});

test("an edit is sent although its window hands it over after the upload that should have had it", async () => {
  const here = await open(0);
  const notes = here.notes("late");
  const { p } = await notes.insert({ _id: "a", text: "first" });
  await sleep(2);
  await here.syncAll();
  // The change is stamped one millisecond after the insert, but handed over after the upload. If
  // `p` is 1000, the change bears 1001 while the upload ran at about 1002, so a search for edits
  // later than the last upload would miss it.
  const changed = [{ _id: "a", set: { text: "late", ",u.text": p + 1, p: p + 1, y: p + 1 } }];
  const from = { knowledgeBaseId: "userA", collectionName: "late", clientId: "window", counter: 1 };
  await notes.applyMadeChanges({ ...from, whole: [], changed, removed: [] });
  expect(await here.haveUnsynced()).toBe(true);
  await sleep(2);
  await here.syncAll();
  expect(onBackend("late", "a")?.doc.text).toBe("late");
});

test("a note that is too large holds back nothing once it is removed, and nothing that comes from others", async () => {
  const [here, there] = [await open(0), await open(1)];
  const [mine, theirs] = [here.notes("large"), there.notes("large")];
  vi.spyOn(console, "error").mockImplementation(() => {});
  // Note "b" has 6000 characters and is over the limit even when sent alone, so smaller uploads do
  // not help. "a" and "c" on either side of it would fit.
  backend.trouble = ({ bytes }) => (bytes > 5000 ? "tooLarge" : undefined);
  await here.syncAll();
  for (const [_id, length] of Object.entries({ a: 1, b: 6000, c: 1 }))
    await mine.insert({ _id, text: "x".repeat(length) });
  await sleep(2);
  await expect(here.syncAll()).rejects.toThrow("Single item is too large to sync");
  await theirs.insert({ _id: "d" });
  await sleep(2);
  await there.syncAll();
  // Fails again because "b" is still there; what counts is that "d" has come in all the same.
  await here.syncAll().catch(() => {});
  expect(mine.findOne("d")).toBeDefined();

  await mine.remove("b");
  await sleep(2);
  await here.syncAll();
  await there.syncAll();
  expect((await rows(1, "large")).map(({ _id }) => _id)).toEqual(["a", "c", "d"]);
  expect(await here.haveUnsynced()).toBe(false);
});

test("two devices that write different entries of one setting keep both, and hear of the other's", async () => {
  const [here, there] = [await open(0), await open(1)];
  const settings = [here, there].map((device) => device.getSettingsCollection("SyncKB", "userA"));
  await settings[0].insert({ _id: "counts", key: "counts", value: {} });
  const exchange = async () => {
    await sleep(2);
    for (const device of [here, there, here]) await device.syncAll();
  };
  await exchange();
  const heard = vi.fn();
  // Added after the first exchange, so it can be called only for what the second one brings.
  settings[0].addReceivedSyncUpdateListener(heard);
  // The index is both the name and the value of the entry: the first device writes `device0` with
  // 0, the second `device1` with 1.
  for (const [v, collection] of settings.entries())
    await collection.update("counts", { $set: { [`value.device${v}.v`]: v } });
  await exchange();
  for (const collection of settings) {
    expect(collection.findOne("counts").value).toMatchObject({ device0: { v: 0 }, device1: { v: 1 } });
  }
  expect(heard).toHaveBeenCalled();
});

// The limit lies between 10,000 and 10,001 notes. A count that fails is treated like a large one,
// while a throttled one is asked for again.
test.each<[string, (number | "fails" | "throttled")[], boolean]>([
  ["10,000 notes", [10_000], false],
  ["10,001 notes", [10_001], true],
  ["no answer how many", ["fails"], true],
  ["few notes, told at the second time of asking", ["throttled", 5], false],
])("whether a first download comes as a whole: %s", async (name, answers, isWhole) => {
  // Gives each case an account of its own, such as "10000notes", so that its download really is a
  // first one.
  const userId = name.replace(/\W/g, "");
  shortenLongWaits();
  backend.countNotes = () => answers.shift()!;
  // The download ends without bringing anything, and still the second start must not begin
  // another: one call is expected over both starts.
  const download = vi.fn(async () => "aborted" as const);
  for (let start = 0; start < 2; start++) {
    const device = await openDevice(servers[0], backend, userId);
    devices.push(device);
    const { provide } = await import("#libs/shared/service.ts");
    // Must be in place before the collection is opened and the exchange begins, so that the fake
    // is the one in use.
    provide((await import("#client/storage/sync/needs.ts")).bulkDownloader, { download });
    await device.notes("first", { owner: userId }).hasInitialized.waitUntilTrue();
    await device.syncAll();
    device.kill();
  }
  // Shows that the number was asked for as often as the case lists, and that the second start left
  // no answer unused.
  expect(answers).toEqual([]);
  expect(download).toHaveBeenCalledTimes(Number(isWhole));
});

test("once the first exchange is over, an edit leaves about two seconds after it was made, and wakes other devices", async () => {
  const [here, there] = [await open(0), await open(1)];
  const [mine, theirs] = [here.notes("soon"), there.notes("soon")];
  // From here on no `syncAll` is called: the devices have to send and fetch by themselves, and at
  // full length, as the waits are not shortened.
  for (const device of [here, there]) await device.syncAll();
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
    // Not awaited, since the handler has to answer at once. The edit thus falls within the refused
    // upload, and the limit of eight seconds below is too short for the round that comes after
    // ten.
    void notes.update("a", { $set: { text: "second" } });
    return "refuse";
  };
  // It begins by itself as soon as there is a connection, and once more after ten seconds.
  await vi.waitFor(() => expect(onBackend("meanwhile", "a")?.doc.text).toBe("second"), { timeout: 8000 });
});
