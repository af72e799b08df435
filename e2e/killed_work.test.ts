/*
 * Kills the application at random moments during different kinds of work, starts it again and
 * checks that nothing stored is lost and nothing is left half done. The tests share one
 * application and its database, which they also read directly from the disk. Since every round
 * adds to the same notes, a round either counts from what was there before or puts its number into
 * its texts. Drawing, marking and filling a table go through one common test, while imports,
 * practice and restores have their own.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { zipOf } from "#client/import_export/anki/test_packages.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";
import { dropPdf, LINE_HEIGHT, MARGIN, writtenPdf } from "./written_pdf.ts";

/** `npm run test:kills` has many more. */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 1);
const TIME_LIMIT_MS = 60_000 + KILLS * 60_000;
const FILES = 60;
/** All of them are on screen. */
const MOST = 12;

let application: Application;
let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-killed-"));
  mkdirSync(path.join(folder, "vault"));
  for (let i = 0; i < FILES; i++) writeFileSync(path.join(folder, "vault", `Cell ${i}.md`), `- wall ${i}\n  - thin\n`);
  application = await Application.start();
  // Waits until the application is ready for a first note, so that the first kill doesn't meet it
  // while it is starting.
  await (await application.window()).getByText("Write your first note").waitFor();
});
afterAll(async () => {
  await application?.stop();
  rmSync(folder, { recursive: true });
});

/** The main process alone leaves the others the time to end in order. */
async function killAndRestart(): Promise<Page> {
  for (const { id } of application.processes()) {
    try {
      process.kill(id, "SIGKILL");
    } catch {
      // It has ended with one of the others.
    }
  }
  // The windows from before the kill are gone with it, so callers have to go on with the page
  // returned here.
  await application.restart();
  return application.window();
}

const inDatabase = <Value>(sql: string) =>
  storedColumn<Value>(path.join(notesFolderIn(application.homeFolder), "kessaro.db"), sql);

const placeOnPage = (page: Page, x: number, y: number) =>
  page.evaluate(
    ([x, y]) => {
      // Asks the canvas itself where a point lies in the window, so the result holds for any zoom
      // and scroll position.
      const { clientX, clientY } = (globalThis as any).drawingCanvas.zoomModule.workspaceToClientPoint({ x, y });
      return [clientX, clientY] as const;
    },
    [x, y] as const,
  );

