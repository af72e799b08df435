/*
 * Opens a drawing with thousands of strokes and times its first ink, then the way of the pen to
 * its ink and the frames while it scrolls and zooms. A second window of the same application gets
 * a bare page, and the same steps run there first to give baselines for ink and frames.
 * `measureWhile` moves the pointer, wheel or keys from outside, while `startWatching` collects
 * times within the page. Functions sent to a page can't reach the constants or helpers here, so
 * they take arguments and leave results in globals, such as `firstStrokes` and `stopWatching`.
 */
import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import { median, percentile95, type Result } from "../measurement.ts";

const STROKES = 10_000;
const PAGES = 14;
const FIRST_STROKES_MS = 1000;
const LONGEST_TASK_MS = 50;
const FACTOR = 1.2;
/**
 * With steps of 16 ms this gives 250 turns. The pause comes on top of what a step itself takes, so
 * a measurement lasts longer than four seconds.
 */
const MOVED_MS = 4000;
const STEP_MS = 16;
const SETTLED_MS = 3000;

interface Moved {
  frames: number[];
  /** From each pen sample until its frame was handed over. */
  delays: number[];
  /**
   * Stays 0 if the browser reports no long task, which it does only for tasks of 50 ms or more.
   */
  longestTask: number;
}

/** A full notebook: how soon it is there, how close the ink follows the pen, and how smoothly it moves. */
export async function measureCanvas(run: BenchRun): Promise<Result[]> {
  const application = await Application.start();
  try {
    const page = await application.window();
    await page.getByRole("button", { name: "New document or folder" }).last().click();
    await page.getByText("New drawing").click();
    await page.locator(".drawing-canvas").waitFor();
    await page.evaluate(fillCanvas, { strokes: STROKES, pages: PAGES });
    run.say(`a canvas with ${STROKES.toLocaleString("en")} strokes`);
    await page.getByText("All notes", { exact: true }).first().click();
    await page.waitForTimeout(SETTLED_MS);
    // Has to be there before the press below, because it listens for a single `pointerdown` and
    // counts from it.
    await page.evaluate(watchForStrokes);
    await page.getByText("Drawing of").first().click();
    const opened = await page.evaluate(() => (globalThis as unknown as { firstStrokes: Promise<number> }).firstStrokes);
    await page.waitForTimeout(SETTLED_MS);

    await application.openWindow();
    const bare = (await application.windows(2))[1]!;
    // Not before its own page is there, which would take the place of this one.
    await bare.getByText("All notes", { exact: true }).first().waitFor();
    await bare.setContent('<body style="margin:0"><canvas width="1000" height="700"></canvas></body>');
    await bare.evaluate(drawOnBareCanvas);
    const barePen = await measureWhile(bare, write);
    await bare.setContent('<div style="height: 100000px"></div>');
    // Nothing but height, so that the wheel has something to move. These frames are the baseline
    // for zooming as well as for scrolling.
    const empty = await measureWhile(bare, scroll);

    const pen = await measureWhile(page, write);
    const scrolled = await measureWhile(page, scroll);
    const zoomed = await measureWhile(page, zoom);
    const name = `canvas of ${STROKES.toLocaleString("en")} strokes`;
    const frame = (what: string, { frames }: Moved): Result => {
      // If 95 of 100 bare frames take up to 16.7 ms, the canvas may take about 20 ms.
      const baseline = percentile95(empty.frames);
      return {
        what: `${name}, ${what}: a frame`,
        unit: "ms",
        ours: percentile95(frames),
        baseline,
        budget: FACTOR * baseline,
      };
    };
    const task = (what: string, { longestTask }: Moved): Result => ({
      what: `${name}, ${what}: longest task`,
      unit: "ms",
      ours: longestTask,
      budget: LONGEST_TASK_MS,
    });
    const bareDelay = median(barePen.delays);
    return [
      { what: `${name}: the first of them`, unit: "ms", ours: opened, budget: FIRST_STROKES_MS },
      {
        what: `${name}: from the pen to its ink`,
        unit: "ms",
        ours: median(pen.delays),
        baseline: bareDelay,
        budget: FACTOR * bareDelay,
      },
      frame("scrolling", scrolled),
      task("scrolling", scrolled),
      frame("zooming", zoomed),
      task("zooming", zoomed),
    ];
  } finally {
    await application.stop();
  }
}

