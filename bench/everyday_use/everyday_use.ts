/*
 * Plays a working day in the application and times it: two starts, opening a document, typing, and
 * answering flashcards. `measureEverydayUse` first does this with an almost empty knowledge base,
 * then with each size in turn, and `toResults` sets each day beside the small one. A day depends
 * on its order, since the second start needs what the first has stored, and the later steps use
 * the page of the second start. Times on screen come from a clock within the page, and times to
 * the disk from polling the database through a connection of its own.
 */
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";
import { Application } from "../../e2e/application.ts";
import { ALMOST_EMPTY, type BenchRun } from "../bench_run.ts";
import type { LongDocument } from "../generate/notes.ts";
import { median, percentile95, type Result, timeOf } from "../measurement.ts";
import { startChangeClock } from "./change_clock.ts";
import { killAll, scriptMemory } from "./processes.ts";
import { answerCard, openDocument, openFirstLine, openPractice, untilStored } from "./steps.ts";

export const SECOND_START_MS = 2500;
export const CHOOSING_MS = 100;
/**
 * Grows with the notes: 100,000 of them may take 20 MB more than the almost empty knowledge base.
 */
const GRAPH_MB_OF_A_MILLION = 200;
const FRAME_MS = 1000 / 60;
const SENTENCE = "Water moves through the wall of the cell.";
const ANSWERS = 12;

/** What somebody does on a day, from the start of the application, with knowledge bases of all sizes. */
export async function measureEverydayUse(run: BenchRun): Promise<Result[]> {
  const baseline = await use(run, ALMOST_EMPTY);
  const results: Result[] = [];
  // One after the other, so that no day slows down another.
  for (const notes of run.sizes) results.push(...toResults(notes, await use(run, notes), baseline));
  return results;
}

type Day = Awaited<ReturnType<typeof use>>;

/**
 * Most rows have the almost empty day as their baseline. An answer is compared with an empty key
 * of its own day instead, and may take one frame more, about 17 ms. The memory row shows the
 * difference to the small day.
 */
function toResults(notes: number, day: Day, small: Day): Result[] {
  const name = `${notes.toLocaleString("en")} notes`;
  const time = (what: string, ours: number, baseline?: number, budget?: number): Result => {
    return { what: `${name}: ${what}`, unit: "ms", ours, baseline, budget };
  };
  return [
    time("first start to an editable line", day.firstStart, small.firstStart),
    time("until everything can be found", day.untilSearchable, small.untilSearchable),
    time("second start to an editable line", day.secondStart, small.secondStart, SECOND_START_MS),
    time(`opening a document of ${day.lines.toLocaleString("en")} lines`, day.opening, small.opening),
    time("typing in it, 95 of 100 keys", percentile95(day.typing), percentile95(small.typing)),
    time("from a key to the disk", day.keyToDisk, small.keyToDisk),
    time("choosing the cards of the day", median(day.choosing), median(small.choosing), CHOOSING_MS),
    time("to the first card of the day", day.firstCard, small.firstCard),
    time("an answer, to the next card", median(day.answers), day.emptyKey, day.emptyKey + FRAME_MS),
    time("an answer, to the disk", day.answerToDisk, small.answerToDisk, 1000),
    {
      what: `${name}: memory of the graph in a window`,
      unit: "MB",
      ours: day.memory - small.memory,
      budget: (GRAPH_MB_OF_A_MILLION * notes) / 1_000_000,
    },
  ];
}

