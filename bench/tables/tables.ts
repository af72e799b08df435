/*
 * Drives the real application to build one large table by pasting, restarts it, and then measures
 * three things: opening the document, typing a letter in a cell and moving with an arrow key. The
 * table has to be stored before the restart, and the document has to be left before each opening,
 * or the times would belong to something else. Two of the helpers' functions run inside the page
 * and hand back plain numbers; the medians are compared with fixed budgets.
 */
import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import { paste } from "../../e2e/paste.ts";
import { press } from "../../e2e/press.ts";
import type { BenchRun } from "../bench_run.ts";
import { startKeyClock } from "../key_presses/key_clock.ts";
import { median, type Result } from "../measurement.ts";

const ROWS = 3000;
const COLUMNS = 10;
const OPEN_MS = 1000;
/** As for lines. */
const KEY_MS = 24;
const TIMES = 30;
const LONGEST_PASTE_MS = 600_000;
/** The application goes on with what follows from 30,000 new notes, and would do so after the restart. */
const AFTER_PASTE_MS = 30_000;

/** A table of 3,000 rows and 10 columns: from a click on its document to its first rows, and from keys to paint. */
export async function measureTables(run: BenchRun): Promise<Result[]> {
  const application = await Application.start();
  try {
    let page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await press(page, "Control+n");
    await page.locator(".outline-title:focus").waitFor();
    await press(page, "Large table", "Enter", "/grid");
    await page.getByText("Simple Table").waitFor();
    await press(page, "Enter");
    await page.locator(".outline-table-cell.is-active").waitFor();
    await press(page, "Escape");
    run.say(`pasting ${ROWS} rows`);
    // Each cell names its own place, with tabs between cells and line breaks between rows. Row 2
    // begins "2 0", "2 1", and the last cell of all reads "2999 9", which is how the end of the
    // paste is recognised.
    const cellsOf = (row: number) => Array.from({ length: COLUMNS }, (_, column) => `${row} ${column}`).join("\t");
    await paste(page, { "text/plain": Array.from({ length: ROWS }, (_, row) => cellsOf(row)).join("\n") });
    const last = page.locator(".outline-table-cell.is-active", { hasText: `${ROWS - 1} ${COLUMNS - 1}` });
    await last.waitFor({ timeout: LONGEST_PASTE_MS });

    // A string, since the function belongs to the page and is unknown to the types here. The
    // restart reads from the disk, so the rows have to be there first.
    await page.evaluate('waitUntilChangesAreStored("bench")');
    await page.waitForTimeout(AFTER_PASTE_MS);
    await application.restart();
    page = await application.window();
    // It was ended before the browser had written down where its window was.
    await page.locator("aside").getByText("Large table").click();
    await page.locator(".outline-table-text", { hasText: "0 0" }).first().waitFor();
    const opened: number[] = [];
    for (let i = 0; i < 3; i++) {
      // Goes to another document and waits until the table has left the page; otherwise
      // `timeOpening` would find the old rows and stop at its first look.
      await page.getByText("Today", { exact: true }).first().click();
      await page.locator(".outline-table").waitFor({ state: "detached" });
      // Playwright sends the function to the page as source text, so it can use nothing from this
      // module and gets the name as its argument.
      opened.push(await page.evaluate(timeOpening, "Large table"));
    }
    await page.evaluate(startKeyClock);
    // `nth` counts from 0, so this is the third cell of the fourth row.
    await page.locator(".outline-table-row").nth(3).locator(".outline-table-cell").nth(2).click();
    const letters = await timeKeys(page, "x");
    await press(page, "Escape");
    const arrows = await timeKeys(page, "ArrowDown");
    const row = (what: string, ours: number, budget: number): Result => ({
      what: `table of ${ROWS.toLocaleString("en")} rows: ${what}`,
      unit: "ms",
      ours,
      budget,
    });
    return [
      row("opening", median(opened), OPEN_MS),
      row("a letter in a cell", median(letters), KEY_MS),
      row("an arrow key", median(arrows), KEY_MS),
    ];
  } finally {
    await application.stop();
  }
}

async function timeKeys(page: Page, key: string): Promise<number[]> {
  // Drops what was noted for earlier clicks and keys, so the series holds its own presses.
  await page.evaluate(() => {
    keyClock.keys = [];
  });
  for (let i = 0; i < TIMES; i++) {
    await page.keyboard.press(key);
    // Gives each key time to be painted before the next one, and the last one time to be noted
    // before the list is read.
    await page.waitForTimeout(50);
  }
  return page.evaluate(() => keyClock.keys);
}

/** Runs in the page. Until the first cells have their words. */
async function timeOpening(name: string): Promise<number> {
  // Parents have the same text as the label inside them, so the one without children is taken.
  const links = [...document.querySelectorAll<HTMLElement>("aside *, nav *")];
  const link = links.find(({ textContent, children }) => textContent === name && children.length === 0)!;
  const startedAt = performance.now();
  link.click();
  // Looks once a frame and waits for a frame before the first look, so the result is at least the
  // time to the next frame.
  do await new Promise((resolve) => requestAnimationFrame(resolve));
  while (!document.querySelector(".outline-table-row:nth-of-type(2) .outline-table-text")?.textContent.trim());
  return performance.now() - startedAt;
}
