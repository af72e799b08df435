/*
 * Measures the same printed book in the application's reader and in the library's bare viewer.
 * Chromium prints the book to a file, the application imports it, and the width of a page there
 * becomes the width in the bare viewer, so that both draw pages of the same size. The application
 * therefore has to be measured first. Both sides share the probe `pageLook` and the functions
 * `scroll` and `jumpFar`, and differ in how they open a book and reach a page.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import { dropPdf } from "../../e2e/written_pdf.ts";
import type { BenchRun } from "../bench_run.ts";
import { median, type Result } from "../measurement.ts";
import { serveBareViewer } from "./bare_viewer.ts";
import { bookToPrint } from "./book.ts";
import { installPageLook } from "./page_look.ts";

const PAGES = 500;
/** One after another, each far from the one before. */
const FAR_PAGES = [400, 60, 340, 120, 280];
const TIMES = 5;
const SCROLLED_MS = 10_000;
const PIXELS_A_MS = 3;
const LOOK_EVERY_MS = 100;
const REST_MS = 1000;
/**
 * How far ours may exceed the baseline: 200 ms there allow 240 ms here.
 */
const FACTOR = 1.2;
/** Of the looks at a page that scrolls. Without a blank one in the baseline, one in a hundred may still be. */
const LEAST_BLANKS = 1;

/**
 * The results of one viewer. Both sides fill the same keys, so that a row can compare them by key.
 */
interface Figures {
  opening: number;
  /** In percent. */
  blanks: number;
  jump: number;
}

/** A book in the reader, against the viewer that comes with the library for PDFs. */
export async function measureReader(run: BenchRun): Promise<Result[]> {
  const application = await Application.start();
  // The windows of the application lead to no other sites.
  const browser = await chromium.launch({
    executablePath: process.env.KESSARO_BROWSER,
    headless: false,
    args: ["--no-sandbox"],
  });
  try {
    const page = await application.window();
    const bare = await browser.newPage({ viewport: { width: 800, height: 740 } });
    run.say(`a book of ${PAGES} pages`);
    await bare.setContent(bookToPrint(PAGES));
    const file = path.join(mkdtempSync(path.join(os.tmpdir(), "book-")), "book.pdf");
    writeFileSync(file, await print(bare));

    const ours = await measureOurs(page, file);
    // No page is on screen to be measured until `measureOurs` has brought the book in.
    const { width } = (await page.locator("[data-pdf-page]").first().boundingBox())!;
    const viewer = await serveBareViewer(path.dirname(path.dirname(import.meta.dirname)), file);
    await bare.goto(`${viewer.address}?width=${width}`);
    const baseline = await measureBareViewer(bare).finally(viewer.close);
    // `least` keeps a baseline of zero from giving a budget of zero: without blank looks it is 1.2
    // * max(1, 0) = 1.2 percent.
    const row = (what: string, unit: Result["unit"], key: keyof Figures, least = 0): Result => ({
      what: `book of ${PAGES} pages, ${what}`,
      unit,
      ours: ours[key],
      baseline: baseline[key],
      budget: FACTOR * Math.max(least, baseline[key]),
    });
    return [
      row("to the first page", "ms", "opening"),
      row("blank while scrolling", "%", "blanks", LEAST_BLANKS),
      row("a jump over many pages", "ms", "jump"),
    ];
  } finally {
    await browser.close();
    await application.stop();
  }
}

async function print(page: Page): Promise<Buffer> {
  const session = await page.context().newCDPSession(page);
  const { data } = await session.send("Page.printToPDF", { preferCSSPageSize: true });
  return Buffer.from(data, "base64");
}

async function measureBareViewer(page: Page): Promise<Figures> {
  // The page sets its globals only after its module script has awaited the viewer.
  await page.waitForFunction(() => "openBook" in globalThis);
  await page.evaluate(installPageLook, "data-page-number");
  const openings: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    // In the first round no book is open, which `closeBook` allows. Each later round starts from a
    // viewer that has let go of its book.
    await page.evaluate("closeBook()");
    openings.push(await page.evaluate(() => pageLook.untilSharp(() => (globalThis as any).openBook())));
  }
  const blanks = await scroll(page);
  const jump = await jumpFar(page, (number) => (globalThis as any).showPage(number));
  return { opening: median(openings), blanks, jump };
}

