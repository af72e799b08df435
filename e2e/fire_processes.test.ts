/*
 * Kills the application's processes, one kind after another, while lines are being written, and
 * compares what was written with what lies on disk. A round fills two lists at once: texts typed
 * by keyboard, and texts inserted by script whose storing the page has confirmed. After the kill
 * either the page must come back by itself with the confirmed texts stored, or the typing must go
 * on as if nothing had happened. Further tests hold locks and transactions open. All but the last
 * share one application and run in order, since a later one looks for a text of the first round.
 */
import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_forms.ts";
import { NOTIFICATION_CHANNEL, ONE_WAY_CHANNEL } from "#libs/shared/ipc_channels.ts";
import type { PageBridge } from "#libs/shared/page_bridge.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { notesFolderIn, storedTexts } from "./stored_notes.ts";
import { clickNewDocument } from "./written_notes.ts";

/** How often each process is killed. A longer run: KESSARO_TEST_KILLS=40 */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 1);
const SLOWLY = { timeout: 120_000 };

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;
declare function Zib(knowledgeBaseId: string): { insert(document: object): Promise<unknown> };
declare const kessaroShell: PageBridge;

/** The main process has a test of its own, among those of the storage. */
const victims = [
  { name: "the database server", command: /sqlite_server/ },
  { name: "the browser's network process", command: /NetworkService/ },
  { name: "the browser's storage process", command: /StorageService/ },
  { name: "the shell's extension", command: /--extension-process/ },
  { name: "the graphics process", command: /--type=gpu-process/ },
  { name: "the page's process", command: /^(?!.*--extension-process).*--type=renderer/, endsPage: true },
  { name: "the browser", command: /^(?!.*--type=).*--remote-debugging-pipe/, endsPage: true },
];
/**
 * A round is named after its pass and the victim's place in the list. With KILLS at 2 there are 14
 * rounds, from "0.0" to "1.6".
 */
const rounds = Array.from({ length: KILLS }, () => victims).flatMap((all, turn) =>
  all.map((victim, index) => ({ ...victim, round: `${turn}.${index}` })),
);

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

/**
 * The title is typed first, and Enter leads to the first line. Its appearance is waited for, so
 * that callers can go on typing there at once.
 */
async function startDocument(title: string): Promise<Page> {
  const page = await application.window();
  await clickNewDocument(page);
  await press(page, title, "Enter");
  await page.locator(".outline-line").waitFor();
  return page;
}

/** Answers once the application has called it stored. */
function store(page: Page, text: string): Promise<void> {
  // The function runs in the page and cannot see variables of the test, hence the text and the id
  // as arguments. If the page dies meanwhile, the promise rejects, and the caller does not count
  // the text as promised.
  return page.evaluate(
    async ([key, current]) => {
      await Zib(current).insert({ key: [key], f: "a0" });
      await waitUntilChangesAreStored("test");
    },
    [text, CURRENT_KNOWLEDGE_BASE],
  );
}

/** Each page tells the main process of its user when it has started. */
const pageLoads = () => application.debugLog().split("The signed-in user goes").length;

/**
 * Reads the disk anew at each call and answers the missing texts, so that a failed expectation
 * names them.
 */
function notOnDisk(texts: string[]): string[] {
  const stored = new Set(storedTexts(application.homeFolder).values());
  return texts.filter((text) => !stored.has(text));
}

