/*
 * Kills the application at random moments while one window both writes notes by code and pastes
 * text, then restarts it and reads the database file directly. A note counts as promised once
 * waitUntilChangesAreStored has resolved and tellStored has carried its id out of the page; from
 * then on each restart must find it in its final state. Pasted lines carry the number of their
 * paste, so that a half-stored action shows in the counts. The second test runs the same rounds
 * while notes from another device arrive, and finally compares the database with the backend.
 */
import { readdirSync } from "node:fs";
import path from "node:path";
import type Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterEach, expect, test, vi } from "vitest";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_forms.ts";
import { Application, type StartOptions } from "../application.ts";
import { startSignedInApplication } from "../backend/signed_in_application.ts";
import { TestBackend } from "../backend/test_backend.ts";
import { paste } from "../paste.ts";
import { press } from "../press.ts";
import { readDatabase } from "../stored_notes.ts";
import { clickNewDocument } from "../written_notes.ts";

/** `npm run test:kills` has many more. */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 2);
/**
 * With the default of 2 kills this gives 120,000 + 2 × 30,000 = 180,000 ms.
 */
const TIME_LIMIT_MS = 120_000 + KILLS * 30_000;
const LINES = 10;
const DOWNLOADED_IN_A_ROUND = 1500;

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;
declare function Zib(knowledgeBaseId: string): {
  insert(document: object): Promise<unknown>;
  update(id: string, change: object): Promise<void>;
};
declare function checkTinyGraph(): Promise<number>;
declare function tellStored(id: string): void;

let application: Application;
let backend: TestBackend | undefined;
afterEach(async () => {
  await application?.stop();
  await backend?.stop();
});

/** Writes on until it is killed, and says what is safe. */
async function writeOn(page: Page, round: number): Promise<void> {
  await page.evaluate(
    async ([prefix, current]) => {
      const notes = Zib(current);
      await notes.insert({ _id: prefix, key: [prefix], f: "a0" });
      // Has no end of its own: the evaluation rejects when the window goes, and the caller
      // swallows that.
      for (let count = 0; ; count++) {
        const _id = `${prefix}.${count}`;
        await notes.insert({ _id, key: ["draft"], parent: prefix, f: "a0" });
        // The second write makes a promise mean more than presence: a note found as "draft" after
        // the kill has lost its update.
        await notes.update(_id, { $set: { key: ["done"] } });
        await waitUntilChangesAreStored("test");
        // Comes only after the wait, so a note that the kill overtakes earlier is never promised
        // and may be missing.
        tellStored(_id);
      }
    },
    [`kill ${round}`, CURRENT_KNOWLEDGE_BASE],
  );
}

/** Each time many lines with one action. */
async function pasteOn(page: Page, round: number): Promise<void> {
  for (let count = 0; ; count++) {
    const lines = Array.from({ length: LINES }, (_, line) => `paste ${round}.${count} ${line}`);
    await paste(page, { "text/plain": lines.join("\n") });
    await page.waitForTimeout(100);
    await press(page, "End", "Enter");
  }
}

function readKnowledgeBase<T>(namePrefix: string, read: (database: Database.Database) => T): T {
  const folder = path.join(application.homeFolder, "kessaro");
  // Only the start of the folder's name is known here. The first match is taken, and without one
  // path.join throws.
  const name = readdirSync(folder).find((entry) => entry.startsWith(namePrefix))!;
  return readDatabase(path.join(folder, name, "kessaro.db"), read);
}

function expectNothingLost(database: Database.Database, promised: string[]): void {
  expect(database.pragma("integrity_check", { simple: true })).toBe("ok");
  const rows = database.prepare("SELECT _id, x, doc ->> '$.key[0]' AS text FROM quanta").all() as Record<
    string,
    string
  >[];
  const texts = new Map(rows.map(({ _id, text }) => [_id, text]));
  // A missing note gives undefined and a half-finished one "draft"; either way its id appears in
  // the failure.
  expect(promised.filter((id) => texts.get(id) !== "done")).toEqual([]);
  // No two notes may have the same x, so the set must be as large as the table.
  expect(new Set(rows.map(({ x }) => x)).size).toBe(rows.length);
  const counts: Record<string, number> = {};
  for (const text of texts.values()) {
    // "paste 0.3 7" counts under "paste 0.3"; texts of another form do not match and are passed
    // over.
    const paste = /^paste \S+/.exec(text)?.[0];
    if (paste) counts[paste] = (counts[paste] ?? 0) + 1;
  }
  // A paste that is missing altogether has no entry and is allowed, since nobody promised it. One
  // with 7 of its 10 lines is a broken action.
  expect(Object.entries(counts).filter(([, count]) => count !== LINES)).toEqual([]);
}