async function measureOurs(page: Page, file: string): Promise<Figures> {
  await page.bringToFront();
  await page.evaluate(installPageLook, "data-pdf-page");
  await page.locator("aside").getByText("New document").waitFor();
  await dropPdf(page, "book.pdf", readFileSync(file));
  await page.locator("[data-pdf-page] canvas").first().waitFor();
  await page.waitForTimeout(2000);
  const openings: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    // The import itself is not timed. Each round leaves the book, waits until its pages are gone
    // from the document, and times the way back.
    await page.locator("aside").getByText("All notes").click();
    await page.locator("[data-pdf-page]").waitFor({ state: "detached" });
    openings.push(
      await page.evaluate(() =>
        pageLook.untilSharp(() => document.querySelector<HTMLElement>('[aria-label="Back"]')!.click()),
      ),
    );
  }
  const blanks = await scroll(page);
  // This function is sent to the page as source text, so it can use nothing from outside its own
  // body.
  const jump = await jumpFar(page, (number) => {
    const shown = document.querySelector("[data-pdf-page]")!;
    const { top, height } = shown.getBoundingClientRect();
    // Negative for a jump back: from page 400 to page 60 it is -340. Each step counts a page's
    // height and the gap, so a page 990 pixels high makes 990 * 802 / 792 = 1002.5.
    const pages = number - Number(shown.getAttribute("data-pdf-page"));
    const canvas = document.querySelector(".drawing-canvas")!;
    const { top: edge } = canvas.getBoundingClientRect();
    // Between two pages lies a gap of ten units.
    const deltaY = top - edge + (pages * height * 802) / 792;
    // One event carries the whole distance, so the reader has to jump and cannot scroll there in
    // steps.
    canvas.dispatchEvent(new WheelEvent("wheel", { deltaY, bubbles: true, cancelable: true }));
  });
  return { opening: median(openings), blanks, jump };
}

/** `show` runs in the page. Answers what is usual: a single jump may just miss a frame or two. */
async function jumpFar(page: Page, show: (number: number) => void): Promise<number> {
  const times: number[] = [];
  for (const number of FAR_PAGES) {
    // `show` is pasted in as text and called with the number. `untilSharp` accepts a first visible
    // page that is one off, as a jump may end with an edge of the neighbour in view.
    times.push(await page.evaluate(`pageLook.untilSharp(() => (${show})(${number}), ${number})`));
    await page.waitForTimeout(REST_MS);
  }
  return median(times);
}

/** Which part of the looks found a page with nothing on it, in percent. */
async function scroll(page: Page): Promise<number> {
  const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  // The wheel acts on what lies under the pointer, so it has to be over the book.
  await page.mouse.move(0.6 * width, height / 2);
  // The looks run on a timer in the page, apart from the wheel loop here. One every 100 ms makes
  // about 100 in ten seconds, so a single blank look weighs about one percent.
  const looking = await page.evaluateHandle(
    (ms) => setInterval(() => pageLook.blanks.push(pageLook.look().isBlank), ms),
    LOOK_EVERY_MS,
  );
  const startedAt = performance.now();
  for (let last = startedAt; last - startedAt < SCROLLED_MS; ) {
    await page.waitForTimeout(16);
    const now = performance.now();
    // The distance follows the time that has really passed: 20 ms make 60 pixels. A late step is
    // thus made up for, and both viewers are scrolled at the same speed.
    await page.mouse.wheel(0, PIXELS_A_MS * (now - last));
    last = now;
  }
  const blanks = await page.evaluate((timer) => {
    clearInterval(timer);
    return pageLook.blanks;
  }, looking);
  return (100 * blanks.filter(Boolean).length) / blanks.length;
}