// The application starts anew before the rounds whose index is 0 or 4, except the very first:
// before 0.4, 1.0, 1.4 and so on. That leaves at most four kills to one run.
test.each(rounds)("$name is killed while somebody types ($round)", async ({ command, endsPage, round }) => {
  // What ends again and again within a minute is given up, on purpose.
  if (/\.[04]$/.test(round) && round !== "0.0") await application.restart({ signal: "SIGTERM" });
  const page = await startDocument(`round ${round}`);
  const typed: string[] = [];
  const promised: string[] = [];
  let isTyping = true;
  const typing = (async () => {
    for (let count = 0; isTyping; count++) {
      await press(page, `typed ${round} ${count}`, "Enter");
      typed.push(`typed ${round} ${count}`);
      // Without a pause there may never be a moment in which all is stored.
      if (count % 10 === 9) await page.waitForTimeout(200);
    }
  })().catch(() => {});
  // Runs beside the typing and is not awaited. A text enters the list only after store() has
  // resolved, so whatever is listed was confirmed. The catch ends the loop quietly when the page
  // goes away.
  void (async () => {
    for (let count = 0; isTyping; count++) {
      await store(page, `promised ${round} ${count}`);
      promised.push(`promised ${round} ${count}`);
    }
  })().catch(() => {});

  // With an empty list the check after the kill would pass without having checked anything.
  await expect.poll(() => promised.length, SLOWLY).toBeGreaterThan(0);
  await page.waitForTimeout(Math.random() * 700);
  // The patterns with a negative lookahead keep kinds apart: a page is a renderer without
  // --extension-process, the browser a process without --type=. There may be several matches, and
  // all of them are killed.
  const killed = application.processes().filter((process) => command.test(process.command));
  const loadsBefore = pageLoads();
  expect(killed).not.toEqual([]);
  for (const { id } of killed) process.kill(id, "SIGKILL");

  if (endsPage) {
    isTyping = false;
    // The driver would take a page that it finds crashed for closed.
    await expect.poll(pageLoads, SLOWLY).toBeGreaterThan(loadsBefore);
    await application.connectAnew();
    // The window comes back by itself, where it was.
    const again = await application.window();
    await again.locator(".outline-title").waitFor(SLOWLY);
    await again.getByText("This window stopped working and was loaded again").waitFor();
    // Looked at once and without polling, as these texts were confirmed as stored. The typed ones
    // are not asked for here, because keys may be lost together with their page.
    expect(notOnDisk(promised)).toEqual([]);
    await startDocument(`after ${round}`);
    await expect.poll(() => notOnDisk([`after ${round}`]), SLOWLY).toEqual([]);
  } else {
    // Nobody notices: not a key is lost.
    const typedBefore = typed.length;
    // A line that was under way at the kill might still be counted, so more are asked for: after
    // 10 typed lines this waits for the 13th.
    await expect.poll(() => typed.length, SLOWLY).toBeGreaterThan(typedBefore + 2);
    isTyping = false;
    await typing;
    await expect.poll(() => notOnDisk([...promised, ...typed]), SLOWLY).toEqual([]);
    // The call answers undefined when it succeeds. A rejection becomes a text, which keeps the
    // poll going until the shell answers the page again.
    await expect.poll(() => page.evaluate(() => kessaroShell.setZoomFactor(1).catch(String)), SLOWLY).toBeUndefined();
  }
});

test("lines are stored also when the browser has forgotten under which name the worker of the notes serves", async () => {
  await application.restart({ signal: "SIGTERM" });
  const page = await startDocument("forgotten name");
  await store(page, "before");
  // As a window has it that has given up a worker of this name. The one that serves holds it until its end.
  await page.evaluate(() => {
    // The promise never settles, so the page keeps the lock until it ends. Without void and the
    // braces evaluate() would wait for it forever.
    void navigator.locks.request("given up: heavy-worker", () => new Promise(() => {}));
  });
  // This ends the worker.
  for (const { id, command } of application.processes())
    if (command.includes("NetworkService")) process.kill(id, "SIGKILL");
  // A lock is requested exclusively by default, so the page's request stays in the queue while the
  // worker has the name. Once it is listed as held, that worker is gone.
  const isGivenUp = async () =>
    (await navigator.locks.query()).held!.some(
      ({ mode, name }) => mode === "exclusive" && name === "given up: heavy-worker",
    );
  await expect.poll(() => page.evaluate(isGivenUp), SLOWLY).toBe(true);
  await press(page, "typed afterwards", "Enter");
  await expect.poll(() => notOnDisk(["typed afterwards"]), SLOWLY).toEqual([]);
});

test("a window comes whose network process ends while it loads", async () => {
  const page = await application.window();
  // The reload wipes the global isBefore, and its absence later tells the new page from the old
  // one. The reload may also cut off the answer to this call, hence the catch.
  void page.evaluate("isBefore = true; location.reload()").catch(() => {});
  await page.waitForTimeout(300);
  for (const { id, command } of application.processes())
    if (command.includes("NetworkService")) process.kill(id, "SIGKILL");
  // A page that waits for an answer from that process is ended: then there is another one. The driver's waits end with it.
  let seen = page;
  // A page whose process is gone may not answer at all, so each question races against two
  // seconds. The outcome is true, false, the text of an error or undefined, and only true counts
  // as come.
  const hasCome = async () => {
    const isThere = "!globalThis.isBefore && document.querySelector('aside [data-row]') !== null";
    const answer = await Promise.race([seen.evaluate<boolean>(isThere).catch(String), sleep(2000)]);
    if (typeof answer === "string" && answer.includes("crashed")) {
      await application.connectAnew();
      seen = await application.window();
    }
    return answer === true;
  };
  const shown = () =>
    Promise.race([seen.evaluate("document.readyState + document.body?.innerText").catch(String), sleep(2000)]);
  // Each of several waits takes its five seconds, and on a busy computer the page loads for long.
  await expect
    .poll(hasCome, { timeout: 100_000 })
    .toBe(true)
    .catch(async (cause) => {
      throw new Error(`The window has not come. It shows: ${await shown()}\n${application.debugLog().slice(-2000)}`, {
        cause,
      });
    });
}, 120_000);

