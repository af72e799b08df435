import path from "node:path";
import type { CDPSession, Page } from "playwright-core";
import { build, type Rollup } from "vite";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import type { LongDocument } from "../generate/notes.ts";
import { median, percentile95, type Result } from "../measurement.ts";
import { countFrames, type KeyClock, startKeyClock } from "./key_clock.ts";

const ROUNDS = 2;
const KEYS_IN_A_ROUND = 30;
/** Slower than the fastest typist, so that each key finds the page at rest. */
const KEY_PAUSE_MS = 40;
/** Until what follows after the paint is done. */
const REST_MS = 1000;
const LONGEST_TASK_MS = 50;
const SENTENCE = "water moves through the wall ";
const WHEEL_STEPS = 150;

/** One of the two editors, in a window of its own. */
interface Editor {
  page: Page;
  metrics: CDPSession;
  keys: Record<Action, readonly string[]>;
}

const actions = ["typing", "Enter", "Tab", "moving a line"] as const;
type Action = (typeof actions)[number];
const sharedKeys = {
  typing: [...SENTENCE.replaceAll(" ", "_")].map((key) => (key === "_" ? "Space" : key)),
  Enter: ["Enter"],
  Tab: ["Tab", "Shift+Tab"],
};

/**
 * Types, presses Enter and Tab, moves lines and scrolls in the middle of long documents: in the application, and in a
 * CodeMirror editor with the same lines, in turns, so that both meet the same moods of the machine.
 */
export async function measureKeyPresses(run: BenchRun): Promise<Result[]> {
  const { id, homeFolder, longDocuments } = await run.knowledgeBase(Math.min(run.notes, 100_000));
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const ours = await openEditor(await application.window(), ["Alt+Shift+ArrowDown", "Alt+Shift+ArrowUp"]);
    await application.startAgain();
    const [, second] = await application.windows(2);
    await second!.goto("about:blank");
    await second!.addScriptTag({ content: await buildCodeMirror() });
    const theirs = await openEditor(second!, ["Alt+ArrowDown", "Alt+ArrowUp"]);

    const results: Result[] = [];
    for (const document of longDocuments) {
      run.say(`keys in "${document.name}"`);
      await showInApplication(ours.page, id, document);
      await theirs.page.evaluate((lines) => (globalThis as any).showLines(lines), document.lines);
      await Promise.all([ours.page.evaluate(startKeyClock), theirs.page.evaluate(startKeyClock)]);
      await Promise.all([goToMiddle(ours.page, ".outline-text"), goToMiddle(theirs.page, ".cm-line")]);
      for (const action of actions) results.push(...(await compareKeys(document, action, ours, theirs)));
      results.push(...(await compareScrolling(document, ours, theirs)));
    }
    return results;
  } finally {
    await application.stop();
  }
}

async function compareKeys(document: LongDocument, action: Action, ours: Editor, theirs: Editor): Promise<Result[]> {
  const rounds: [Round, Round][] = [];
  for (let i = 0; i < ROUNDS; i++) rounds.push([await pressKeys(ours, action), await pressKeys(theirs, action)]);
  const [our, their] = [0, 1].map((index) => {
    const own = rounds.map((round) => round[index]!);
    return {
      paint: percentile95(own.flatMap(({ keys }) => keys)),
      script: median(own.map(({ script }) => script)),
      longestTask: Math.max(0, ...own.flatMap(({ longTasks }) => longTasks)),
    };
  }) as [Summary, Summary];
  const what = `${document.name}, ${action}`;
  return [
    { what, unit: "ms", ours: our.paint, baseline: their.paint, budget: their.paint * 1.2 },
    { what: `${what}: script a key`, unit: "ms", ours: our.script, baseline: their.script, budget: their.script + 8 },
    longestTask(what, our.longestTask, their.longestTask),
  ];
}

interface Summary {
  paint: number;
  script: number;
  longestTask: number;
}

interface Round extends KeyClock {
  /** For each key, what followed after the paint included. */
  script: number;
}

async function pressKeys({ page, metrics, keys }: Editor, action: Action): Promise<Round> {
  await page.bringToFront();
  await clearClock(page);
  const before = await scriptTime(metrics);
  for (let i = 0; i < KEYS_IN_A_ROUND; i++) {
    await page.keyboard.press(keys[action][i % keys[action].length]!);
    await page.waitForTimeout(KEY_PAUSE_MS);
  }
  await page.waitForTimeout(REST_MS);
  const script = ((await scriptTime(metrics)) - before) / KEYS_IN_A_ROUND;
  return { ...(await readClock(page)), script };
}

async function compareScrolling(document: LongDocument, ours: Editor, theirs: Editor): Promise<Result[]> {
  const [our, their] = [await scroll(ours.page), await scroll(theirs.page)];
  const [frame, theirFrame] = [percentile95(our.frames), percentile95(their.frames)];
  const what = `${document.name}, scrolling`;
  return [
    { what: `${what}: a frame`, unit: "ms", ours: frame, baseline: theirFrame, budget: theirFrame * 1.2 },
    longestTask(what, Math.max(0, ...our.longTasks), Math.max(0, ...their.longTasks)),
  ];
}

async function scroll(page: Page): Promise<KeyClock> {
  await page.bringToFront();
  await clearClock(page);
  await page.evaluate(countFrames, true);
  for (let i = 0; i < WHEEL_STEPS; i++) {
    await page.mouse.wheel(0, 240);
    await page.waitForTimeout(16);
  }
  await page.evaluate(countFrames, false);
  return readClock(page);
}

function longestTask(what: string, ours: number, baseline: number): Result {
  return { what: `${what}: longest task`, unit: "ms", ours, baseline, budget: LONGEST_TASK_MS };
}

async function openEditor(page: Page, moveKeys: string[]): Promise<Editor> {
  const metrics = await page.context().newCDPSession(page);
  // Counted without the time in which the processor did something else.
  await metrics.send("Performance.enable", { timeDomain: "threadTicks" });
  return { page, metrics, keys: { ...sharedKeys, "moving a line": moveKeys } };
}

async function showInApplication(page: Page, knowledgeBaseId: string, { id, name }: LongDocument): Promise<void> {
  await page.goto(new URL(`/d/${knowledgeBaseId}/${id}`, page.url()).href);
  // The first start reads every note.
  await page.locator(".outline-title", { hasText: name }).waitFor({ timeout: 600_000 });
  await page.locator(".outline-line").first().waitFor();
  await page.waitForTimeout(3 * REST_MS);
}

/** Puts the caret there. */
async function goToMiddle(page: Page, lines: string): Promise<void> {
  await page.mouse.move(600, 400);
  await page.mouse.wheel(0, 150_000);
  await page.waitForTimeout(REST_MS);
  const inView = page.locator(lines);
  await inView.nth((await inView.count()) >> 1).click();
}

async function scriptTime(metrics: CDPSession): Promise<number> {
  const all = (await metrics.send("Performance.getMetrics")).metrics;
  return all.find(({ name }) => name === "ScriptDuration")!.value * 1000;
}

const clearClock = (page: Page) =>
  page.evaluate(() => void Object.assign(keyClock, { keys: [], longTasks: [], frames: [] }));
const readClock = (page: Page) => page.evaluate(() => keyClock);

async function buildCodeMirror(): Promise<string> {
  const [bundle] = (await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      lib: { entry: path.join(import.meta.dirname, "codemirror_page.ts"), formats: ["iife"], name: "page" },
    },
  })) as Rollup.RollupOutput[];
  return bundle!.output[0].code;
}
