/*
 * Times the search from each key to its results, in an almost empty knowledge base and in a large
 * one, at rest and while a second window writes. `openSearchable` prepares a generated knowledge
 * base, then starts the application on it again for the action it is given, so that the preparing
 * is not measured. `whenSearchable` owns the application and the database connection and ends
 * both. The small knowledge base supplies the baseline for the large one.
 */
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { SEEDED } from "#client/search/search_tables.ts";
import { Application } from "../../e2e/application.ts";
import { ALMOST_EMPTY, type BenchRun } from "../bench_run.ts";
import { killAll } from "../everyday_use/processes.ts";
import { openFirstLine, openSearch, untilStored } from "../everyday_use/steps.ts";
import type { GeneratedKnowledgeBase } from "../generate/knowledge_base.ts";
import { median, percentile95, type Result } from "../measurement.ts";
import { startAnswerClock } from "./answer_clock.ts";
import { rewriteLines } from "./rewriting.ts";

export const SEARCH_MS = 50;
const SEARCH_WHILE_INDEXING_MS = 80;
/**
 * These are 66 keys in all, so one run of `searchAsYouType` gives 66 times.
 */
const QUERIES = ["photo", "hydrogen", "system of", "cardio", "theory", "neurolog", "heart wall", "the cell cytop"];
const BETWEEN_KEYS_MS = 150;
/** Time enough for the snapshot of the graph, and for the merging of the search index to begin. */
const STILL_MS = 10_000;

/** From each key in the search field to its results on screen. */
export async function measureSearch(run: BenchRun): Promise<Result[]> {
  // One after the other, as two applications at once would slow each other down.
  const small = await search(run, ALMOST_EMPTY);
  const large = await search(run, run.notes);
  const row = (what: string, when: keyof typeof large, of: typeof median, budget: number): Result => {
    const name = `${run.notes.toLocaleString("en")} notes: ${what}`;
    return { what: name, unit: "ms", ours: of(large[when]), baseline: of(small[when]), budget };
  };
  return [
    row("from a key to its results", "atRest", median, SEARCH_MS),
    row("the same, 95 of 100 keys", "atRest", percentile95, SEARCH_MS),
    row("while another window rewrites a long document", "meanwhile", median, SEARCH_MS),
    row("the same, 95 of 100 keys", "meanwhile", percentile95, SEARCH_WHILE_INDEXING_MS),
  ];
}

function search(run: BenchRun, notes: number) {
  return openSearchable(run, notes, async (application, page, { longDocuments }) => {
    run.say(`searching ${notes.toLocaleString("en")} notes`);
    const atRest = await searchAsYouType(page);
    // The searching window has the other long document open, `longDocuments[1]`, so the lines
    // being rewritten are not those on its screen.
    const meanwhile = await whileWriting(application, longDocuments[0].id, () => searchAsYouType(page));
    return { atRest, meanwhile };
  });
}

/** The application with a knowledge base whose every note can be found, on the first line of a document. */
export async function openSearchable<T>(
  run: BenchRun,
  notes: number,
  act: (application: Application, page: Page, knowledgeBase: GeneratedKnowledgeBase) => Promise<T>,
): Promise<T> {
  const knowledgeBase = await run.knowledgeBase(notes, (unopened) => {
    run.say(`preparing search among ${notes.toLocaleString("en")} notes, for this and later runs`);
    return whenSearchable(unopened, (_application, _page, database) => untilNothingIsWritten(database));
  });
  return whenSearchable(knowledgeBase, (application, page) => act(application, page, knowledgeBase));
}

async function whenSearchable<T>(
  { homeFolder, folder, longDocuments }: GeneratedKnowledgeBase,
  act: (application: Application, page: Page, database: Database.Database) => Promise<T>,
): Promise<T> {
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  // A connection of its own, only for reading: it watches what the application has stored and
  // cannot change it.
  const database = new Database(path.join(folder, "kessaro.db"), { readonly: true });
  try {
    const page = await application.window();
    await openFirstLine(page, longDocuments[1].name);
    await untilStored(database, SEEDED, "key_value_store");
    await untilStored(database, "lastFlushedTime", "tiny_graph_metadata");
    // Without `await` the `finally` would close the database and the application while `act` is
    // still running.
    return await act(application, page, database);
  } finally {
    database.close();
    killAll(application);
    await application.stop();
  }
}

async function untilNothingIsWritten(database: Database.Database): Promise<void> {
  const version = () => database.pragma("data_version", { simple: true });
  // `data_version` changes when another connection commits, and its values compare only within one
  // connection. The loop ends when two readings ten seconds apart agree: 7, 9, 9 takes two pauses.
  // `before` starts undefined, so there is at least one pause.
  for (let before: unknown; before !== version(); await sleep(STILL_MS)) before = version();
}

export async function searchAsYouType(page: Page): Promise<number[]> {
  const times: number[] = [];
  for (const query of QUERIES) {
    await openSearch(page);
    await page.waitForTimeout(500);
    // Started anew for each query, once the field is open and before the first key, so
    // `answerTimes` holds the times of this query alone.
    await page.evaluate(startAnswerClock);
    await page.keyboard.type(query, { delay: BETWEEN_KEYS_MS });
    // Each key gets a time of its own, even when one frame answers several, so the count reaches
    // the length of the query.
    await page.waitForFunction((count) => answerTimes.length === count, query.length);
    // A search that finds nothing would still give times, but not those of showing results.
    if ((await page.getByRole("option").count()) === 0) throw new Error(`There are no results for "${query}"`);
    times.push(...(await page.evaluate(() => answerTimes)));
    // Closes the search, so that the next query begins in a newly opened field.
    await page.keyboard.press("Escape");
    await page.waitForTimeout(200);
  }
  return times;
}

/** Another window changes every line of a document, again and again: the heavy worker has them to write and to index. */
async function whileWriting<T>(application: Application, documentId: string, act: () => Promise<T>): Promise<T> {
  await application.openWindow();
  const writer = (await application.windows(2))[1]!;
  // `rewriteLines` calls `Zib` at once, so the window must have it by then.
  await writer.waitForFunction(() => "Zib" in globalThis);
  const rewriting = writer.evaluate(rewriteLines, documentId);
  // It would otherwise count as unhandled while `act` still runs.
  rewriting.catch(() => {});
  // Without this wait the first keys could be timed before any writing has begun.
  await writer.waitForFunction(() => rewrites.count > 0, undefined, { timeout: 120_000 });
  const result = await act();
  // The loop looks at this flag between rounds, so the round under way is still completed. Waiting
  // for `rewriting` then also brings up an error that the empty `catch` above kept quiet.
  await writer.evaluate(() => void (rewrites.isOver = true));
  await rewriting;
  return result;
}
