/*
 * Writes a large package, imports it through the window as a user would, and reports the duration,
 * the longest task and the memory. While the import runs, the page sends its long tasks to an
 * array in this process and a timer samples the memory of the application's processes. The import
 * counts as finished when the expected message appears.
 */
import { mkdtempSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { Application } from "../../e2e/application.ts";
import { press } from "../../e2e/press.ts";
import type { BenchRun } from "../bench_run.ts";
import { memoryOfProcesses } from "../everyday_use/processes.ts";
import type { Result } from "../measurement.ts";
import { ANSWERS_OF_A_CARD, CARDS_OF_A_NOTE, writePackage } from "./written_package.ts";

const NOTES = 30_000;
/**
 * The budget grows with the package: 30,000 notes may take 30,000 ms.
 */
const MS_A_NOTE = 1;
const LONGEST_TASK_MS = 50;
/**
 * Ten minutes, far above the budget, so that a slow import still yields a figure that misses it
 * instead of a timeout.
 */
const LONGEST_IMPORT_MS = 600_000;

/** Somebody brings years of cards along: from the click on "Import" until all of them are there. */
export async function measurePackageImport(run: BenchRun): Promise<Result[]> {
  const notes = Math.min(NOTES, run.notes);
  // 30,000 notes make 60,000 cards and 300,000 answers.
  const cards = notes * CARDS_OF_A_NOTE;
  run.say(`importing ${notes} notes with ${cards * ANSWERS_OF_A_CARD} answers`);
  const file = await writePackage(mkdtempSync(path.join(os.tmpdir(), "package-")), "Biology", notes);
  const application = await Application.start();
  try {
    const page = await application.window();
    await page.getByText("Write your first note").waitFor();
    await press(page, "Control+Shift+p");
    await page.getByPlaceholder("Find a command").fill("Import");
    await page.getByRole("option", { name: "Import" }).first().click();
    await page.locator("[data-test=import-file]").setInputFiles(file);
    const deck = page.getByRole("checkbox", { name: "Biology" });
    // Of a large package nothing is chosen at first.
    await deck.check();
    // The window may load anew at the end.
    const tasks: number[] = [0];
    // The array lives in this process, so durations already told outlast a reload of the page. Its
    // initial 0 matters when no task is told, as Math.max of nothing is -Infinity.
    await page.exposeFunction("tellTask", (ms: number) => tasks.push(ms));
    await page.locator("[data-test=import-start]").click();
    await page.getByRole("button", { name: "Keep History" }).click();
    // Starts after the last click, which keeps the steps through the dialogs out of the figure.
    const startedAt = performance.now();
    await page.evaluate(tellLongTasks);
    const before = sum(memoryOfProcesses(application));
    let most = before;
    // Samples once a second, so a shorter peak in between can go unnoticed.
    const watch = setInterval(() => {
      most = Math.max(most, sum(memoryOfProcesses(application)));
    }, 1000);
    // Has to match the application's message, separators included: "30,000 notes and 60,000 cards
    // imported." A different count therefore ends in a timeout.
    const outcome = `${notes.toLocaleString("en")} notes and ${cards.toLocaleString("en")} cards imported.`;
    // The timer is cleared after a timeout too; otherwise it would go on asking a stopped
    // application and keep the process alive.
    await page
      .getByText(outcome)
      .waitFor({ timeout: LONGEST_IMPORT_MS })
      .finally(() => clearInterval(watch));
    const what = `package of ${notes.toLocaleString("en")} notes`;
    return [
      { what: `${what}: import`, unit: "ms", ours: performance.now() - startedAt, budget: notes * MS_A_NOTE },
      { what: `${what}: longest task`, unit: "ms", ours: Math.max(...tasks), budget: LONGEST_TASK_MS },
      { what: `${what}: memory meanwhile`, unit: "MB", ours: most, baseline: before },
    ];
  } finally {
    await application.stop();
  }
}

const sum = (megabytes: Record<string, number>) => Object.values(megabytes).reduce((all, each) => all + each, 0);

/** Runs in the page. */
function tellLongTasks(): void {
  // Browsers report only tasks longer than 50 ms as "longtask", so a result of 0 means that none
  // was seen above the budget.
  const { tellTask } = globalThis as unknown as { tellTask(ms: number): void };
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) tellTask(duration);
  }).observe({ type: "longtask" });
}
