import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Application } from "../../e2e/application.ts";
import type { GeneratedKnowledgeBase } from "../generate/knowledge_base.ts";
import { type BenchRun, median, percentile95, type Result } from "../measurement.ts";
import { startChangeClock } from "./change_clock.ts";
import { memoryOfProcesses, scriptMemory } from "./processes.ts";

const SIZES = [10_000, 100_000, 1_000_000];
/** A knowledge base that costs the application nothing: the rest of a start, and of its memory, is there with every size. */
const ALMOST_EMPTY = 10;
const SECOND_START_MS = 3000;
const SEARCH_MS = 50;
const CHOOSING_MS = 100;
const GRAPH_MB_OF_A_MILLION = 200;
const FRAME_MS = 1000 / 60;
const FIRST_START_TIMEOUT_MS = 30 * 60_000;
const QUERIES = ["photo", "hydrogen", "system of", "cardio", "theory", "neurolog"];
const ANSWERS = 12;

/** What somebody does on a day, from the start of the application, with knowledge bases of all sizes. */
export async function measureEverydayUse(run: BenchRun): Promise<Result[]> {
  const baseline = await use(run, await run.knowledgeBase(ALMOST_EMPTY));
  const results: Result[] = [];
  for (const notes of SIZES.filter((size) => size <= run.notes)) {
    const day = await use(run, await run.knowledgeBase(notes));
    results.push(...toResults(notes, day, baseline));
  }
  return results;
}

type Day = Awaited<ReturnType<typeof use>>;

function toResults(notes: number, day: Day, small: Day): Result[] {
  const name = `${notes.toLocaleString("en")} notes`;
  const time = (what: string, ours: number, baseline?: number, budget?: number): Result => {
    return { what: `${name}: ${what}`, unit: "ms", ours, baseline, budget };
  };
  const memory = Object.entries(day.memory).map(([role, ours]): Result => {
    return { what: `${name}: memory, ${role}`, unit: "MB", ours, baseline: small.memory[role] };
  });
  return [
    time("first start to an editable line", day.firstStart, small.firstStart),
    time("until everything can be found", day.untilSearchable, small.untilSearchable),
    time("second start to an editable line", day.secondStart, small.secondStart, SECOND_START_MS),
    time(`opening a document of ${day.lines.toLocaleString("en")} lines`, day.opening, small.opening),
    time("from a key to the disk", day.keyToDisk, small.keyToDisk),
    time("search, first results of a key", median(day.search), median(small.search), SEARCH_MS),
    time("search, 95 of 100 keys", percentile95(day.search), percentile95(small.search), SEARCH_MS),
    time("choosing the cards of the day", median(day.choosing), median(small.choosing), CHOOSING_MS),
    time("to the first card of the day", day.firstCard, small.firstCard),
    time("an answer, to the next card", median(day.answers), day.emptyKey, day.emptyKey + FRAME_MS),
    time("an answer, to the disk", day.answerToDisk, small.answerToDisk, 1000),
    {
      what: `${name}: memory of the graph in a window`,
      unit: "MB",
      ours: day.scriptMemory - small.scriptMemory,
      budget: (GRAPH_MB_OF_A_MILLION * notes) / 1_000_000,
    },
    ...memory,
  ];
}

async function use(run: BenchRun, knowledgeBase: GeneratedKnowledgeBase) {
  const { homeFolder, folder, noteCount, longDocuments } = knowledgeBase;
  run.say(`a day with ${noteCount} notes`);
  const env = { KESSARO_HOME: homeFolder };
  const database = new Database(path.join(folder, "kessaro.db"), { readonly: true });
  // The browser makes its profile at its very first start.
  const application = await Application.start();
  const start = async () => {
    await application.kill();
    const startedAt = Date.now();
    await application.restart({ env });
    const page = await application.window();
    await openFirstLine(page, longDocuments[0]!.name);
    return { page, took: Date.now() - startedAt };
  };
  try {
    const first = await start();
    const untilSearchable = await untilStored(database, "isInitiallySeeded5", "key_value_store");
    await untilStored(database, "lastFlushedTime", "tiny_graph_metadata");
    // The snapshot follows its time.
    await sleep(10_000);
    const { page, took } = await start();
    const opening = await openDocument(page, longDocuments[1]!.name);
    await page.locator(".outline-text").first().click();
    const keyToDisk = await timeToDisk(page, database, "quanta", () => page.keyboard.press("x"));
    const search = await searchAsYouType(page);
    const practice = await practise(page, database);
    const memory = memoryOfProcesses(application);
    await page.goto(new URL("/notes", page.url()).href);
    await page.locator("aside").getByText(longDocuments[0]!.name).waitFor();
    return {
      lines: longDocuments[1]!.lines.length,
      firstStart: first.took,
      untilSearchable,
      secondStart: took,
      opening,
      keyToDisk,
      search,
      ...practice,
      memory,
      scriptMemory: await scriptMemory(page),
    };
  } finally {
    database.close();
    await application.stop();
  }
}

