import path from "node:path";
import type { CDPSession, Page } from "playwright-core";
import { build, type Rollup } from "vite";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import { startChangeClock } from "../everyday_use/change_clock.ts";
import { addHardDocuments, type GeneratedKnowledgeBase } from "../generate/knowledge_base.ts";
import { BACKLINKS, type LongDocument } from "../generate/notes.ts";
import { median, percentile95, type Result } from "../measurement.ts";
import { countFrames, type KeyClock, startKeyClock } from "./key_clock.ts";

const MOST_NOTES = 100_000;
/** With fewer, the slowest five of a hundred keys are a matter of luck. */
const ROUNDS = 8;
/** These keys are answered fastest, so that luck weighs most. */
const ROUNDS_OF_TYPING = 16;
const KEYS_IN_A_ROUND = 30;
/** The browser is at rest again only about 50 ms after a frame. Keys before that wait for the screen's beat, whatever the page does. */
const KEY_PAUSE_MS = 60;
/** Keys come at any moment between two frames: after a steady pause, whole rounds would meet the worst one. */
const FRAME_MS = 1000 / 60;
/** Until what follows after the paint is done. */
const REST_MS = 1000;
/** A window that comes to the front draws itself anew. The first key would wait for that. */
const WINDOW_SWITCH_MS = 300;
const LONGEST_TASK_MS = 50;
const SENTENCE = "water moves through the wall ";
const WHEEL_STEPS = 150;
const SELECTED_LINES = 600;
const FOLDS = 5;

/** One of the two editors, in a window of its own. */
interface Editor {
  page: Page;
  metrics: CDPSession;
  keys: Record<Action, readonly string[]>;
}

const actions = ["typing", "Enter", "Tab", "moving a line"] as const;
type Action = (typeof actions)[number] | "selecting" | "copying";
const sharedKeys = {
  typing: [...SENTENCE].map((key) => (key === " " ? "Space" : key)),
  Enter: ["Enter"],
  Tab: ["Tab", "Shift+Tab"],
  selecting: ["Shift+ArrowDown", "Shift+ArrowDown", "Shift+ArrowUp", "Shift+ArrowUp"],
  copying: ["Control+c"],
};

/** Types, presses Enter and Tab, moves lines and scrolls in the middle of documents of 10,000 lines. */
export async function measureKeyPresses(run: BenchRun): Promise<Result[]> {
  const knowledgeBase = await run.knowledgeBase(Math.min(run.notes, MOST_NOTES));
  return withBothEditors(run, knowledgeBase, async ({ ours, theirs, show }) => {
    const results: Result[] = [];
    for (const document of knowledgeBase.longDocuments) {
      await show(document);
      results.push(...(await compareEditing(document, ours, theirs)));
    }
    return results;
  });
}

/** The same where lines depend on each other: in a numbered list, and above unfolded backlinks. */
export async function measureHardPages(run: BenchRun): Promise<Result[]> {
  const knowledgeBase = await run.knowledgeBase(Math.min(run.notes, MOST_NOTES));
  const { numbered, referredTo } = addHardDocuments(knowledgeBase);
  return withBothEditors(run, knowledgeBase, async ({ ours, theirs, show }) => {
    await show(numbered);
    const results = await compareEditing(numbered, ours, theirs);
    await show(referredTo);
    await unfoldBacklinks(ours.page);
    return [...results, ...(await compareEditing(referredTo, ours, theirs))];
  });
}

/** One key for hundreds or thousands of lines: selecting, copying, collapsing and expanding. */
export async function measureManyLines(run: BenchRun): Promise<Result[]> {
  const knowledgeBase = await run.knowledgeBase(Math.min(run.notes, MOST_NOTES));
  const [list] = knowledgeBase.longDocuments;
  const { huge } = addHardDocuments(knowledgeBase);
  return withBothEditors(run, knowledgeBase, async ({ ours, theirs, show }) => {
    await show(list!);
    await goToMiddle(list!, ours, theirs);
    const results = await compareCopying(ours, theirs);
    await show(huge);
    return [...results, ...(await compareFolding(huge, ours, theirs))];
  });
}