async function drag(page: Page, from: readonly [number, number], to: readonly [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  // Several steps send moves in between, as a hand would, instead of one jump to the end.
  await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
}

async function openImport(page: Page): Promise<void> {
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill("Import");
  await page.getByRole("option", { name: "Import" }).first().click();
}

/**
 * What `stored` finds includes earlier rounds, while `shown` counts in the open document alone.
 * The test has to subtract the earlier ones before it compares the two.
 */
interface Work {
  /** How those of its documents begin. */
  title: string;
  begin(page: Page, round: number): Promise<void>;
  /** Makes one more of what is counted. */
  goOn(page: Page, count: number): Promise<void>;
  /** Finds how many are on the disk, in all rounds. */
  stored: string;
  /** In the document of this round. */
  shown(page: Page): Promise<number>;
}

const works: Record<string, Work> = {
  "marks in a PDF": {
    title: "Cells",
    async begin(page, round) {
      const lines = Array.from({ length: 30 }, (_, line) => `The pump moves ion number ${line}.`);
      await dropPdf(page, `Cells ${round}.pdf`, await writtenPdf(lines, ["Another page."]));
      await page.getByRole("toolbar", { name: "Reading tools" }).waitFor();
      const pages = () => page.evaluate(() => (globalThis as any).drawingCanvas?.store.getPagesInfo().length);
      // The words can be selected once the pages are known.
      await expect.poll(pages).toBe(2);
    },
    async goOn(page, count) {
      // A point 8 below the top of the line with that number. The drag starts 5 left of the
      // margin, so the first letter is marked too. Each mark stays on one line and thus counts as
      // one rectangle.
      const y = MARGIN + count * LINE_HEIGHT + 8;
      await drag(page, await placeOnPage(page, MARGIN - 5, y), await placeOnPage(page, 300, y));
      await page.getByRole("button", { name: "Green Highlight" }).click();
    },
    stored: "SELECT count(*) FROM quanta WHERE doc ->> '$.applied_powerups.n.v'",
    shown: (page) => page.locator(".zq-pdf-highlight-rect").count(),
  },
  "strokes on a canvas": {
    title: "Drawing of",
    async begin(page) {
      await press(page, "Control+Shift+p");
      await page.getByPlaceholder("Find a command").fill("New drawing");
      await page.getByRole("option", { name: "New drawing" }).click();
      await page.locator(".drawing-canvas").waitFor();
    },
    async goOn(page, count) {
      const { x, y } = (await page.locator(".drawing-canvas").boundingBox())!;
      // The strokes lie 10 pixels apart: the first starts at 50 below the top of the canvas, the
      // twelfth at 160.
      await drag(page, [x + 150, y + 50 + count * 10], [x + 400, y + 55 + count * 10]);
    },
    stored: "SELECT count(*) FROM quanta, json_each(doc, '$.drawing_items') WHERE json_type(value, '$.i') = 'object'",
    shown: (page) => page.evaluate(() => (globalThis as any).drawingCanvas?.store.size ?? 0),
  },
  "rows of a table": {
    title: "Terms",
    async begin(page, round) {
      await writeDocument(page, `Terms ${round}`, "/t");
      await page.getByText("Table", { exact: true }).first().waitFor();
      await press(page, "Enter");
      await page.locator(".outline-table-cell.is-active").waitFor();
    },
    // Enter leads on to the next row, so the next term can be typed at once.
    goOn: (page, count) => press(page, `term ${count}`, "Enter"),
    stored: "SELECT count(*) FROM quanta WHERE doc ->> '$.key[0]' LIKE 'term %'",
    // The digit leaves out the empty row that waits for the next term.
    shown: (page) => page.locator(".outline-table-row", { hasText: /term \d/ }).count(),
  },
};

test.each(Object.keys(works))(
  "killed meanwhile, %s are there as far as they were stored",
  {
    timeout: TIME_LIMIT_MS,
  },
  async (name) => {
    // Taken out of their object, these functions have no `this`, so an entry of `works` must not
    // rely on it.
    const { title, begin, goOn, stored, shown } = works[name]!;
    const onDisk = () => inDatabase<number>(stored)[0]!;
    for (let round = 0; round < KILLS; round++) {
      let page = await application.window();
      // What earlier rounds have stored. With 12 from them and 19 on the disk at the end, the
      // document of this round has to show 7.
      const ofOthers = onDisk();
      await page.locator("aside").getByText("All notes").click();
      // A canvas still open from the round before would otherwise pass for the new one in `begin`.
      await page.locator(".drawing-canvas").waitFor({ state: "detached" });
      await begin(page, round);
      const end = Date.now() + 2000 + Math.random() * 2000;
      // Goes on for two to four seconds, and longer if nothing of this round is stored yet,
      // because a kill before that would show nothing. It ends at `MOST` in either case, which is
      // why the next line waits once more.
      for (let count = 0; count < MOST && (Date.now() < end || onDisk() === ofOthers); count++) await goOn(page, count);
      await expect.poll(onDisk).toBeGreaterThan(ofOthers);
      const before = onDisk();
      page = await killAndRestart();
      await page.locator("aside").getByText("All notes").click();
      // The last edited stands first.
      await page.locator("main").getByText(title).first().click();
      // More than before is fine: changes that were still on their way at the kill may be stored
      // after the start.
      expect(onDisk()).toBeGreaterThanOrEqual(before);
      // What the browser had kept is stored a moment after the start.
      await expect.poll(async () => (await shown(page)) - (onDisk() - ofOthers)).toBe(0);
    }
  },
);

test("killed meanwhile, an import leaves nothing or all, and goes through the next time", {
  timeout: TIME_LIMIT_MS,
}, async () => {
  const imported = () => inDatabase<string>("SELECT _id FROM quanta WHERE doc ->> '$.srcZibId' LIKE 'file:%'").length;
  const startImport = async (page: Page) => {
    await openImport(page);
    const input = page.locator("[data-test=import-file]");
    // Makes the input for files take a whole folder, so that the import gets its 60 files at once.
    await input.evaluate((element: HTMLInputElement) => Object.assign(element, { webkitdirectory: true }));
    await input.setInputFiles(path.join(folder, "vault"));
    await page.getByText("Importing notes").waitFor();
  };
  let page = await application.window();
  for (let round = 0; round < KILLS; round++) {
    await startImport(page);
    await page.waitForTimeout(Math.random() * 1500);
    page = await killAndRestart();
    // Either none or all 60. This also holds for a round that follows a complete import, since the
    // same files must not be added twice.
    expect([0, FILES]).toContain(imported());
  }
  await startImport(page);
  // The one that was killed may have been through.
  await page.getByText(/\d (?:files )?added/).waitFor();
  await expect.poll(imported).toBe(FILES);
});

/** What people have done is on the disk by then, whatever the application is about to do. */
const SAFE_AFTER_MS = 3000;

test("killed meanwhile, practice has every answer that was given more than three seconds ago", {
  timeout: TIME_LIMIT_MS,
}, async () => {
  // Without any cards the sum is null, which becomes 0.
  const answersOnDisk = () => inDatabase<number>("SELECT sum(json_array_length(doc, '$.h')) FROM cards")[0] ?? 0;
  let page = await application.window();
  for (let round = 0; round < KILLS; round++) {
    const cards = Array.from({ length: MOST }, (_, i) => `question ${round}.${i}>>answer`);
    await writeDocument(page, `Cards ${round}`, ...cards);
    await page.getByRole("button", { name: `Practice ${MOST}` }).click();
    await page.locator(".queue-card").waitFor();
    const before = answersOnDisk();
    const answeredAt: number[] = [];
    const end = Date.now() + SAFE_AFTER_MS + Math.random() * 4000;
    while (answeredAt.length < MOST && Date.now() < end) {
      await press(page, "Space");
      // The button appears once the answer is uncovered. Pressing 3 earlier would not rate the
      // card, yet its time would be noted.
      await page.getByRole("button", { name: /Good.*(day|h)/ }).waitFor();
      await press(page, "3");
      answeredAt.push(Date.now());
    }
    const killedAt = Date.now();
    page = await killAndRestart();
    // With answers after 1, 2.5 and 4 seconds and a kill after 6, the first two are older than
    // three seconds and have to be there. The third may be there as well, so the comparison allows
    // for more.
    const safe = answeredAt.filter((time) => time < killedAt - SAFE_AFTER_MS);
    expect(answersOnDisk() - before).toBeGreaterThanOrEqual(safe.length);
  }
});

test("killed meanwhile, a restore leaves what was there or all of the backup", { timeout: TIME_LIMIT_MS }, async () => {
  const NOTES = 3000;
  const toBytes = (documents: object[]) => new TextEncoder().encode(JSON.stringify({ docs: documents }));
  const count = (text: string) => inDatabase(`SELECT _id FROM quanta WHERE doc ->> '$.key[0]' = '${text}'`).length;
  let page = await application.window();
  for (let round = 0; round < KILLS; round++) {
    // The number of the round keeps notes from earlier rounds out of both counts.
    const [restored, own] = [`restored ${round}`, `own ${round}`];
    const notes = Array.from({ length: NOTES }, (_, i) => ({
      _id: `${round}.${i}`.padStart(17, "0"),
      key: [restored],
      type: 3,
      v: 5,
    }));
    const backup = await zipOf({ "zib.json": toBytes(notes), "cards.json": toBytes([]) });
    await writeDocument(page, own);
    // The document has to be on the disk before the restore begins. Otherwise a kill could leave
    // neither it nor the backup, and the check at the end would fail without the restore being the
    // cause.
    await expect.poll(() => count(own)).toBe(1);
    await openImport(page);
    const buffer = Buffer.from(await backup.arrayBuffer());
    await page.locator("[data-test=import-file]").setInputFiles({ name: "saved.zib", mimeType: "", buffer });
    await page.getByText("Replace everything").click();
    await page.locator("[data-test=import-start]").click();
    await page.getByRole("button", { name: "Delete and replace" }).click();
    await page.waitForTimeout(Math.random() * 5000);
    page = await killAndRestart();
    // Either the own document without anything from the backup, or all 3000 notes without the own
    // document. A mixture of the two, or a part of the backup, fails.
    expect([
      [0, 1],
      [NOTES, 0],
    ]).toContainEqual([count(restored), count(own)]);
  }
});
