import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import type { BenchRun } from "../bench_run.ts";
import { openFirstLine } from "../everyday_use/steps.ts";
import { countFrames, startKeyClock } from "../key_presses/key_clock.ts";
import { percentile95, type Result } from "../measurement.ts";

const MOST_NOTES = 100_000;
/** Legend rows that are off at first. */
const OTHER_KINDS = ["Headings", "Flashcards", "All other lines"];
/** Until the notes have settled around each other. */
const SETTLED_MS = 15_000;
const MOVED_MS = 5000;
const STEP_MS = 16;
const FRAME_FACTOR = 1.2;

/** Frames while the graph of all notes is dragged and zoomed, against those of an empty page that scrolls. */
export async function measureGraphView(run: BenchRun): Promise<Result[]> {
  const notes = Math.min(run.notes, MOST_NOTES);
  const { homeFolder, id, longDocuments } = await run.knowledgeBase(notes);
  const application = await Application.start({ env: { KESSARO_HOME: homeFolder } });
  try {
    const page = await application.window();
    await openFirstLine(page, longDocuments[1].name);
    run.say(`the graph view of ${notes.toLocaleString("en")} notes`);
    await application.openWindow();
    const empty = (await application.windows(2))[1]!;
    // Else the application's page, still on its way, takes the place of the empty one.
    await empty.goto("about:blank");
    await empty.setContent('<div style="height: 100000px"></div>');
    const baseline = await framesWhile(empty, (turn) => empty.mouse.wheel(0, turn % 60 < 30 ? 120 : -120));

    await page.bringToFront();
    await page.goto(new URL(`/d/${id}/graph!${longDocuments[1].id}`, page.url()).href);
    for (const kind of OTHER_KINDS) await page.locator(`[data-test="Graph Viewer ${kind} Toggle Button"]`).click();
    await page.waitForTimeout(SETTLED_MS);
    const box = (await page.locator('[data-test="Graph Viewer"]').boundingBox())!;
    // The middle belongs to the note that the graph was opened from: a drag would take hold of it.
    const [x, y] = [box.x + box.width / 4, box.y + box.height / 4];
    await page.mouse.move(x, y);
    await page.mouse.down();
    const dragged = await framesWhile(page, (turn) =>
      page.mouse.move(x + 150 * Math.sin(turn / 15), y + 100 * Math.cos(turn / 12)),
    );
    await page.mouse.up();
    const zoomed = await framesWhile(page, (turn) => page.mouse.wheel(0, turn % 40 < 20 ? 20 : -20));
    const row = (what: string, ours: number): Result => ({
      what: `graph view of ${notes.toLocaleString("en")} notes, ${what}: a frame`,
      unit: "ms",
      ours,
      baseline,
      budget: FRAME_FACTOR * baseline,
    });
    return [row("dragging", dragged), row("zooming", zoomed)];
  } finally {
    await application.stop();
  }
}

/** What 95 of 100 frames don't exceed. */
async function framesWhile(page: Page, move: (turn: number) => Promise<void>): Promise<number> {
  await page.bringToFront();
  await page.evaluate(startKeyClock);
  await page.evaluate(() => void (keyClock.frames = []));
  await page.evaluate(countFrames, true);
  for (let turn = 0; turn < MOVED_MS / STEP_MS; turn++) {
    await move(turn);
    await page.waitForTimeout(STEP_MS);
  }
  await page.evaluate(countFrames, false);
  return percentile95(await page.evaluate(() => keyClock.frames));
}