async function use(run: BenchRun, notes: number) {
  const { homeFolder, folder, longDocuments } = await run.knowledgeBase(notes);
  run.say(`a day with ${notes.toLocaleString("en")} notes`);
  const [list, outline] = longDocuments as [LongDocument, LongDocument];
  const env = { KESSARO_HOME: homeFolder };
  // Reads beside the application without being able to change anything. The file has to exist
  // already, as a read-only connection doesn't create one.
  const database = new Database(path.join(folder, "kessaro.db"), { readonly: true });
  // The browser makes its profile at its very first start.
  const application = await Application.start();
  // Ends what runs and starts again with the same home folder. The clock starts after the end of
  // the old processes and stops once a typed letter is on screen.
  const start = async () => {
    await application.kill();
    const startedAt = Date.now();
    await application.restart({ env });
    const page = await application.window();
    await openFirstLine(page, list.name);
    return { page, took: Date.now() - startedAt };
  };
  try {
    const first = await start();
    // Counts from the first letter on screen, so the first start itself isn't part of it.
    const untilSearchable = await untilStored(database, "isInitiallySeeded5", "key_value_store");
    // The next start kills the application, which leaves it no time to write down what is still
    // missing.
    await untilStored(database, "lastFlushedTime", "tiny_graph_metadata");
    // The snapshot follows its time.
    await sleep(10_000);
    const { page, took } = await start();
    const opening = await timeOf(() => openDocument(page, outline.name));
    const typing = await typeSentence(page);
    const keyToDisk = await timeToDisk(page, database, "quanta", () => page.keyboard.press("x"));
    const practice = await practise(page, database);
    // Loads the page anew, so that the documents and cards opened before don't count as memory of
    // the graph.
    await page.goto(new URL("/notes", page.url()).href);
    await page.locator("aside").getByText(list.name).waitFor();
    const memory = await scriptMemory(page);
    return {
      lines: outline.lines.length,
      firstStart: first.took,
      untilSearchable,
      secondStart: took,
      opening,
      typing,
      keyToDisk,
      ...practice,
      memory,
    };
  } finally {
    database.close();
    killAll(application);
    await application.stop();
  }
}

/**
 * Gives at most one time for each of the 41 letters. The 100 ms between them leave a key time to
 * show its change before the next press is noted.
 */
export async function typeSentence(page: Page): Promise<number[]> {
  await page.locator(".outline-text").first().click();
  await page.evaluate(startChangeClock, ".outline-text");
  await page.keyboard.type(SENTENCE, { delay: 100 });
  return page.evaluate(() => changeTimes);
}

async function practise(page: Page, database: Database.Database) {
  const firstCard = await timeOf(() => openPractice(page));
  await page.keyboard.press("Space");
  const answerToDisk = await timeToDisk(page, database, "cards", () => page.keyboard.press("3"));
  await page.evaluate(startChangeClock, ".queue-card");
  // `answerCard` presses two keys, one to turn the card and one to answer. The clock notes a
  // change after either, so 12 answers can give 24 times.
  for (let i = 0; i < ANSWERS; i++) await answerCard(page);
  // The order of these properties matters. `timeEmptyKey` starts a new clock, which replaces
  // `changeTimes`, so the answers have to be read before it.
  return {
    choosing: await page.evaluate(chooseCards),
    firstCard,
    answerToDisk,
    answers: await page.evaluate(() => changeTimes),
    emptyKey: await timeEmptyKey(page),
  };
}

/** As the queue does when it opens. */
export async function chooseCards(): Promise<number[]> {
  const { graph } = globalThis as unknown as { graph(): TinyGraph };
  const times: number[] = [];
  for (let i = 0; i < 5; i++) {
    const startedAt = performance.now();
    await graph().todaysCards(250, "mix", "mix", false);
    times.push(performance.now() - startedAt);
  }
  return times;
}

/** What a frame takes after a key that changes next to nothing. */
async function timeEmptyKey(page: Page): Promise<number> {
  await page.evaluate(() => {
    const mark = document.body.appendChild(document.createElement("i"));
    mark.className = "bench-mark";
    // A random number makes the text differ after each key, so the clock has a change to see. The
    // listener stays until the page is loaded anew.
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
  // The name of a table can't be bound as a parameter, so it goes into the text. Callers pass
  // fixed names only.
  const newest = database.prepare(`SELECT max(y) FROM ${table} WHERE y > 0`).pluck();
  // Lets earlier changes reach the disk first. One that arrived later would be taken for the
  // result of `act`.
  await page.waitForTimeout(2000);
  const before = newest.get();
  const startedAt = Date.now();
  // Not awaited yet, so that polling begins while the keys are still being pressed. `act` has to
  // lead to a new highest `y`, or the loop doesn't end. Polling every 5 ms makes the result late
  // by about that much.
  const acted = act();
  while (newest.get() === before) await sleep(5);
  const took = Date.now() - startedAt;
  await acted;
  return took;
}