/** The main process alone leaves the others the time to end in order. */
function killAllProcesses(): void {
  for (const { id } of application.processes()) {
    try {
      process.kill(id, "SIGKILL");
    } catch {
      // It has ended with one of the others.
    }
  }
}

/** Answers the notes that the application has called stored. */
async function killWhileWriting(namePrefix: string, options?: StartOptions, meanwhile?: (round: number) => void) {
  const promised: string[] = [];
  for (let round = 0; round < KILLS; round++) {
    const page = await application.window();
    // Needed anew in each round, because the restart brings a new page that lacks the function.
    await page.exposeFunction("tellStored", (id: string) => void promised.push(id));
    await page.waitForFunction(() => "Zib" in globalThis);
    await clickNewDocument(page);
    await press(page, `round ${round}`, "Enter");
    await page.locator(".outline-line").waitFor();
    const ignore = () => {};
    const before = promised.length;
    // Neither loop is awaited, as both run until the window is gone; their rejections are expected
    // then.
    writeOn(page, round).catch(ignore);
    pasteOn(page, round).catch(ignore);
    // At least one note of this round must be promised before the kill, or the round would check
    // nothing new.
    await vi.waitFor(() => expect(promised.length).toBeGreaterThan(before), { timeout: 30_000 });
    meanwhile?.(round);
    await page.waitForTimeout(Math.random() * 2000);
    // Rounds 1, 5, 9 and so on leave it to the restart to end the application. With the default of
    // 2, round 0 is killed here and round 1 is not.
    if (round % 4 !== 1) killAllProcesses();
    await application.restart(options);
    // Checks the promises of all rounds so far, so a note from round 0 must outlive the later
    // kills as well.
    readKnowledgeBase(namePrefix, (database) => expectNothingLost(database, promised));
  }
  return promised;
}

async function expectGraphToKnowAllNotes(): Promise<void> {
  const page = await application.window();
  await page.waitForFunction(() => "checkTinyGraph" in globalThis);
  expect(await page.evaluate(() => checkTinyGraph())).toBe(0);
}

test(
  "killed at any moment, the application has everything that it had called stored, and no action by half",
  async () => {
    application = await Application.start();
    await killWhileWriting("kessaro-local");
    await expectGraphToKnowAllNotes();
  },
  TIME_LIMIT_MS,
);

test(
  "killed while it also downloads, it ends with all notes of the backend, and the backend with all of its own",
  async () => {
    const server = await TestBackend.start();
    backend = server;
    // Well below the 1500 notes of a round, so that a download needs several batches and a kill
    // can fall between them.
    server.largestBatch = 400;
    const started = await startSignedInApplication(server);
    application = started.application;
    // The browser takes some seconds to store the sign-in, unless it ends in order.
    await started.page.locator("aside [data-row]", { hasText: "New document" }).waitFor();
    await application.restart({ ...started.options, signal: "SIGTERM" });
    const promised = await killWhileWriting("kessaro-userA", started.options, (round) => {
      const parent = `download ${round}`;
      // One short of the total, because the parent is added below: 1499 + 1 = 1500.
      const lines = Array.from({ length: DOWNLOADED_IN_A_ROUND - 1 }, (_, line) => ({
        _id: `${parent}.${line}`,
        parent,
      }));
      const notes = [{ _id: parent }, ...lines].map((note) => ({
        ...note,
        key: ["from elsewhere"],
        f: "a0",
        m: 1,
        u: 1,
      }));
      server.takeFromOtherDevice("userA", "quanta", notes);
    });

    const { storedById } = server.documentsOf("userA", "quanta");
    const count = (rows: string) =>
      readKnowledgeBase("kessaro-userA", (database) => database.prepare(`SELECT count(*) FROM ${rows}`).pluck().get());
    // Both directions may still be busy after the last restart, so this polls until the downloaded
    // notes are complete (2 × 1500 = 3000 by default), none is left staged, and the backend has
    // each promised note as "done".
    await vi.waitFor(
      () => {
        expect(count("quanta WHERE _id LIKE 'download %'")).toBe(KILLS * DOWNLOADED_IN_A_ROUND);
        expect(count("staged_quanta")).toBe(0);
        expect(promised.filter((id) => storedById.get(id)?.state.doc.key[0] !== "done")).toEqual([]);
      },
      { timeout: 90_000, interval: 250 },
    );
    await expectGraphToKnowAllNotes();
  },
  TIME_LIMIT_MS,
);
