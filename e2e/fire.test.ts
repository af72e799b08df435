/*
 * Damages, moves or deletes the files of the notes, changes the clock, pastes hostile content and
 * kills the processes, then checks that the notes are still there or that the window says what is
 * wrong. Before every test `beforeEach` writes and stores a document "fire" with the line "first"
 * and an empty one, which is what `expectDocument` looks for later. The tests share one
 * application and one `page` variable, which has to be set again after a restart. Files are
 * exchanged while the application is stopped, except where losing them during use is the point.
 */
import {
  closeSync,
  copyFileSync,
  existsSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { setClockAhead } from "./shifted_clock.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { clickNewDocument } from "./written_notes.ts";

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;

/**
 * For steps that follow a restart, a repair or a very large paste, which can outlast the usual
 * waiting time.
 */
const SLOWLY = { timeout: 120_000 };
const HOUR_MS = 3_600_000;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

beforeEach(async () => {
  await clickNewDocument(page);
  await press(page, "fire", "Enter", "first", "Enter");
  await untilStored();
});

/**
 * Zero-width characters are removed, so an empty line that holds just such a character compares
 * equal to "".
 */
const lines = () =>
  page
    .locator(".outline-text")
    .evaluateAll((texts) => texts.map((text) => text.textContent.replace(/[\u200B\u2060\uFEFF]/g, "")));

/** A window that could not read its notes may have turned to the list of all notes. */
async function expectDocument(): Promise<void> {
  await page.getByRole("tab", { name: "fire" }).first().click(SLOWLY);
  await expect.poll(lines, SLOWLY).toEqual(["first", ""]);
}

/**
 * Looked up on every call, because the home folder is known only once the application has started.
 */
const notesFolder = () => notesFolderIn(application.homeFolder);

async function untilStored(): Promise<void> {
  // What is being typed is handed over after a short rest.
  await page.waitForTimeout(1500);
  // Runs inside the page. Called without the rest before it, it could return while the last typed
  // words have not been handed over yet.
  await page.evaluate(() => waitUntilChangesAreStored("test"));
}

/**
 * Storing comes first, so that a test checks what was on the disk and not how fast the kill was.
 * The page is fetched anew, since the old one ended with its process.
 */
async function killAndStart(): Promise<void> {
  await untilStored();
  await application.restart();
  page = await application.window();
  await page.locator(".outline-title").waitFor(SLOWLY);
}

test("notes whose folder is deleted while they are open are written anew", async () => {
  rmSync(notesFolder(), { recursive: true });
  await press(page, "second");
  await killAndStart();
  await expect.poll(lines, SLOWLY).toEqual(["first", "second"]);
});

test("a folder that is moved away is asked for, and what was written meanwhile comes into it", async () => {
  const folder = notesFolder();
  renameSync(folder, `${folder} moved`);
  await press(page, "second");
  await page.getByText("The folder of your notes is missing").waitFor();
  // The folder has to be back before Reload is clicked, as the reloaded window looks for it again.
  renameSync(`${folder} moved`, folder);
  await page.getByRole("button", { name: "Reload" }).click();
  await expect.poll(lines, SLOWLY).toEqual(["first", "second"]);
});

test("when all notes are gone at a start, nothing is made in their place, and they open once they are back", async () => {
  await application.kill();
  // This is the folder above the one of the notes, so everything beside them is gone as well.
  const folder = path.dirname(notesFolder());
  renameSync(folder, `${folder} moved`);
  await application.restart();
  page = await application.window();
  await page.getByText("The folder of your notes is missing").waitFor();
  // Checked while the message is showing: a start that created an empty folder here would also
  // block the renaming below.
  expect(existsSync(folder)).toBe(false);
  renameSync(`${folder} moved`, folder);
  // The keys work, too.
  await press(page, "Tab", "Enter");
  await expect.poll(lines, SLOWLY).toEqual(["first", ""]);
});

test("after a night's sleep, and with a clock that was set ahead and back, writing goes on", async () => {
  // SIGSTOP freezes the processes and SIGCONT lets them go on, much as a sleeping computer does.
  // The three seconds are counted in the test's own process, which is not frozen.
  const processes = application.processes();
  for (const { id } of processes) process.kill(id, "SIGSTOP");
  await sleep(3000);
  for (const { id } of processes) process.kill(id, "SIGCONT");
  await setClockAhead(page, 8 * HOUR_MS);
  await press(page, "next morning", "Enter");
  // The shift counts from the real time and is not added to the one before: 32 hours are a day
  // after the 8, and 0 is the present again.
  await setClockAhead(page, 32 * HOUR_MS);
  await press(page, "a day ahead", "Enter");
  await untilStored();
  await setClockAhead(page, 0);
  // This change seems to be older than the one that it replaces.
  await press(page, "ArrowUp", "End", " and back", "ArrowDown", "today again");
  await killAndStart();
  await expect.poll(lines, SLOWLY).toEqual(["first", "next morning", "a day ahead and back", "today again"]);
});

test("whatever is pasted is only text", async () => {
  // The same statement is put into a script, event handlers, a link and a frame. If any of them
  // ran, the flag would exist on the page's global object.
  const harm = "globalThis.isHarmed = true";
  await paste(page, {
    "text/html": `<script>${harm}</script><p onclick="${harm}">a <a href="javascript:${harm}">link</a><img src="x" onerror="${harm}"></p>
     <iframe src="javascript:parent.${harm}"></iframe><svg onload="${harm}"></svg>`,
  });
  await expect.poll(lines).toEqual(["first", "a link"]);
  // The click gives the handler of the paragraph and the address of the link their chance to run
  // before the flag is checked.
  await page.getByText("link").click();
  expect(await page.evaluate(() => "isHarmed" in globalThis)).toBe(false);

  await press(page, "End", "Enter");
  await paste(page, { "text/plain": "/home/me/strange\r\nname\n.txt" });
  // Both "\r\n" and "\n" end a line, so the strange path becomes three lines of plain text.
  await expect.poll(lines).toEqual(["first", "a link", "/home/me/strange", "name", ".txt"]);

  await press(page, "Enter");
  // Five characters a million times make 5,000,000. With "end" behind them, 5,000,003 are expected
  // after the restart, compared by length alone.
  const long = "word ".repeat(1_000_000);
  await paste(page, { "text/plain": long });
  await press(page, "end");
  await killAndStart();
  await expect.poll(async () => (await lines()).at(-1)?.length, SLOWLY).toBe(`${long}end`.length);
});

test("a pasted picture whose name has line breaks and leads elsewhere is kept among the notes' own files", async () => {
  // The picture is drawn in the page and handed over in a paste event made by hand, which lets the
  // file carry a name with "../" and line breaks.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d")!.fillRect(0, 0, 20, 20);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(
      new File([await canvas.convertToBlob()], "../strange\r\nname\n.png", { type: "image/png" }),
    );
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  });
  // The natural width is 0 until an image has loaded, so 40 shows that the picture's data was
  // really read, before and after the restart.
  const width = () => page.locator(".outline-text img").evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width, SLOWLY).toBe(40);
  await killAndStart();
  await expect.poll(width, SLOWLY).toBe(40);
  // There is exactly one file, and its name has neither a path nor a line break in it.
  expect(readdirSync(path.join(notesFolder(), "files"))).toEqual([expect.stringMatching(/^[\w-]+\.png$/)]);
});

