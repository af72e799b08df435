/*
 * Fills a knowledge base with PDFs, recordings, drawings and a page of live lists, then measures
 * starting, typing, searching, choosing cards and memory. Typing is timed once before anything is
 * added, as the baseline for typing above the lists. `addEverything` works through the window as a
 * person would, but learns from the database when something is stored and which ids it got. With
 * these ids the rounds of work open one item of each kind after the other. Memory is read last,
 * after the minutes of use.
 */
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { soundFile } from "../../e2e/microphone.ts";
import { press } from "../../e2e/press.ts";
import { storedColumn } from "../../e2e/stored_notes.ts";
import { type DroppedFile, dropFiles, writtenPdf } from "../../e2e/written_pdf.ts";
import type { BenchRun } from "../bench_run.ts";
import { fillCanvas } from "../canvas/canvas.ts";
import { CHOOSING_MS, chooseCards, SECOND_START_MS, typeSentence } from "../everyday_use/everyday_use.ts";
import { openNotes, practise, writeLines } from "../everyday_use/memory.ts";
import { endWithoutBackup, memoryOfProcesses } from "../everyday_use/processes.ts";
import { openFirstLine } from "../everyday_use/steps.ts";
import { median, percentile95, type Result } from "../measurement.ts";
import { openSearchable, SEARCH_MS, searchAsYouType } from "../search/search.ts";
import { fillWithLists } from "./live_lists.ts";

/**
 * How many of each are added. The keys are also the beginnings of their names and the keys of the
 * ids that `addEverything` answers.
 */
const KINDS = { Paper: 50, Lecture: 100, Drawing: 20 };
const LISTS = 30;
const OVERVIEW = "Overview of all subjects";
const PAGES_OF_A_PAPER = 12;
const STROKES = 500;
const WINDOW_MB = 1024;
const SLOWER = 1.2;

/** A window with live lists on its page, among notes, PDFs, recordings and drawings: what holds with notes alone has to hold here. */
export async function measureEverything(run: BenchRun): Promise<Result[]> {
  return openSearchable(run, run.notes, async (application, firstPage, { homeFolder, folder, longDocuments }) => {
    // Has to come before the additions, as its budget and baseline rest on notes alone: 20 ms
    // before allow 24 ms after.
    const typingBefore = percentile95(await typeSentence(firstPage));
    run.say("adding PDFs, recordings, drawings and live lists");
    const ids = await addEverything(firstPage, path.join(folder, "kessaro.db"));

    // A window notes where it is a while after it has gone there.
    await sleep(10_000);
    run.say("using all of them");
    // Ends the browser in order first, unlike a plain kill, so that it still writes down which
    // page the window was on. The end isn't part of the time.
    const start = async () => {
      await endWithoutBackup(application);
      const startedAt = Date.now();
      await application.restart({ env: { KESSARO_HOME: homeFolder } });
      const page = await application.window();
      await openFirstLine(page, OVERVIEW);
      return { page, took: Date.now() - startedAt };
    };
    // The first start after the additions isn't counted. The next one is, and its page is used
    // from here on.
    await start();
    const { page, took: secondStart } = await start();
    await page.waitForFunction(() => "qa" in globalThis);
    const open = (id: string) => page.evaluate(`qa("${id}").then((zib) => zib.zoomIntoZib())`);
    // The window has opened on the overview, so the sentence goes into the line above the live
    // lists.
    const typing = percentile95(await typeSentence(page));
    const searching = percentile95(await searchAsYouType(page));
    const choosing = median(await page.evaluate(chooseCards));

    const endsAt = Date.now() + run.minutes * 60_000;
    // The minutes are checked between rounds, so the last round may go beyond them.
    for (let round = 0; Date.now() < endsAt; round++) {
      for (const { id } of longDocuments) {
        await open(id);
        await writeLines(page);
      }
      // Each kind has an element that shows it is really there: a drawn page, the position in the
      // recording, the canvas.
      for (const [kind, shown] of [
        ["Paper", "[data-pdf-page] canvas"],
        ["Lecture", "[aria-label=Position]"],
        ["Drawing", ".drawing-canvas"],
      ] as const) {
        // Takes another item each round and begins again at the end of its kind. Round 53 opens
        // the papers at index 3, the lectures at 53 and the drawings at 13.
        await open(ids[kind][round % KINDS[kind]]!);
        await page.locator(shown).first().waitFor();
        await page.mouse.wheel(0, 2000);
        await page.waitForTimeout(2000);
      }
      await open(ids.overview);
      await writeLines(page);
      await openNotes(page);
      await practise(page);
    }
    // The name of the role has to match the one in `processes.ts`. It is a sum over all renderer
    // processes, so it covers more than the window's own.
    const memory = memoryOfProcesses(application)["windows and heavy worker"]!;

    const row = (what: string, unit: Result["unit"], ours: number, budget: number, baseline?: number): Result => {
      return { what: `everything in use: ${what}`, unit, ours, baseline, budget };
    };
    return [
      row("second start to an editable line", "ms", secondStart, SECOND_START_MS),
      row(`typing above ${LISTS} live lists, 95 of 100 keys`, "ms", typing, SLOWER * typingBefore, typingBefore),
      row("searching, 95 of 100 keys", "ms", searching, SEARCH_MS),
      row("choosing the cards of the day", "ms", choosing, CHOOSING_MS),
      row(`memory of the window and its worker after ${run.minutes} min`, "MB", memory, WINDOW_MB),
    ];
  });
}