/** Runs in the page. Handwriting of even size on all pages. Resolves when it is stored. */
export async function fillCanvas({ strokes, pages }: { strokes: number; pages: number }): Promise<void> {
  const canvas = (globalThis as any).drawingCanvas;
  // Starts at 1 because the page that is there already counts: 14 pages need 13 insertions.
  for (let i = 1; i < pages; i++) canvas.pageManager.insertPage("below");
  // Rounded up, so that the last page takes what remains: 10,000 strokes on 14 pages make 715 on
  // each of the first 13 and 705 on the last.
  const perPage = Math.ceil(strokes / pages);
  const columns = 20;
  const items = Array.from({ length: strokes }, (_, i) => {
    // The place on its page decides column and row. Stroke 1500 is on the third page at place 70,
    // so in column 10 and row 3, which gives x = 420 and y = 2220 + 30 + 84 = 2334. The last row
    // of a full page begins at 1010, within the 1110 from one page to the next.
    const place = i % perPage;
    // The 80 points stay within the 36 by 24 of the item: x runs from 2 to 33.6, y from 4 to 20.
    // Adding `i` to the angle gives neighbouring strokes different shapes.
    const p = Array.from({ length: 80 }, (_point, k) => [
      2 + k * 0.4,
      12 + Math.round(800 * Math.sin(k / 5 + i)) / 100,
      0.3 + 0.4 * Math.abs(Math.sin(k / 9)),
    ]);
    return {
      _id: `bench${i}`,
      type: "squiggle",
      createdAt: 1,
      x: 40 + (place % columns) * 38,
      y: Math.floor(i / perPage) * 1110 + 30 + Math.floor(place / columns) * 28,
      width: 36,
      height: 24,
      rotation: 0,
      opacity: 1,
      zIndex: i + 1,
      p,
      color: 0,
      thickness: 0.5,
      dashing: "solid",
      penType: "ink",
      strokeType: "BALL_PEN",
      hasRealPressure: true,
    };
  });
  canvas.store.addItems(items);
  await canvas.saveCoordinator.flushPendingSaveWork();
}

/** Runs in the page. */
function watchForStrokes(): void {
  // Captured at the window, the press is seen before the handlers of the elements below. Its
  // `timeStamp` has the same origin as `performance.now()`, so the two can be subtracted.
  const startedAt = new Promise<number>((resolve) =>
    addEventListener("pointerdown", ({ timeStamp }) => resolve(timeStamp), { once: true, capture: true }),
  );
  // The tiles of the ink. The sheet above them, for the stroke in progress, is there from the beginning, and has a class.
  const isInkThere = () => !!document.querySelector(".drawing-canvas canvas:not([class])");
  // Without a limit the promise would stay open if no ink came. After a minute it resolves with a
  // time far beyond the budget.
  const isTooLate = (start: number) => performance.now() - start > 60_000;
  (globalThis as any).firstStrokes = startedAt.then(async (start) => {
    do await new Promise((resolve) => requestAnimationFrame(resolve));
    while (!isInkThere() && !isTooLate(start));
    // The frame callback runs before its frame is painted. A task queued from there lets the
    // painting in, so that it counts too.
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  });
}

