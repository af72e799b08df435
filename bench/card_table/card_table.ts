import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import { openFirstLine } from "../everyday_use/steps.ts";
import { addCards } from "../generate/knowledge_base.ts";
import { median, type Result } from "../measurement.ts";

const FIRST_ROWS_MS = 1000;
const SORTED_MS = 300;
const TIMES = 7;

/** All cards of a knowledge base in the table, from a press to the frame that shows what was asked for. */
export async function measureCardTable(run: BenchRun): Promise<Result[]> {
  const knowledgeBase = await run.knowledgeBase(run.notes);
  const { homeFolder, longDocuments } = knowledgeBase;
  run.say(`a card for each of ${run.notes.toLocaleString("en")} notes`);
  addCards(knowledgeBase, run.notes);
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    await openFirstLine(page, longDocuments[1]!.name);
    await page.getByRole("button", { name: /\d cards/ }).click();
    await page.getByText("Show its cards").click();
    await page.locator('[data-test="Card Row"]').first().waitFor();
    run.say(`the table of the cards of ${run.notes.toLocaleString("en")} notes`);
    // Without its document the filter leaves all cards.
    await page.locator('[data-test="Document Filter"]').click();
    await page.getByRole("list", { name: "Chosen" }).getByRole("button").waitFor();
    const all = await page.evaluate(timePress, "[aria-label=Chosen] button");
    const sorted: number[] = [];
    for (let i = 0; i < TIMES; i++) sorted.push(await page.evaluate(timePress, '[data-test="Sort by due"]'));
    const cards = Number(await page.locator("table[aria-rowcount]").getAttribute("aria-rowcount"));
    const row = (what: string, ours: number, budget: number): Result => ({
      what: `table of ${cards.toLocaleString("en")} cards: ${what}`,
      unit: "ms",
      ours,
      budget,
    });
    return [row("the first rows", all, FIRST_ROWS_MS), row("sorted by due date", median(sorted), SORTED_MS)];
  } finally {
    // Closed in order, the database server would first make the day's backup of gigabytes.
    for (const { id } of application.processes()) process.kill(id, "SIGKILL");
    await application.stop();
  }
}

/** Runs in the page. Until the table has its new rows, and the first one its words. */
async function timePress(selector: string): Promise<number> {
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  const isReady = () =>
    document.querySelector("table[aria-busy=false]") &&
    document.querySelector('[data-test="Card Row"] td:nth-child(2)')?.textContent;
  const startedAt = performance.now();
  document.querySelector<HTMLElement>(selector)!.click();
  do await nextFrame();
  while (!isReady());
  await new Promise((resolve) => setTimeout(resolve));
  return performance.now() - startedAt;
}
