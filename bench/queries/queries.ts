/*
 * Times two kinds of work in a page of the application: queries until their first results, and a
 * long list after each edit. The page gets an empty line for the list first, then the queries run
 * before the changes, both timed inside the page. Their medians and percentiles are set against
 * fixed budgets, with no baseline.
 */
import type { BenchRun } from "../bench_run.ts";
import { median, percentile95, type Result } from "../measurement.ts";
import { openSearchable } from "../search/search.ts";
import { beginList, timeChanges, timeQueries } from "./lists_in_page.ts";

const FIRST_RESULTS_MS = 100;
/**
 * Two frames at 60 a second, about 33.3 ms.
 */
const TWO_FRAMES_MS = 2000 / 60;
const QUERIES = 20;
const RESULTS = 1000;
const CHANGES = 40;

/** Search portals: the first results of a query, and a long list after an edit. */
export async function measureQueries(run: BenchRun): Promise<Result[]> {
  return openSearchable(run, run.notes, async (_application, page, { longDocuments }) => {
    run.say(`queries among ${run.notes.toLocaleString("en")} notes`);
    // Enter at the start of the line pushes its text down, and ArrowUp goes back to the empty line
    // above.
    for (const key of ["Home", "Enter", "ArrowUp"]) await page.keyboard.press(key);
    await page.evaluate(beginList);
    // With the caret in the list its rows would stay.
    await page.locator(".outline-title").click();
    const queries = await page.evaluate(timeQueries, QUERIES);
    const changes = await page.evaluate(timeChanges, {
      documentId: longDocuments[0]!.id,
      results: RESULTS,
      changes: CHANGES,
    });
    const row = (what: string, ours: number, budget: number): Result => ({
      what: `${run.notes.toLocaleString("en")} notes: ${what}`,
      unit: "ms",
      ours,
      budget,
    });
    return [
      row("a query of three conditions, to its first results", median(queries), FIRST_RESULTS_MS),
      row(`a list of ${RESULTS.toLocaleString("en")} after a change, 95 of 100`, percentile95(changes), TWO_FRAMES_MS),
    ];
  });
}
