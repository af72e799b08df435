/*
 * Tests what windows and their heavy worker store, with a real database server that the tests also
 * query directly. An edit goes from a window's collection through the worker to the server, and
 * waitUntilChangesAreStored marks the point from which a query must find it. Trouble is made on
 * purpose: the message "die" ends the worker, while page limits, triggers and moved folders make a
 * database refuse its writes. The server lives through all tests and only the browser is reset, so
 * each test uses knowledge bases with names of its own.
 */
import { mkdirSync, renameSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { NEW_DATABASE_FILE } from "#libs/shared/sqlite_wire.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { StorageBrowser } from "./storage_browser.ts";

let server: TestServer;
let browser: StorageBrowser;
beforeAll(async () => {
  server = await TestServer.start();
  // The server brings the port and token that each window is told when it opens.
  browser = await StorageBrowser.start(server);
});
beforeEach(() => browser.reset());
afterAll(async () => {
  await browser?.stop();
  await server?.stop();
});

test("an edit shows in the other windows and stands in the database", async () => {
  const [first, second] = [await browser.openWindow(), await browser.openWindow()];
  await first.evaluate(async () => {
    await storage.notes.lookup("kb1").insert({ _id: "note", text: "hello", count: 1 });
  });
  await second.waitForFunction(() => storage.notes.lookup("kb1").findOne("note")?.text === "hello");
  // The two windows change different fields of one note at the same time. If a change replaced the
  // whole document, either the text or the count would fall back.
  await Promise.all([
    first.evaluate(() => storage.notes.lookup("kb1").update("note", { $set: { text: "bye" } })),
    second.evaluate(() => storage.notes.lookup("kb1").update("note", { $set: { count: 2 } })),
  ]);
  const merged = { text: "bye", count: 2 };
  for (const window of [first, second]) {
    // At first each window may have only its own change, so both wait until they show the two
    // together.
    await window.waitForFunction(() => {
      const { text, count } = storage.notes.lookup("kb1").findOne("note")!;
      return text === "bye" && count === 2;
    });
    await window.evaluate(() => storage.waitUntilChangesAreStored("test"));
  }
  const [{ doc }] = await server.query("kessaro-kb1", "SELECT doc FROM notes");
  expect(JSON.parse(doc as string)).toMatchObject(merged);
});

test("an edit survives that its window, the last one, is closed or reloaded at once", async () => {
  // The empty then drops the result of the insert, which evaluate would otherwise have to carry
  // out of the page.
  const edit = (_id: string) =>
    storage.notes
      .lookup("kb4")
      .insert({ _id })
      .then(() => {});
  const window = await browser.openWindow();
  // Until the heavy worker is there, only the window itself has the edit; the application then keeps it open.
  await window.evaluate(() => storage.notes.lookup("kb4").hasInitialized.waitUntilTrue());
  await window.evaluate(edit, "reloaded");
  await window.reload();
  // The reloaded page knows nothing of the server yet, as openWindow tells only the first page.
  await browser.tellOfServer(window);
  expect(await window.evaluate(() => storage.notes.lookup("kb4").findOneAsync("reloaded"))).toBeTruthy();
  await window.evaluate(edit, "closed");
  await window.close();
  // No window is left that could be asked, so the database itself is polled until both edits have
  // arrived.
  await expect
    .poll(() => server.query("kessaro-kb4", "SELECT _id FROM notes ORDER BY _id"))
    .toEqual([{ _id: "closed" }, { _id: "reloaded" }]);
});

test("when no window holds the write lock, the worker has everything that was written before", async () => {
  const windows = [await browser.openWindow(), await browser.openWindow(), await browser.openWindow()];
  const writing = windows.map((window) =>
    window.evaluate(async () => {
      const stamps: Record<string, number> = {};
      const text = "x".repeat(100_000);
      for (let count = 0; count < 25; count++) {
        const _id = `${Math.random()}`;
        // Large and inside a slow write: the hand-over comes long after the stamp and takes its time.
        await storage.writeGuarantee("slow", async () => {
          await storage.notes.lookup("kb2").insert({ _id, text });
          // Read while the guarantee is still open, right after the insert, to be compared below
          // with the time of each stock.
          stamps[_id] = storage.notes.lookup("kb2").findOneRaw(_id)!.y as number;
          await new Promise((resolve) => setTimeout(resolve, 5));
        });
        // A pause outside the guarantee, in which the worker has a chance to find no window
        // writing.
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      return stamps;
    }),
  );
  const taking = windows[0].evaluate(async () => {
    const worker = await storage.getHeavyWorker();
    const stocks: { time: number; ids: string[] }[] = [];
    // Takes one stock after the other while the windows write, until the flag that is set below
    // appears in this window.
    while (!("areAllWritten" in globalThis)) stocks.push(await worker.takeStock("kb2"));
    return stocks;
  });
  const stamps = Object.entries(Object.assign({}, ...(await Promise.all(writing)))) as [string, number][];
  await windows[0].evaluate(() => void Object.assign(globalThis, { areAllWritten: true }));
  const stocks = await taking;
  // Of the 3 × 25 = 75 notes more than 50 need a positive stamp, or the comparison below would
  // prove little.
  expect(stamps.filter(([, stamp]) => stamp > 0).length).toBeGreaterThan(50);
  expect(stocks.at(-1)!.ids.length).toBeGreaterThan(0);
  for (const { time, ids } of stocks) {
    const known = new Set(ids);
    // A note stamped before the time of a stock must be in it. With a stock of time 100, a missing
    // note of stamp 90 fails, while one of stamp 110 may be missing.
    expect(stamps.filter(([id, stamp]) => stamp < time && !known.has(id))).toEqual([]);
  }
});

test("nothing is lost when the heavy worker ends while windows write", async () => {
  const windows = [await browser.openWindow(), await browser.openWindow()];
  const writing = windows.map((window, number) =>
    window.evaluate(async (number) => {
      const notes = storage.notes.lookup("kb3");
      for (let count = 0; count < 200; count++) {
        await notes.insert({ _id: `${number}.${count}`, count });
        // Rewrites the window's first note in each round, so that in the end it shows whether the
        // last of many updates has won.
        await notes.update(`${number}.0`, { $set: { count } });
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
      await storage.waitUntilChangesAreStored("test");
    }, number),
  );
  // The number rises when a new worker takes over, which is how the test notices the replacement.
  const generation = () =>
    windows[0].evaluate(async () => (await storage.getHeavyWorker()).link.debugInfo().generation);
  for (let ends = 0; ends < 2; ends++) {
    // The writing takes at least 200 × 10 = 2000 ms, so the first end falls in the middle of it.
    await new Promise((resolve) => setTimeout(resolve, 400));
    // Only a worker that runs can be told to end.
    await windows[0].evaluate(() => storage.waitUntilChangesAreStored("test"));
    const before = await generation();
    await windows[0].evaluate(() => new BroadcastChannel("heavy-worker").postMessage("die"));
    await expect.poll(generation).toBeGreaterThan(before);
  }
  await Promise.all(writing);
  const rows = await server.query("kessaro-kb3", "SELECT _id, json_extract(doc, '$.count') AS count FROM notes");
  // Two windows with 200 inserts each. Fewer rows would mean that an insert was lost with one of
  // the workers.
  expect(rows).toHaveLength(400);
  // The pattern finds "0.0" and "1.0" but not "0.10"; both must have the count of the last round.
  expect(rows.filter(({ _id }) => /\.0$/.test(_id as string)).map(({ count }) => count)).toEqual([199, 199]);
});

test("a window that writes on while its worker is replaced never sees its own note vanish or fall back", async () => {
  const window = await browser.openWindow();
  const seen = await window.evaluate(async () => {
    const notes = storage.notes.lookup("kb11");
    await notes.hasInitialized.waitUntilTrue();
    const seen: (number | undefined)[] = [];
    // Records the note after each change of the store, so that even a short fall back is seen. An
    // undefined entry means that the note was gone.
    notes.ReactiveStore.changes.addListener(() => seen.push(notes.findOneRaw("a")?.count));
    await notes.insert({ _id: "a", count: 0 });
    const { link } = await storage.getHeavyWorker();
    const { generation } = link.debugInfo();
    // Goes on until 50 updates have been made under the new worker, however long the replacement
    // takes.
    for (let count = 1, afterwards = 0; afterwards < 50; count++) {
      await notes.update("a", { $set: { count } });
      if (count === 5) new BroadcastChannel("heavy-worker").postMessage("die");
      await new Promise((resolve) => setTimeout(resolve, 5));
      if (link.debugInfo().generation > generation) afterwards++;
    }
    await storage.waitUntilChangesAreStored("test");
    return seen;
  });
  // Compares each value with the one before: 4, 5, 5 passes, but 5, 4 is reported, and so is 5,
  // undefined, because a comparison with undefined is false.
  expect(seen.filter((count, index) => !(count! >= (seen[index - 1] ?? 0)))).toEqual([]);
  const rows = await server.query("kessaro-kb11", "SELECT doc ->> 'count' AS count FROM notes");
  // What the window showed last must also be what was stored.
  expect(rows).toEqual([{ count: seen.at(-1) }]);
});

test("of two windows that wrote the same, the later text stays also when their worker ends before it has stored either", async () => {
  const windows = [await browser.openWindow(), await browser.openWindow()];
  const textOf = () => storage.notes.lookup("kb12").findOne("note")?.text;
  const write = (text: string) =>
    storage.notes
      .lookup("kb12")
      .update("note", { $set: { text } })
      .then(() => {});
  await windows[0].evaluate(async () => {
    await storage.notes.lookup("kb12").insert({ _id: "note", text: "first" });
    await storage.waitUntilChangesAreStored("test");
  });
  // The second window has to have the note before it can update it below.
  await windows[1].evaluate(() => storage.notes.lookup("kb12").hasLoadedReactiveStoreFlag.waitUntilTrue());
  // SQLite does not set this limit below the present size, so the database keeps what it has but
  // cannot grow.
  await server.query("kessaro-kb12", "PRAGMA max_page_count = 1");
  await windows[0].evaluate(async () => {
    // A million characters need new pages, so this insert is refused and the changes after it stay
    // with the windows.
    await storage.notes.lookup("kb12").insert({ _id: "large", text: "x".repeat(1_000_000) });
  });
  for (const [number, text] of ["older", "newer"].entries()) {
    await windows[number].evaluate(write, text);
    // Both windows must show "older" before "newer" is written, which makes the order of the two
    // clear to everyone.
    for (const window of windows) await expect.poll(() => window.evaluate(textOf)).toBe(text);
  }
  // The first window wrote "older" and hangs for 3 seconds from shortly after the worker's end.
  // Its change thus reaches the new worker after "newer", and the order of arrival must not
  // decide.
  await windows[0].evaluate(() => {
    new BroadcastChannel("heavy-worker").postMessage("die");
    // The other window is the first to hand everything over again.
    setTimeout(() => {
      for (const end = Date.now() + 3000; Date.now() < end; );
    }, 100);
  });
  // With room again, the new worker can store what both windows have handed over.
  await server.query("kessaro-kb12", "PRAGMA max_page_count = 1000000");
  for (const window of windows) await window.evaluate(() => storage.waitUntilChangesAreStored("test"));
  for (const window of windows) expect(await window.evaluate(textOf)).toBe("newer");
  expect(await server.query("kessaro-kb12", "SELECT doc ->> 'text' AS text FROM notes WHERE _id = 'note'")).toEqual([
    { text: "newer" },
  ]);
});

test("what a long write has done so far is stored before it ends", async () => {
  const window = await browser.openWindow();
  await window.evaluate(() => {
    // Not awaited, because the guarantee never ends and evaluate would hang with it.
    void storage.writeGuarantee("long", async () => {
      await storage.notes.lookup("kb13").insert({ _id: "done" });
      storage.handOverWhatIsDone("test");
      // Keeps the write open for good, so the note can have reached the database only through the
      // hand-over before.
      await new Promise(() => {});
    });
  });
  await expect.poll(() => server.query("kessaro-kb13", "SELECT _id FROM notes")).toEqual([{ _id: "done" }]);
  // The note is stored, but the write that it belongs to is still open and counts as unstored.
  expect(await window.evaluate(() => storage.hasUnstoredChanges())).toBe(true);
});

test("edits made during imports that fail are stored all the same, however many do", async () => {
  const window = await browser.openWindow();
  const stored = await window.evaluate(async () => {
    const notes = storage.notes.lookup("kb9");
    await notes.insert({ _id: "before" });
    const worker = await storage.getHeavyWorker();
    // Five imports in all, since the inner loop raises the count by 10 for each of them; that is
    // why this loop has no step of its own.
    for (let count = 0; count < 50; ) {
      // The catch is attached at once, as the import may fail long before it is awaited below.
      const importing = worker.failImport("kb9").catch(() => {});
      for (const end = count + 10; count < end; count++) {
        await notes.update("before", { $set: { count } });
        // Ten updates take at least 1200 ms, which spreads them over the import and the time after
        // its failure.
        await new Promise((resolve) => setTimeout(resolve, 120));
      }
      await importing;
      await storage.waitUntilChangesAreStored("test");
    }
    return storage.execQuery("kb9", storage.sql`SELECT _id, json_extract(doc, '$.count') AS count FROM notes`);
  });
  // The last update has the count 49; a lower one would mean that edits made during a failed
  // import were dropped.
  expect(stored).toEqual([{ _id: "before", count: 49 }]);
});

test("a window that opens during a long import comes up at once, and undoes nothing that another one writes on", async () => {
  const first = await browser.openWindow();
  await first.evaluate(async () => {
    const notes = storage.notes.lookup("kb14");
    await notes.insert({ _id: "before" });
    await storage.waitUntilChangesAreStored("test");
    // Not awaited, since the import stays open until endImport is called below.
    void (await storage.getHeavyWorker()).importLong("kb14");
    await notes.insert({ _id: "deleted" });
    // Keeps the insert before the note is removed. The second window may thus find an insert that
    // the first one has already taken back, and must not bring it to life again.
    await storage.keepWaitingChanges();
    await notes.remove("deleted");
  });
  const second = await browser.openWindow();
  // Has to resolve while the import is still open, because it is ended only afterwards.
  await second.evaluate(() => storage.notes.lookup("kb14").hasInitialized.waitUntilTrue());
  await first.evaluate(async () => {
    await (await storage.getHeavyWorker()).endImport();
    await storage.waitUntilChangesAreStored("test");
  });
  // Neither the kept insert nor its later removal may leave "deleted" behind.
  expect(await server.query("kessaro-kb14", "SELECT _id FROM notes")).toEqual([{ _id: "before" }]);
});

test("a window that is reloaded during a long import has its own lines at once, and again after the next reload", async () => {
  const window = await browser.openWindow();
  await window.evaluate(async () => {
    const notes = storage.notes.lookup("kb15");
    await notes.insert({ _id: "before" });
    await storage.waitUntilChangesAreStored("test");
    void (await storage.getHeavyWorker()).importLong("kb15");
    await notes.insert({ _id: "mine" });
    await notes.insert({ _id: "deleted" });
  });
  // The import goes on.
  const other = await browser.openWindow();
  // The first reload must find both notes, which are not stored yet, and then removes one. The
  // second must find only "mine", which shows that removals are kept across a reload just like
  // inserts.
  for (let reloads = 0; reloads < 2; reloads++) {
    await window.evaluate(() => storage.keepUnstoredChanges());
    // The other window stays open meanwhile, and with it the shared worker and its import; with no
    // window left, the browser would end the worker.
    await window.reload();
    await browser.tellOfServer(window);
    const found = await window.evaluate(async () => {
      const notes = storage.notes.lookup("kb15");
      await notes.hasInitialized.waitUntilTrue();
      const ids = (await notes.findManyAsync(["mine", "deleted"])).map(({ _id }) => _id);
      await notes.remove("deleted");
      return ids;
    });
    expect(found).toEqual(reloads === 0 ? ["mine", "deleted"] : ["mine"]);
  }
  // Ended by the other window only now, so both reloads fell into the import.
  await other.evaluate(async () => (await storage.getHeavyWorker()).endImport());
  await window.evaluate(() => storage.waitUntilChangesAreStored("test"));
  expect(await window.evaluate(() => storage.hasUnstoredChanges())).toBe(false);
  expect(await server.query("kessaro-kb15", "SELECT _id FROM notes ORDER BY _id")).toEqual([
    { _id: "before" },
    { _id: "mine" },
  ]);
});

test("a window that calls the heavy worker's functions sees at once what they wrote", async () => {
  const window = await browser.openWindow();
  const seen = await window.evaluate(async () => {
    const notes = storage.notes.lookup("kb5");
    await notes.hasInitialized.waitUntilTrue();
    const results: unknown[] = [];
    for (const id of ["a", "b", "c"]) {
      // The arguments are evaluated in order, and findOne looks without waiting as soon as the
      // call has answered. An undefined in its place would mean that the answer came before the
      // written note.
      results.push(await storage.writeInWorker("kb5", id), notes.findOne(id)?._id);
    }
    return results;
  });
  expect(seen).toEqual(["wrote a", "a", "wrote b", "b", "wrote c", "c"]);
  expect(await server.query("kessaro-kb5", "SELECT _id FROM notes")).toHaveLength(3);
});

test("shared values reach every window; what the heavy worker says of its work ends with it", async () => {
  const read = () => [storage.TabSyncedSession.loggingOut.get(), storage.TabSyncedSession.searchLoading.get()];
  const first = await browser.openWindow();
  await first.evaluate(async () => {
    storage.TabSyncedSession.loggingOut.set(true);
    storage.TabSyncedSession.searchLoading.set(true);
  });
  // The window has set both values, but searchLoading belongs to the worker and does not show as
  // true before writeInWorker has run.
  expect(await first.evaluate(read)).toEqual([true, false]);
  await first.evaluate(() => storage.writeInWorker("kb6", "a"));
  const second = await browser.openWindow();
  await second.evaluate(() => void storage.notes.lookup("kb6"));
  for (const window of [first, second]) await expect.poll(() => window.evaluate(read)).toEqual([true, true]);
  await first.evaluate(() => new BroadcastChannel("heavy-worker").postMessage("die"));
  // After the worker's end loggingOut keeps its value, while searchLoading falls back to false in
  // both windows.
  for (const window of [first, second]) await expect.poll(() => window.evaluate(read)).toEqual([true, false]);
});

test("a database that refuses a write stops the windows; the next page stores what they could not", async () => {
  const window = await browser.openWindow();
  const write = (_id: string) =>
    storage.notes
      .lookup("kb7")
      .insert({ _id })
      .then(() => storage.waitUntilChangesAreStored("test"));
  const stored = () => server.query("kessaro-kb7", "SELECT _id FROM notes ORDER BY _id");
  await window.evaluate(write, "before");
  // The trigger aborts each insert into this table, so the database can be read but takes no new
  // note.
  await server.query(
    "kessaro-kb7",
    "CREATE TRIGGER refuse BEFORE INSERT ON notes BEGIN SELECT RAISE(ABORT, 'no'); END",
  );
  // Not awaited, since it waits for a storing that cannot happen while the trigger is there.
  window.evaluate(write, "refused").catch(() => {});
  await expect
    .poll(() => window.evaluate(() => storage.getFirstDatabaseErrorInfo().firstDatabaseErrorKind))
    .toBe("worker_restart");
  expect(await stored()).toEqual([{ _id: "before" }]);
  // Must come before the reload, as the refused note exists only in this page.
  await window.evaluate(() => storage.keepUnstoredChanges());

  await server.query("kessaro-kb7", "DROP TRIGGER refuse");
  await window.reload();
  await browser.tellOfServer(window);
  await window.evaluate(write, "after");
  // "refused" was never written again: the new page has taken it from what the old one kept.
  await expect.poll(stored).toEqual([{ _id: "after" }, { _id: "before" }, { _id: "refused" }]);
});

test("a change that the database always refuses holds back no other, and stays kept", async () => {
  const window = await browser.openWindow();
  // Does not wait for the storing, unlike a write that has to be confirmed, because a refused note
  // would hold up that wait.
  const insert = (_id: string) => void storage.notes.lookup("kb77").insert({ _id });
  const stored = () => server.query("kessaro-kb77", "SELECT _id FROM notes ORDER BY _id");
  await window.evaluate(insert, "before");
  // The query may fail while the database is still being made; an empty list lets the poll go on.
  await expect.poll(() => stored().catch(() => [])).toEqual([{ _id: "before" }]);
  await server.query(
    "kessaro-kb77",
    "CREATE TRIGGER refuse BEFORE INSERT ON notes WHEN NEW._id = 'refused' BEGIN SELECT RAISE(ABORT, 'no'); END",
  );
  await window.evaluate(insert, "refused");
  // Written after the refused note, so it would be missing below if changes waited for the ones
  // before them.
  await window.evaluate(insert, "other");
  await expect
    .poll(() => window.evaluate(() => storage.getFirstDatabaseErrorInfo().firstDatabaseErrorKind))
    .toBe("worker_restart");
  await window.evaluate(() => storage.keepUnstoredChanges());

  await window.reload();
  await browser.tellOfServer(window);
  await window.evaluate(insert, "after");
  await expect.poll(stored).toEqual([{ _id: "after" }, { _id: "before" }, { _id: "other" }]);
  const kept = await window.evaluate(async () => {
    // Reads the browser's own store directly, as the refused note is in no database. It has to be
    // there still after the new page has tried in vain.
    const opening = indexedDB.open("keptChanges");
    await new Promise((resolve) => opening.addEventListener("success", resolve));
    const reading = opening.result.transaction("keptChanges").objectStore("keptChanges").getAll();
    await new Promise((resolve) => reading.addEventListener("success", resolve));
    return JSON.stringify(reading.result);
  });
  expect(kept).toContain("refused");
});

test("a knowledge base whose folder is taken away stops its own window only, and has all words when it is back", async () => {
  // There the server looks for the folders that people have chosen.
  await server.query("kessaro-browser", "CREATE TABLE IF NOT EXISTS local_stored_data (doc TEXT)");
  const folder = path.join(server.homeFolder, "kessaro", "kessaro-local-stick");
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, NEW_DATABASE_FILE), "");
  const insert = async ([owner, _id]: string[]) => {
    await storage.notes.lookup(owner).insert({ _id });
  };
  const store = () => storage.waitUntilChangesAreStored("test");
  const [onStick, other] = [await browser.openWindow(), await browser.openWindow()];
  // Each window makes its own knowledge base the current one and stores a note in it, so both
  // databases are in use before the folder goes.
  for (const [window, owner] of [
    [onStick, "local-stick"],
    [other, "kb16"],
  ] as const) {
    await window.evaluate((id) => storage.setCurrentKnowledgeBaseId(id), owner);
    await window.evaluate(insert, [owner, "before"]);
    await window.evaluate(store);
  }
  // Takes the folder away under the running server, as when a drive is pulled out.
  renameSync(folder, `${folder}-away`);
  await onStick.evaluate(insert, ["local-stick", "typed"]);
  const errorOf = (window: typeof other) =>
    window.evaluate(() => storage.getFirstDatabaseErrorInfo().firstDatabaseErrorKind);
  await expect.poll(() => errorOf(onStick)).toBe("worker_restart");
  // Writes and stores in the other window after the first one has failed, so an error that spread
  // would show here.
  await other.evaluate(insert, ["kb16", "after"]);
  await other.evaluate(store);
  expect(await errorOf(other)).toBe("unknown");
  expect(await server.query("kessaro-kb16", "SELECT _id FROM notes ORDER BY _id")).toHaveLength(2);

  // The typed word is kept by the browser first, then the folder comes back, and only then the
  // page loads anew and can store it.
  await onStick.evaluate(() => storage.keepUnstoredChanges());
  renameSync(`${folder}-away`, folder);
  await onStick.reload();
  await browser.tellOfServer(onStick);
  await onStick.evaluate(() => storage.notes.lookup("local-stick").hasInitialized.waitUntilTrue());
  const stored = () => server.query("kessaro-local-stick", "SELECT _id FROM notes ORDER BY _id");
  await expect.poll(stored).toEqual([{ _id: "before" }, { _id: "typed" }]);
});

test("while the disk is full, edits wait in the windows, which know why; they are stored once there is room", async () => {
  const windows = [await browser.openWindow(), await browser.openWindow()];
  const write = ([_id, text]: string[]) =>
    storage.notes
      .lookup("kb8")
      .insert({ _id, text })
      .then(() => {});
  const refusals = () => Promise.all(windows.map((window) => window.evaluate(() => storage.refusedDatabases())));
  await windows[0].evaluate(write, ["before", ""]);
  await windows[0].evaluate(() => storage.waitUntilChangesAreStored("test"));

  await server.query("kessaro-kb8", "PRAGMA max_page_count = 1");
  // The notes "0" and "1" are too large for the room that is left, so each window has a change
  // that cannot be stored.
  for (const [number, window] of windows.entries()) await window.evaluate(write, [`${number}`, "x".repeat(1_000_000)]);
  // Both windows must name the same database and the reason, one entry each.
  await expect.poll(refusals).toEqual([[["kessaro-kb8", "full"]], [["kessaro-kb8", "full"]]]);
  await windows[0].evaluate(write, ["2", "typed on"]);
  // Windows still pass their edits to each other although nothing reaches the database.
  await windows[1].waitForFunction(() => storage.notes.lookup("kb8").findOne("2"));
  expect(await windows[0].evaluate(() => storage.hasUnstoredChanges())).toBe(true);
  // Another one that opens meanwhile has everything, too.
  const late = await browser.openWindow();
  const found = await late.evaluate(async () => {
    const notes = storage.notes.lookup("kb8");
    await notes.hasInitialized.waitUntilTrue();
    // The edits that wait may come to the new window a little later than its first load from the
    // database.
    while (!notes.findOne("2")) await new Promise((resolve) => setTimeout(resolve, 20));
    return (await notes.findManyAsync(["before", "0", "2"])).map(({ _id }) => _id);
  });
  expect(found).toEqual(["before", "0", "2"]);

  await server.query("kessaro-kb8", "PRAGMA max_page_count = 1000000");
  await windows[0].evaluate(() => storage.waitUntilChangesAreStored("test"));
  await expect.poll(refusals).toEqual([[], []]);
  // The four are "before", "0", "1" and "2", so the small edit typed on a full disk has arrived as
  // well.
  expect(await server.query("kessaro-kb8", "SELECT _id FROM notes ORDER BY _id")).toHaveLength(4);
  expect(await windows[0].evaluate(() => storage.hasUnstoredChanges())).toBe(false);
});

test("a full disk holds up only the knowledge base that lies on it", async () => {
  const insert = async ([owner, _id, text]: string[]) => {
    await storage.notes.lookup(owner).insert({ _id, text });
  };
  const store = () => storage.waitUntilChangesAreStored("test");
  const ids = async (owner: string) =>
    (await server.query(`kessaro-${owner}`, "SELECT _id FROM notes ORDER BY _id")).map(({ _id }) => _id);
  const onFull = await browser.openWindow();
  await onFull.evaluate(insert, ["full", "before", ""]);
  await onFull.evaluate(store);
  await server.query("kessaro-full", "PRAGMA max_page_count = 1");
  await onFull.evaluate(insert, ["full", "waits", "x".repeat(1_000_000)]);
  await expect.poll(() => onFull.evaluate(() => storage.refusedDatabases())).toEqual([["kessaro-full", "full"]]);
  // Waits behind the large note of the same knowledge base; the check below finds only "before" in
  // the database.
  await onFull.evaluate(insert, ["full", "waits too", ""]);

  // Both windows open while the other disk is full, and their store must resolve although the
  // changes of "full" still wait.
  for (const _id of ["first", "second"]) {
    const window = await browser.openWindow();
    await window.evaluate(insert, ["roomy", _id, ""]);
    await window.evaluate(store);
    expect(await window.evaluate(() => storage.hasUnstoredChanges())).toBe(false);
  }
  expect([await ids("roomy"), await ids("full")]).toEqual([["first", "second"], ["before"]]);
  expect(await onFull.evaluate(() => storage.hasUnstoredChanges())).toBe(true);

  await server.query("kessaro-full", "PRAGMA max_page_count = 1000000");
  // Nobody writes or asks for anything new here: the waiting changes must be tried again by
  // themselves.
  await expect.poll(() => onFull.evaluate(() => storage.hasUnstoredChanges())).toBe(false);
  expect(await ids("full")).toEqual(["before", "waits", "waits too"]);
});

test("what is stored while the disk of another knowledge base is full comes back neither with a new worker nor with the next page", async () => {
  const window = await browser.openWindow();
  const stored = () => server.query("kessaro-roomy2", "SELECT _id FROM notes");
  await window.evaluate(async () => {
    await storage.notes.lookup("full2").insert({ _id: "before" });
    await storage.waitUntilChangesAreStored("test");
  });
  await server.query("kessaro-full2", "PRAGMA max_page_count = 1");
  await window.evaluate(async () => {
    const [full, roomy] = [storage.notes.lookup("full2"), storage.notes.lookup("roomy2")];
    await roomy.hasInitialized.waitUntilTrue();
    await full.insert({ _id: "waits", text: "x".repeat(1_000_000) });
    // One guarantee covers both knowledge bases, so the two notes are handed over together
    // although only "deleted" can be stored now.
    await storage.writeGuarantee("both", async () => {
      await full.insert({ _id: "waits too" });
      await roomy.insert({ _id: "deleted" });
    });
    // Keeps what waits in the browser, so that the new worker and the next page could each bring
    // back "deleted" if it were still counted as waiting.
    await storage.keepWaitingChanges();
  });
  await expect.poll(stored).toEqual([{ _id: "deleted" }]);
  await window.evaluate(() => storage.notes.lookup("roomy2").remove("deleted"));
  await expect.poll(stored).toEqual([]);
  await window.evaluate(async () => {
    const { link } = await storage.getHeavyWorker();
    const { generation } = link.debugInfo();
    new BroadcastChannel("heavy-worker").postMessage("die");
    // Waits until another worker has taken over, or the insert below might still go to the old
    // one.
    while (link.debugInfo().generation === generation) await new Promise((resolve) => setTimeout(resolve, 50));
    await storage.notes.lookup("roomy2").insert({ _id: "later" });
  });
  // The new note proves that the new worker is storing; an empty table could also mean that it had
  // not begun.
  await expect.poll(stored).toEqual([{ _id: "later" }]);
  await window.evaluate(() => storage.keepWaitingChanges());
  await window.close();
  const next = await browser.openWindow();
  await next.evaluate(() => storage.notes.lookup("roomy2").hasInitialized.waitUntilTrue());
  // The next page has started from what was kept, and still neither "deleted" returns nor "later"
  // is lost.
  expect(await stored()).toEqual([{ _id: "later" }]);
});

test("what a page has left for a knowledge base that cannot be opened holds up no other", async () => {
  const first = await browser.openWindow();
  await first.evaluate(async () => {
    await storage.notes.lookup("shut").insert({ _id: "before" });
    await storage.waitUntilChangesAreStored("test");
  });
  // Moves the whole log into the database file and empties it, so "before" does not depend on the
  // log that is removed below.
  await server.query("kessaro-shut", "PRAGMA wal_checkpoint(TRUNCATE)");
  await server.query("kessaro-shut", "PRAGMA max_page_count = 1");
  await first.evaluate(() =>
    storage.notes
      .lookup("shut")
      .insert({ _id: "left", text: "x".repeat(1_000_000) })
      .then(() => {}),
  );
  await expect.poll(() => first.evaluate(() => storage.refusedDatabases())).toHaveLength(1);
  // The page limit belongs to a connection and ends with the server. From here on the blocked log
  // alone keeps the database shut.
  await server.kill();
  await first.evaluate(async () => {
    // Kept before the worker ends and the window closes, since the large note is in no database.
    await storage.keepUnstoredChanges();
    new BroadcastChannel("heavy-worker").postMessage("die");
  });
  await first.close();
  // The engine finds no place for its log.
  const log = path.join(server.homeFolder, "kessaro", "kessaro-shut", "kessaro.db-wal");
  // The file has to go before a folder can take its name; with force it does not matter if there
  // is none.
  rmSync(log, { force: true });
  mkdirSync(log);
  await server.restart();

  const [onShut, other] = [await browser.openWindow(), await browser.openWindow()];
  // Only starts the opening and does not wait for it, as it cannot succeed yet.
  await onShut.evaluate(() => void storage.notes.lookup("shut"));
  await expect.poll(() => onShut.evaluate(() => storage.refusedDatabases())).toEqual([["kessaro-shut", "unwritable"]]);
  // Must resolve while "shut" still cannot be opened, or its leftover changes would be holding up
  // "open".
  await other.evaluate(async () => {
    await storage.notes.lookup("open").insert({ _id: "a" });
    await storage.waitUntilChangesAreStored("test");
  });
  // With the folder gone the log can be made again, and the note left by the closed page must be
  // stored without another reload.
  rmdirSync(log);
  const stored = () => server.query("kessaro-shut", "SELECT _id FROM notes ORDER BY _id").catch(() => []);
  await expect.poll(stored).toEqual([{ _id: "before" }, { _id: "left" }]);
});

test("without shared workers the newest window stores everything itself, and goes on where the last one was", async () => {
  const browserWithout = { hasSharedWorkers: false };
  const first = await browser.openWindow(browserWithout);
  const insert = (_id: string) =>
    storage.notes
      .lookup("kb10")
      .insert({ _id })
      .then(() => {});
  await first.evaluate(insert, "a");
  const second = await browser.openWindow(browserWithout);
  // The first window did not wait for its storing, so the second finds "a" only if it takes up
  // where the first has stopped.
  expect(await second.evaluate(() => storage.notes.lookup("kb10").findOneAsync("a"))).toBeTruthy();
  // The newer window has told the first one to stop, which shows there as a database error from
  // this source.
  expect(await first.evaluate(() => storage.getFirstDatabaseErrorInfo().firstDatabaseErrorSource)).toBe(
    "close_tabs_broadcast",
  );
  await second.evaluate(insert, "b");
  await second.evaluate(() => storage.waitUntilChangesAreStored("test"));
  expect(await server.query("kessaro-kb10", "SELECT _id FROM notes ORDER BY _id")).toEqual([
    { _id: "a" },
    { _id: "b" },
  ]);
});

test("a blob is read to its end while the browser clears its memory", async () => {
  const window = await browser.openWindow();
  await window.evaluate(() => {
    const megabytes = (count: number) => new Uint8Array(count * 1e6);
    const read = async () => {
      // Four parts of 4 MB make 16 MB for each blob, or 128 MB for the eight that are read
      // together.
      const reader = new storage.BlobStreamReader(new Blob(Array.from({ length: 4 }, () => megabytes(4))));
      // Reads in steps of 4 MB until nothing comes back, which is the end of the blob.
      while (await reader.readExact(4e6));
      document.title += "|";
    };
    document.title = "";
    // Not awaited, so the reads are still running while the test asks for the collections below.
    for (let blob = 0; blob < 8; blob++) void read();
  });
  const session = await window.context().newCDPSession(window);
  for (let round = 0; round < 8; round++) await session.send("HeapProfiler.collectGarbage");
  // Each read that reaches its end adds one mark to the title, so one that fails or hangs leaves
  // fewer than eight.
  await expect.poll(() => window.title()).toBe("|".repeat(8));
});