interface BothEditors {
  ours: Editor;
  theirs: Editor;
  show(document: LongDocument): Promise<void>;
}

/** The application, and a CodeMirror editor with the same lines in place of its document. They take turns, so that both meet the same moods of the machine. */
async function withBothEditors(
  run: BenchRun,
  { id, homeFolder }: GeneratedKnowledgeBase,
  compare: (editors: BothEditors) => Promise<Result[]>,
): Promise<Result[]> {
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const ours = await openEditor(await application.window(), ["Alt+Shift+ArrowDown", "Alt+Shift+ArrowUp"]);
    await application.openWindow();
    const [, second] = await application.windows(2);
    await second!.locator("main").waitFor();
    await second!.evaluate(await buildCodeMirror());
    const theirs = await openEditor(second!, ["Alt+ArrowDown", "Alt+ArrowUp"]);

    const show = async (document: LongDocument) => {
      run.say(`keys in "${document.name}"`);
      await showInApplication(ours.page, id, document);
      await theirs.page.evaluate((lines) => (globalThis as any).showLines(lines), document.lines);
      await Promise.all([ours.page.evaluate(startKeyClock), theirs.page.evaluate(startKeyClock)]);
    };
    return await compare({ ours, theirs, show });
  } finally {
    await application.stop();
  }
}

async function compareEditing(document: LongDocument, ours: Editor, theirs: Editor): Promise<Result[]> {
  await goToMiddle(document, ours, theirs);
  const results: Result[] = [];
  for (const action of actions) results.push(...(await compareKeys(document.name, action, ours, theirs)));
  return [...results, ...(await compareScrolling(document, ours, theirs))];
}