/** Answers the ids of what was added. */
async function addEverything(page: Page, database: string) {
  // The highest `y` before anything is added. `idsOf` looks only above it, so generated notes with
  // a similar name don't count unless they are written again.
  const [before] = storedColumn<number>(database, "SELECT max(y) FROM quanta");
  const idsOf = (name: string) =>
    storedColumn<string>(database, `SELECT _id FROM quanta WHERE y > ${before} AND doc ->> '$.key[0]' LIKE '${name}%'`);
  // Polls without a limit, since reading in so many files may take long.
  const untilStored = async (name: string, count: number) => {
    while (idsOf(name).length < count) await sleep(1000);
  };

  await dropFiles(page, ...(await writeFiles()));
  // The space after the kind belongs to the name, as in "Paper 1".
  for (const kind of ["Paper", "Lecture"] as const) await untilStored(`${kind} `, KINDS[kind]);
  for (let i = 0; i < KINDS.Drawing; i++) {
    await page.getByRole("button", { name: "New document or folder" }).last().click();
    // Removes the canvas of the drawing before. Otherwise the wait below would end at once, and
    // the strokes would go to the old drawing.
    await page.evaluate(() => delete (globalThis as any).drawingCanvas);
    await page.getByText("New drawing").click();
    await page.waitForFunction(() => "drawingCanvas" in globalThis);
    await page.evaluate(fillCanvas, { strokes: STROKES, pages: 2 });
  }
  await page.keyboard.press("Control+n");
  // Typing before the new title has the focus would go elsewhere.
  await page.locator(".outline-title:focus").waitFor();
  await press(page, OVERVIEW, "Enter", "What I learn");
  for (let i = 0; i < LISTS; i++) await press(page, "Enter", `Subject ${i + 1}`);
  // A window opens where its caret was.
  await page.locator(".outline-text", { hasText: "What I learn" }).click();
  // The ids come from the database, so all 30 lines have to be stored before the lists can be put
  // into them.
  await untilStored("Subject ", LISTS);
  await page.evaluate(fillWithLists, idsOf("Subject "));
  return {
    Paper: idsOf("Paper "),
    Lecture: idsOf("Lecture "),
    Drawing: idsOf("Drawing of "),
    overview: idsOf(OVERVIEW)[0]!,
  };
}

async function writeFiles(): Promise<DroppedFile[]> {
  const lines = (page: number) => Array.from({ length: 30 }, (_, i) => `Line ${i} of page ${page} is about cells`);
  const paper = await writtenPdf(...Array.from({ length: PAGES_OF_A_PAPER }, (_, page) => lines(page)));
  // The files of a kind share one content and differ only in name, numbered from 1. A single PDF
  // of 12 pages with 30 lines each serves for all 50 papers.
  const numbered = (count: number, name: string, ending: string, type: string, content: Buffer) =>
    Array.from({ length: count }, (_, i) => ({ name: `${name} ${i + 1}.${ending}`, type, content }));
  return [
    ...numbered(KINDS.Paper, "Paper", "pdf", "application/pdf", paper),
    ...numbered(KINDS.Lecture, "Lecture", "wav", "audio/wav", soundFile()),
  ];
}
