/*
 * Checks one promise of the heavy worker's drawing save against a real server and its database
 * file. The test creates a note, saves one stroke through the worker runtime and then reads the
 * file with a connection of its own.
 */
import { readdirSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { LinkerRef } from "#client/storage/worker/link/gigalink.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "./test_model.ts";

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
// Models are closed first, while the server they were opened on still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/** A worker that ends right after its answer would take the strokes along: the canvas has forgotten them by then. */
test("when a canvas hears that its strokes are saved, they are on the disk", async () => {
  const { createZib, flush } = await openModel(server);
  const { _id } = (await createZib("userA"))!;
  await flush();
  const { noteHeavyFunctions } = await import("./heavy_functions.ts");
  const { HeavyWorkerRuntime } = await import("#client/storage/worker/heavy_worker_runtime.ts");
  const { heavyFunctionModules } = await import("#client/storage/worker/needs.ts");
  // The runtime is given only a name, so the functions have to be provided before the call below.
  (await import("#libs/shared/service.ts")).provide(heavyFunctionModules, noteHeavyFunctions);
  const strokes = { changedItems: [{ _id: "a", type: "stroke" }], deletedItemIds: [] };
  const options = { waitForWorkerWrites: true };
  const save = "saveDrawingItemDiffsInHeavyWorker";
  await HeavyWorkerRuntime.runHeavyWorkerFunctionAndWaitForWrites(
    {} as LinkerRef,
    save,
    ["userA", _id, strokes],
    options,
  );

  const files = readdirSync(server.homeFolder, { recursive: true, encoding: "utf8" });
  // A separate read-only connection sees what was committed, not what a model holds in memory. The
  // ending ".db" leaves out SQLite's companion files, such as "-wal".
  const database = new Database(
    path.join(server.homeFolder, files.find((name) => name.includes("userA") && name.endsWith(".db"))!),
    { readonly: true },
  );
  const stored = database.prepare("SELECT doc ->> '$.drawing_items.a.i.type' FROM quanta WHERE _id = ?").pluck();
  expect(stored.get(_id)).toBe("stroke");
  database.close();
});