test("a file that was cut is named as damaged, and left as it is until a backup stands in its place", async () => {
  // SIGTERM, unlike SIGKILL, can be handled, which gives the process a chance to close its
  // database. The copy takes the main file alone and would lack whatever still stood in the "-wal"
  // file.
  await application.kill("SIGTERM");
  const file = path.join(notesFolder(), "kessaro.db");
  copyFileSync(file, `${file}.backup`);
  const half = Math.floor(statSync(file).size / 2);
  truncateSync(file, half);
  await application.restart();
  page = await application.window();
  await page.getByText("The file of your notes is damaged").waitFor();
  await page.getByRole("button", { name: "Open the folder with the daily backups" }).waitFor();
  // The size is still that of the cut file, so the start has not written a new database over it.
  expect(statSync(file).size).toBe(half);

  await application.kill();
  // These files belong to the damaged database. Left in place, SQLite could apply them to the
  // backup that takes over its name. `force` ignores those that do not exist.
  for (const rest of ["-wal", "-shm"]) rmSync(file + rest, { force: true });
  renameSync(`${file}.backup`, file);
  await application.restart();
  page = await application.window();
  await expectDocument();
});

test("the repair makes anew what cannot be read of the indexes and the search", async () => {
  await application.kill("SIGTERM");
  const file = path.join(notesFolder(), "kessaro.db");
  const damaged = "'quanta_x', 'sqlite_autoindex_quanta_1', 'search_text_data'";
  // The root page is where the tree of an index or table begins, so overwriting it makes that tree
  // unreadable. The table with the notes themselves is not in the list.
  const pages = storedColumn<number>(file, `SELECT rootpage FROM sqlite_schema WHERE name IN (${damaged})`);
  const handle = openSync(file, "r+");
  // Pages are counted from 1 and taken to be 4096 bytes long, so page 3 begins at byte 8192. This
  // `page` is a number and hides the window's `page` inside the loop.
  for (const page of pages) writeSync(handle, Buffer.alloc(4096, 7), 0, 4096, (page - 1) * 4096);
  closeSync(handle);
  await application.restart();
  page = await application.window();
  await page.getByRole("button", { name: "Repair the database" }).click();
  await expectDocument();
  await expect.poll(() => storedColumn(file, "SELECT name FROM sqlite_schema"), SLOWLY).toContain("search_text");
});