/** Answers once a letter typed into the first line is on screen. The very first start shows a list of documents instead. */
async function openFirstLine(page: Page, name: string): Promise<void> {
  const line = page.locator(".outline-text").first();
  const entry = page.locator("aside").getByText(name);
  await line.or(entry).first().waitFor({ timeout: FIRST_START_TIMEOUT_MS });
  if (!(await line.isVisible())) await entry.click();
  await line.click();
  const before = await line.textContent();
  await page.keyboard.press("z");
  await page.waitForFunction((text) => document.querySelector(".outline-text")?.textContent !== text, before);
}

async function openDocument(page: Page, name: string): Promise<number> {
  const startedAt = Date.now();
  await page.locator("aside").getByText(name).click();
  await page.locator(".outline-title", { hasText: name }).waitFor();
  await page.locator(".outline-text").first().waitFor();
  return Date.now() - startedAt;
}

async function searchAsYouType(page: Page): Promise<number[]> {
  await page.evaluate(startChangeClock, "[role=listbox]");
  for (const query of QUERIES) {
    await page.keyboard.press("Control+p");
    await page.getByRole("textbox", { name: "Find a note" }).waitFor();
    await page.waitForTimeout(500);
    const opened = await page.evaluate(() => changeTimes.length);
    await page.keyboard.type(query, { delay: 150 });
    await page.waitForTimeout(500);
    // Opening the popup was a change too.
    await page.evaluate((count) => void changeTimes.splice(count - 1, 1), opened);
    await page.keyboard.press("Escape");
    await page.waitForTimeout(200);
  }
  return page.evaluate(() => changeTimes);
}

async function practise(page: Page, database: Database.Database) {
  const startedAt = Date.now();
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-question").waitFor();
  const firstCard = Date.now() - startedAt;
  await page.keyboard.press("Space");
  const answerToDisk = await timeToDisk(page, database, "cards", () => page.keyboard.press("3"));
  await page.evaluate(startChangeClock, ".queue-card");
  for (let i = 0; i < ANSWERS; i++) await answer(page);
  return {
    choosing: await page.evaluate(chooseCards),
    firstCard,
    answerToDisk,
    answers: await page.evaluate(() => changeTimes),
    emptyKey: await timeEmptyKey(page),
  };
}

/** As the queue does when it opens. */
async function chooseCards(): Promise<number[]> {
  const { graph } = globalThis as unknown as { graph(): TinyGraph };
  const times: number[] = [];
  for (let i = 0; i < 5; i++) {
    const startedAt = performance.now();
    await graph().todaysCards(250, "mix", "mix", false);
    times.push(performance.now() - startedAt);
  }
  return times;
}

/** Shows the back of the card, and says that it was known. */
async function answer(page: Page): Promise<void> {
  for (const key of ["Space", "3"]) {
    await page.keyboard.press(key);
    await page.waitForTimeout(300);
  }
}

/** What a frame takes after a key that changes next to nothing. */
async function timeEmptyKey(page: Page): Promise<number> {
  await page.evaluate(() => {
    const mark = document.body.appendChild(document.createElement("i"));
    mark.className = "bench-mark";
    addEventListener("keydown", () => (mark.textContent = `${Math.random()}`));
  });
  await page.evaluate(startChangeClock, ".bench-mark");
  for (let i = 0; i < ANSWERS; i++) {
    await page.keyboard.press("F9");
    await page.waitForTimeout(100);
  }
  return median(await page.evaluate(() => changeTimes));
}

/** From the start of what is done until the table holds something that was written since. */
async function timeToDisk(page: Page, database: Database.Database, table: string, act: () => Promise<void>) {
  const newest = database.prepare(`SELECT max(y) FROM ${table}`).pluck();
  await page.waitForTimeout(2000);
  const before = newest.get();
  const startedAt = Date.now();
  const acted = act();
  while (newest.get() === before) await sleep(5);
  const took = Date.now() - startedAt;
  await acted;
  return took;
}

/** How long it took from now on. */
async function untilStored(database: Database.Database, key: string, table: string): Promise<number> {
  const startedAt = Date.now();
  const row = database.prepare(`SELECT 1 FROM ${table} WHERE key = ?`);
  while (!row.get(key)) await sleep(100);
  return Date.now() - startedAt;
}