async function compareKeys(name: string, action: Action, ours: Editor, theirs: Editor): Promise<Result[]> {
  const rounds: [Round, Round][] = [];
  const count = action === "typing" ? ROUNDS_OF_TYPING : ROUNDS;
  for (let i = 0; i < count; i++) rounds.push([await pressKeys(ours, action), await pressKeys(theirs, action)]);
  const [our, their] = [0, 1].map((index) => {
    const own = rounds.map((round) => round[index]!);
    return {
      paint: percentile95(own.flatMap(({ keys }) => keys)),
      script: median(own.map(({ script }) => script)),
      longestTask: Math.max(0, ...own.flatMap(({ longTasks }) => longTasks)),
    };
  }) as [Summary, Summary];
  const what = `${name}, ${action}`;
  return [
    { what, unit: "ms", ours: our.paint, baseline: their.paint, budget: their.paint * 1.1 },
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
  await page.waitForTimeout(WINDOW_SWITCH_MS);
  await clearClock(page);
  const before = await scriptTime(metrics);
  for (let i = 0; i < KEYS_IN_A_ROUND; i++) {
    await page.keyboard.press(keys[action][i % keys[action].length]!);
    await page.waitForTimeout(KEY_PAUSE_MS + Math.random() * FRAME_MS);
  }
  await page.waitForTimeout(REST_MS);
  const script = ((await scriptTime(metrics)) - before) / KEYS_IN_A_ROUND;
  return { ...(await readClock(page)), script };
}

async function compareCopying(ours: Editor, theirs: Editor): Promise<Result[]> {
  await ours.page.bringToFront();
  for (let i = 0; i <= SELECTED_LINES; i++) await ours.page.keyboard.press("Shift+ArrowDown");
  await theirs.page.evaluate((count) => (globalThis as any).selectLines(count), SELECTED_LINES);
  const name = `${SELECTED_LINES} lines`;
  const results = await compareKeys(name, "selecting", ours, theirs);
  await ours.page.bringToFront();
  await ours.page.keyboard.press("Control+c");
  const copied = await ours.page.evaluate(() => navigator.clipboard.readText());
  if (copied.split("\n").length < SELECTED_LINES) throw new Error("Not all lines were copied");
  return [...results, ...(await compareKeys(name, "copying", ours, theirs))];
}

/** From the key to the first frame that shows other lines. Ours goes on for a while: it stores what is closed. */
async function compareFolding({ name }: LongDocument, ours: Editor, theirs: Editor): Promise<Result[]> {
  const [our, their] = [
    await fold(ours.page, ".outline-title", ".outline"),
    await fold(theirs.page, ".cm-line", ".cm-content"),
  ];
  const results = (["collapsing", "expanding"] as const).flatMap((action): Result[] => {
    const what = `${name}, ${action} the root`;
    const [paint, theirPaint] = [median(our[action].paints), median(their[action].paints)];
    return [
      { what, unit: "ms", ours: paint, baseline: theirPaint, budget: theirPaint * 1.2 },
      longestTask(what, Math.max(0, ...our[action].longTasks), Math.max(0, ...their[action].longTasks)),
    ];
  });
  return [
    ...results,
    { what: `${name}, expanding the root: to the last line`, unit: "ms", ours: median(our.expanding.ends) },
  ];
}

async function fold(page: Page, clicked: string, lines: string) {
  await page.bringToFront();
  await untilStill(page, lines);
  await page.locator(clicked).first().click();
  const times = () => ({ paints: [] as number[], longTasks: [] as number[], ends: [] as number[] });
  const byAction = { collapsing: times(), expanding: times() };
  for (let i = 0; i < 2 * FOLDS; i++) {
    const { paints, longTasks, ends } = i % 2 === 0 ? byAction.collapsing : byAction.expanding;
    await page.evaluate(startChangeClock, lines);
    await clearClock(page);
    await page.keyboard.press(i % 2 === 0 ? "Control+Shift+ArrowUp" : "Control+Shift+ArrowDown");
    ends.push(await untilStill(page, lines));
    paints.push(...(await page.evaluate(() => changeTimes)).slice(0, 1));
    longTasks.push(...(await readClock(page)).longTasks);
  }
  return byAction;
}

/** Answers how long it took until the element had the height that it keeps. */
async function untilStill(page: Page, selector: string): Promise<number> {
  const startedAt = Date.now();
  let [changedAt, height] = [startedAt, 0];
  while (Date.now() - changedAt < 5 * REST_MS) {
    const now = await page.evaluate((each) => document.querySelector(each)!.clientHeight, selector);
    if (now !== height) [changedAt, height] = [Date.now(), now];
    await page.waitForTimeout(100);
  }
  return changedAt - startedAt;
}

async function unfoldBacklinks(page: Page): Promise<void> {
  const section = page.locator("[data-test=Backlinks]");
  const heading = section.getByRole("button", { name: `${BACKLINKS} references` });
  if ((await heading.getAttribute("aria-expanded")) !== "true") await heading.click();
  await section.scrollIntoViewIfNeeded();
  await section.locator(".outline-text").first().waitFor();
  await page.locator(".outline-title").scrollIntoViewIfNeeded();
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
  // The first start reads every note, and until its screen is there the window still writes down its own address.
  await page.locator("aside").first().waitFor({ timeout: 600_000 });
  await page.waitForTimeout(REST_MS);
  await page.goto(new URL(`/d/${knowledgeBaseId}/${id}`, page.url()).href);
  await page.locator(".outline-title", { hasText: name }).waitFor();
  await page.locator(".outline-line").first().waitFor();
  await page.waitForTimeout(3 * REST_MS);
}

async function goToMiddle(document: LongDocument, ours: Editor, theirs: Editor): Promise<void> {
  await Promise.all([
    clickInMiddle(ours.page, ".outline-text", document),
    clickInMiddle(theirs.page, ".cm-line", document),
  ]);
}

async function clickInMiddle(page: Page, lines: string, document: LongDocument): Promise<void> {
  await page.mouse.move(600, 400);
  await page.mouse.wheel(0, 15 * document.lines.length);
  await page.waitForTimeout(REST_MS);
  // Near the left edge of the text: what stands further right may be a reference.
  const inView = page.locator(lines);
  const tops = await inView.evaluateAll((all) => all.map((line) => line.getBoundingClientRect().top));
  // And beyond the handle with which the sidebar is made wider.
  await inView.nth(tops.findIndex((top) => top > 300)).click({ position: { x: 8, y: 10 } });
  await page.keyboard.press("End");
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