test("a setting that can't be read is put aside by the repair, and the others are there", async () => {
  await application.kill("SIGTERM");
  const database = new Database(path.join(application.homeFolder, "kessaro", "kessaro-me", "kessaro.db"));
  // The brackets are balanced and the JSON is well formed, but 1100 levels are more than the 1000
  // that SQLite's JSON functions accept.
  const deep = `{"value":${"[".repeat(1100)}${"]".repeat(1100)}}`;
  database.prepare("INSERT INTO user_data (_id, doc) VALUES ('deep', ?)").run(deep);
  database.close();
  await application.restart();
  page = await application.window();
  // Here the repair is offered only after this text is opened.
  await page.getByText("Reloading does not help").click();
  await page.getByRole("button", { name: "Repair the database" }).click();
  await expectDocument();
});

test("without the damaged file of its settings it starts again, and finds the notes", async () => {
  await application.kill("SIGTERM");
  const file = path.join(application.homeFolder, "kessaro", "kessaro-browser", "kessaro.db");
  for (const rest of ["-wal", "-shm"]) rmSync(file + rest, { force: true });
  // 12,000 bytes of plain text without the header of a SQLite file. The notes are in another
  // folder and are not touched.
  writeFileSync(file, "no database ".repeat(1000));
  await application.restart();
  page = await application.window();
  // The wait is set up before the click, since the page could otherwise close before anyone
  // listens. The application then starts itself, so the test has to connect to the new process.
  const pageEnds = page.waitForEvent("close");
  await page.getByRole("button", { name: "Start again" }).click();
  await pageEnds;
  await application.connectAnew();
  page = await application.window();
  await expectDocument();
});

test("beside notes that are missing one can begin others, and no window that asks for the missing ones disturbs them", async () => {
  await application.kill("SIGTERM");
  const file = path.join(notesFolder(), "kessaro.db");
  // Only the file moves and its folder stays, so the message speaks of a missing file, not a
  // missing folder.
  renameSync(file, `${file} moved`);
  await application.restart();
  page = await application.window();
  await page.getByRole("button", { name: "New knowledge base" }).click();
  await page.getByText("Write your first note").waitFor();

  await press(page, "Control+Shift+N");
  const other = (await application.windows(2)).find((window) => window !== page)!;
  await other.getByText("My notes 2").click();
  // Matched exactly, because "My notes" is also the beginning of "My notes 2".
  await other.getByText("My notes", { exact: true }).click();
  const complaint = "The file of your notes is missing";
  await other.getByText(complaint).waitFor();
  // Both windows share a worker, which ends when it cannot open a database.
  await expect(page.getByText(complaint).waitFor({ timeout: 10_000 })).rejects.toThrow("Timeout");
  await clickNewDocument(page);
  await press(page, "beside");
  await untilStored();

  renameSync(`${file} moved`, file);
  await other.reload();
  // The second window becomes the shared page. It shows the old notes again, without what was
  // written beside them.
  page = other;
  await expect.poll(lines, SLOWLY).toEqual(["first", ""]);
});

test("a window whose document a backup doesn't have begins with all notes", async () => {
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  await page.locator("aside").getByText("New document").waitFor();
  // The test before has begun other notes beside these.
  await page.waitForFunction(() => "graph" in globalThis);
  // The id is read from the window itself, because with two sets of notes the folder has to be the
  // one that this window shows.
  const folderOfWindow = `kessaro-${await page.evaluate<string>("graph().knowledgeBaseId")}`;
  await application.kill("SIGTERM");
  const file = path.join(application.homeFolder, "kessaro", folderOfWindow, "kessaro.db");
  // The backup is made before the next document exists, so the window will come back to a document
  // that the restored file does not have.
  copyFileSync(file, `${file}.backup`);
  await application.restart();
  page = await application.window();
  await clickNewDocument(page);
  await press(page, "later", "Enter");
  // What is not on the disk by then is kept apart, and comes back into the restored notes.
  await untilStored();
  await application.kill("SIGTERM");
  for (const rest of ["-wal", "-shm"]) rmSync(file + rest, { force: true });
  renameSync(`${file}.backup`, file);
  await application.restart();
  page = await application.window();
  await expect.poll(() => page.url(), SLOWLY).toMatch(/\/notes$/);
});