test("a transaction that a crashed worker has left open is undone at once, one of a living window is waited for", async () => {
  // The last window lacks what it was loading when its network process ended.
  await application.restart({ signal: "SIGTERM" });
  const page = await application.window();
  await page.waitForFunction(() => "Zib" in globalThis);
  const dbName = path.basename(notesFolderIn(application.homeFolder));
  await page.evaluate(
    async ([name, state, request]) => {
      const { port, authToken } = await new Promise<{ port: number; authToken: string }>((resolve) => {
        // The listener stands before the request is sent, so the answer cannot be missed.
        kessaroShell.on(state, resolve);
        kessaroShell.send(request);
      });
      await new Promise<void>((isHeld) => {
        // The outer promise resolves as soon as the lock is granted. The inner one keeps the lock
        // and puts its own resolver on the window as crash(), with which the test lets go of it
        // later.
        void navigator.locks.request("owner", () => {
          isHeld();
          return new Promise((crash) => Object.assign(globalThis, { crash }));
        });
      });
      // No request with "last" follows, so the transaction stays open. Its deletion has to be
      // undone: the test finally looks for "round 0.0", which was written long before.
      const values = [{ text: "DELETE FROM quanta", values: [] }];
      const transactionOpts = { transactionId: "left open", first: true, owner: "owner" };
      await fetch(`http://127.0.0.1:${port}/queries`, {
        method: "POST",
        headers: { Authorization: `Basic ${authToken}`, "Content-Type": "application/json" },
        body: JSON.stringify({ dbName: name, queries: { type: "usual", values }, transactionOpts }),
      });
    },
    [dbName, NOTIFICATION_CHANNEL.ipcListenOnSqliteServerState, ONE_WAY_CHANNEL.requestSqliteServerState],
  );
  // Not awaited yet, since it cannot finish while the transaction is open.
  const stored = store(page, "behind it");
  // Two looks for the owner long.
  await page.waitForTimeout(2500);
  expect(notOnDisk(["behind it"])).toEqual(["behind it"]);
  await page.evaluate("crash()");
  await expect.poll(() => notOnDisk(["behind it", "round 0.0"]), SLOWLY).toEqual([]);
  await stored;
});

test("a transaction gets to its end however many requests wait behind it", async () => {
  const page = await application.window();
  await page.waitForFunction(() => "Zib" in globalThis);
  const outcome = await page.evaluate(async () => {
    const { knowledgeBaseIdToDatabaseMap } = (globalThis as any).getDatabaseCache();
    const id = sessionStorage.getItem("lastKnowledgeBaseId");
    const client = await knowledgeBaseIdToDatabaseMap.get(id).openSqlite("test");
    // The condition 0 matches no row, so these requests take their turn without changing anything.
    const batch = { type: "usual", values: [{ text: "DELETE FROM key_value_store WHERE 0", values: [] }] };
    const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms, "stuck"));
    await client.run(batch, { transactionId: "crowded", first: true });
    const waiting = Array.from({ length: 12 }, () => client.run(batch));
    await after(500);
    const ending = client.run(batch, { transactionId: "crowded", last: true });
    // setTimeout hands "stuck" to the promise after 15 seconds, so a standstill shows as a wrong
    // word instead of a test that hangs.
    return Promise.race([Promise.all([ending, ...waiting]).then(() => "ended"), after(15_000)]);
  });
  expect(outcome).toBe("ended");
});

test("notes that another copy of the application has open are waited for", async () => {
  const home = mkdtempSync(path.join(os.tmpdir(), "kessaro-shared-home-"));
  const env = { KESSARO_HOME: home };
  // The entries are awaited one after the other, so the first copy is up before the second one
  // starts and finds the notes taken.
  const copies = [await Application.start({ env }), await Application.start({ env })];
  try {
    const [first, second] = [await copies[0].window(), await copies[1].window()];
    await second.getByText("Your notes are open in another copy of Kessaro").waitFor();
    await clickNewDocument(first);
    await press(first, "shared");
    await first.waitForTimeout(1500);
    await first.evaluate(() => waitUntilChangesAreStored("test"));
    await copies[0].kill();
    await second.locator("aside [data-row]", { hasText: "shared" }).waitFor();
  } finally {
    for (const copy of copies) await copy.stop();
    rmSync(home, { recursive: true });
  }
});