/** Runs in the page. The least that could draw a line after a pen. */
function drawOnBareCanvas(): void {
  const context = document.querySelector("canvas")!.getContext("2d")!;
  const points: [number, number][] = [];
  // Samples that arrive before the next frame share one redraw.
  let isWaiting = false;
  addEventListener("pointermove", ({ clientX, clientY, buttons }) => {
    if (buttons !== 1) return;
    points.push([clientX, clientY]);
    if (isWaiting) return;
    isWaiting = true;
    requestAnimationFrame(() => {
      isWaiting = false;
      context.clearRect(0, 0, 1000, 700);
      context.beginPath();
      // The first `lineTo` of an empty path only sets its start, so no `moveTo` is needed.
      for (const [x, y] of points) context.lineTo(x, y);
      context.stroke();
    });
  });
}

type Step = (page: Page, turn: number, at: { x: number; y: number }) => Promise<void>;

/**
 * Presses at turn 0 and leaves the release to `measureWhile`. The pen goes 2 px to the right each
 * turn and jumps back after 200 turns, on a wave of 40 px up and down.
 */
const write: Step = async (page, turn, { x, y }) => {
  if (turn === 0) await page.mouse.down();
  await page.mouse.move(x + ((turn * 2) % 400), y + 40 * Math.sin(turn / 6));
};
/**
 * Sixty turns down and sixty up, so that it moves back and forth over 5400 px.
 */
const scroll: Step = (page, turn) => page.mouse.wheel(0, turn % 120 < 60 ? 90 : -90);
/**
 * The wheel zooms while Control is down. Thirty turns go one way and thirty back, which keeps the
 * zoom near where it began.
 */
const zoom: Step = async (page, turn) => {
  if (turn === 0) await page.keyboard.down("Control");
  await page.mouse.wheel(0, turn % 60 < 30 ? 4 : -4);
};

async function measureWhile(page: Page, step: Step): Promise<Moved> {
  // A page in the background gets few animation frames or none.
  await page.bringToFront();
  // A bare page has no such element. The timeout of 1 ms makes it go on at once, with an origin of
  // 0, and the pen starts at 200, 250 on the bare canvas.
  const box = await page
    .locator(".drawing-canvas")
    .boundingBox({ timeout: 1 })
    .catch(() => undefined);
  const at = { x: (box?.x ?? 0) + 200, y: (box?.y ?? 0) + 250 };
  // Before the watching starts, so that the way to the first point isn't taken for a sample.
  await page.mouse.move(at.x, at.y);
  await page.evaluate(startWatching);
  for (let turn = 0; turn < MOVED_MS / STEP_MS; turn++) {
    await step(page, turn, at);
    await page.waitForTimeout(STEP_MS);
  }
  const moved = await page.evaluate(() => (globalThis as unknown as { stopWatching(): Moved }).stopWatching());
  // Releases what `write` or `zoom` may have left down. Otherwise the next measurement would begin
  // with a pressed button or key.
  await page.mouse.up();
  await page.keyboard.up("Control");
  await page.waitForTimeout(1000);
  return moved;
}

/** Runs in the page. */
function startWatching(): void {
  const moved: Moved = { frames: [], delays: [], longestTask: 0 };
  let isOver = false;
  let last = performance.now();
  const count = (now: number) => {
    moved.frames.push(now - last);
    last = now;
    if (!isOver) requestAnimationFrame(count);
  };
  requestAnimationFrame(count);
  const onMove = ({ timeStamp }: PointerEvent) =>
    requestAnimationFrame(() => {
      // The message arrives in a task of its own after the frame callbacks, so the delay includes
      // the work of the frame and not just the wait for it.
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => moved.delays.push(performance.now() - timeStamp);
      port2.postMessage(undefined);
    });
  addEventListener("pointermove", onMove, { capture: true });
  const tasks = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) moved.longestTask = Math.max(moved.longestTask, duration);
  });
  tasks.observe({ type: "longtask" });
  (globalThis as any).stopWatching = () => {
    isOver = true;
    removeEventListener("pointermove", onMove, { capture: true });
    tasks.disconnect();
    return moved;
  };
}
