/*
 * Runs the real application on a small disk that is filled or write-protected while somebody
 * types, and checks that the typed text reaches the disk once it can be written again. A test puts
 * the application's home or data folder on a SmallDisk, fills it, types, makes room and polls
 * storedTexts, which reads the folder from outside the application. The application and the disk
 * are shared variables that a test assigns and afterEach takes down. Where no disk may be mounted,
 * the tests are skipped.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { chromium } from "playwright-core";
import { afterEach, expect, test, vi } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { mayMount, SmallDisk } from "./small_disk.ts";
import { storedTexts } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;

let application: Application;
let disk: SmallDisk;
// The application ends first, because its files lie on the disk that is then removed. The optional
// calls cover a first test that fails before both variables are set.
afterEach(async () => {
  await application?.stop();
  disk?.remove();
});

test.skipIf(!mayMount)(
  "a disk that is full or protected is named, and takes what was written as soon as it can",
  async () => {
    disk = new SmallDisk(40);
    const env = { KESSARO_HOME: disk.folder };
    application = await Application.start({ env });
    let page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await press(page, "Control+n", "full disk", "Enter", "before");
    await page.evaluate(() => waitUntilChangesAreStored("test"));

    disk.fill();
    // Eight times Enter and the same words: flat() turns the eight pairs into sixteen arguments,
    // which makes eight equal lines. nth(7) below counts from zero and so waits for the eighth.
    await press(page, ...Array(8).fill(["Enter", "while it is full"]).flat());
    await page.getByText("Your disk is full").waitFor();
    await application.openWindow();
    const second = await application.window(1);
    await second.getByText("full disk").first().click();
    await second.getByText("while it is full").nth(7).waitFor();
    await second.close();
    disk.makeRoom();
    await page.getByText("Your disk is full").waitFor({ state: "hidden" });
    // The notice goes with the write that was refused; those behind it follow.
    const stored = () => [...storedTexts(disk.folder).values()].filter((text) => text === "while it is full");
    // Exactly eight: seven would mean a lost line, nine one that was written twice when the
    // refused writes were tried again.
    await expect.poll(stored, { timeout: 30_000 }).toHaveLength(8);
    await application.kill();

    // The protection comes while the application is down, so that it meets the disk in this state
    // from its start on.
    disk.protect(true);
    await application.restart({ env });
    page = await application.window();
    const notice = page.locator("[data-test=refused-writes-banner]", {
      hasText: "cannot write to the folder of your notes",
    });
    await notice.waitFor();
    await page.getByText("while it is full").nth(7).click();
    await press(page, "End", " and protected");
    disk.protect(false);
    await notice.waitFor({ state: "hidden" });
    await expect.poll(() => [...storedTexts(disk.folder).values()]).toContain("while it is full and protected");
  },
);

test.skipIf(!mayMount)(
  "a disk that is full from the start loses no new note, also when the worker ends that gave the notes their numbers",
  async () => {
    disk = new SmallDisk(40);
    const env = { KESSARO_HOME: disk.folder };
    application = await Application.start({ env });
    const first = await application.window();
    await first.getByText("Write your first note").waitFor();
    await application.openWindow();
    const second = await application.window(1);
    await second.getByText("Write your first note").waitFor();
    disk.fill();
    await writeDocument(first, "first", "one");
    const [worker] = application.processes().filter(({ command }) => command.includes("NetworkService"));
    // SIGKILL cannot be handled, so the process has no moment to pass anything on. Both windows
    // write after it, the second one a new document.
    process.kill(worker.id, "SIGKILL");
    await writeDocument(second, "second", "two");
    await press(first, "Enter", "three");

    const texts = ["first", "one", "second", "two", "three"];
    // Answers the texts that are still missing, so a failed wait names them. The quotes let a text
    // match only as a whole string of the JSON: "one" is not found in "someone".
    const notKept = async () => {
      const kept = await first.evaluate(readKeptChanges);
      return texts.filter((text) => !kept.includes(`"${text}"`));
    };
    await expect.poll(notKept, { timeout: 30_000 }).toEqual([]);
    // A restart ends the memory of both pages, so it has to wait until all five texts are in the
    // browser's store. The full disk cannot be counted on to have them.
    await application.restart({ env });
    const page = await application.window();
    await page.getByText("Your disk is full").waitFor();
    for (const text of ["one", "three"]) await page.getByText(text, { exact: true }).waitFor();
    disk.makeRoom();
    const stored = () => [...storedTexts(disk.folder).values()];
    await expect.poll(stored, { timeout: 30_000 }).toEqual(expect.arrayContaining(texts));
  },
);

test.skipIf(!mayMount)(
  "with its own settings on that disk too, it writes on, and says why it cannot start",
  async () => {
    disk = new SmallDisk(100);
    application = await Application.start({ dataFolder: disk.folder });
    const page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await press(page, "Control+n", "full disk", "Enter", "before");
    await page.evaluate(() => waitUntilChangesAreStored("test"));
    disk.fill();
    await press(page, ...Array(8).fill(["Enter", "while it is full"]).flat(), "Enter");
    await page.getByText("Your disk is full").waitFor();
    disk.makeRoom();
    const stored = () =>
      [...storedTexts(application.homeFolder).values()].filter((text) => text === "while it is full");
    await expect.poll(stored, { timeout: 30_000 }).toHaveLength(8);
    await application.kill("SIGTERM");

    disk.protect(true);
    expect(await startAndAnswer(/cannot write to .+ not write-protected/, "Close")).toBe(1);
    disk.protect(false);
    disk.fill();
    // Room is made after the question has appeared and before the click, so the second attempt can
    // succeed. The renderer process that is polled for next shows that the start went on to a
    // page.
    await startAndAnswer(/Your disk is full/, "Try again", () => disk.makeRoom());
    await expect
      .poll(() => application.processes().some(({ command }) => command.includes("--type=renderer")), {
        timeout: 30_000,
      })
      .toBe(true);
    await application.restart();
    await (await application.window()).getByText("full disk").first().waitFor();
  },
);

/** In the page: what the browser has of changes that wait for the disk. */
async function readKeptChanges(): Promise<string> {
  const opening = indexedDB.open("keptChanges");
  await new Promise((resolve) => opening.addEventListener("success", resolve));
  const reading = opening.result.transaction("keptChanges").objectStore("keptChanges").getAll();
  await new Promise((resolve) => reading.addEventListener("success", resolve));
  opening.result.close();
  return JSON.stringify(reading.result);
}

/** The question comes in a browser of its own. Answers the exit code. */
async function startAndAnswer(words: RegExp, answer: string, meanwhile?: () => void): Promise<number | null> {
  const port = await findFreePort();
  // Not awaited yet: this settles when the process has ended, and that waits for the answer to the
  // question, which is clicked further down.
  const ended = application.startAgain({ env: { KESSARO_DEBUG_PORT: String(port) } });
  const browser = await vi.waitFor(() => chromium.connectOverCDP(`http://127.0.0.1:${port}`), 30_000);
  const dialog = await vi.waitUntil(() => browser.contexts()[0].pages()[0], 30_000);
  await dialog.getByText(words).waitFor();
  meanwhile?.();
  // The window may be gone before the driver has heard that the click arrived.
  await dialog
    .getByRole("button", { name: answer })
    .click()
    .catch(() => {});
  return ended;
}

async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose a free one. The server is closed before the number is handed
  // out, since the browser has to listen there itself.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await once(server.close(), "close");
  return port;
}
