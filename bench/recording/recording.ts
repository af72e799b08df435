/*
 * Records a long lecture in the application, with `recordFast` in place of the browser's recorder,
 * and then jumps about in it. Memory is read when the recording has begun and again when all its
 * sound has arrived, and the difference counts as its cost. Afterwards `timeJump` waits in the
 * page for each click on the slider and follows the player that `recordFast` has noted in
 * `players`.
 */
import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import { recorderOf, withMicrophone } from "../../e2e/microphone.ts";
import { press } from "../../e2e/press.ts";
import { reload } from "../../e2e/reload.ts";
import type { BenchRun } from "../bench_run.ts";
import { median, type Result } from "../measurement.ts";
import { recordFast } from "./fast_recorder.ts";

const HOURS = 2;
const LONGEST_RUN_MS = 10 * 60_000;
/**
 * Parts of the whole length. Neighbours are at least 0.3 apart, 36 minutes of two hours, far more
 * than the 60 seconds by which `timeJump` knows a jump.
 */
const JUMPS = [0.9, 0.2, 0.7, 0.4, 0.8];
const SOUNDS_MS = 300;
/** Its table of places. */
const MEMORY_MB = 10;

/** A lecture of two hours: what the window holds of it, and how soon any place of it sounds. */
export async function measureRecording(run: BenchRun): Promise<Result[]> {
  const application = await Application.start(withMicrophone());
  try {
    const page = await application.window();
    // An init script runs only from the next load on, hence the reload.
    await page.addInitScript(recordFast, HOURS);
    await reload(page);
    await page.getByText("Write your first note").waitFor();
    run.say(`a recording of ${HOURS} hours`);
    await press(page, "Control+n");
    await page.locator(".outline-title:focus").waitFor();
    await press(page, "A long lecture", "Enter", "/audio");
    await page.getByText("/au", { exact: true }).waitFor();
    await press(page, "Enter");
    await recorderOf(page).getByText("Recording", { exact: true }).waitFor();
    const before = await heldMemory(page);
    await page.evaluate(() => longRecording);
    // Read before Finish is pressed, so the player is not counted.
    const after = await heldMemory(page);
    await recorderOf(page).getByRole("button", { name: "Finish" }).click();
    const position = page.getByRole("slider", { name: "Position" });
    await position.waitFor({ timeout: LONGEST_RUN_MS });
    await page.getByRole("button", { name: "Play", exact: true }).first().click();
    const { width, height } = (await position.boundingBox())!;
    const jumps: number[] = [];
    for (const part of JUMPS) {
      await page.waitForTimeout(1000);
      // Not awaited yet: it ends only after the click below, so waiting here would never finish.
      const jump = page.evaluate(timeJump);
      await position.click({ position: { x: part * width, y: height / 2 } });
      jumps.push(await jump);
    }
    const row = (what: string, unit: Result["unit"], ours: number, budget: number): Result => ({
      what: `recording of ${HOURS} hours: ${what}`,
      unit,
      ours,
      budget,
    });
    return [
      row("memory of the window for it", "MB", after - before, MEMORY_MB),
      row("a jump, until it sounds", "ms", median(jumps), SOUNDS_MS),
      row("the longest jump", "ms", Math.max(...jumps), SOUNDS_MS),
    ];
  } finally {
    await application.stop();
  }
}

async function heldMemory(page: Page): Promise<number> {
  // Garbage would otherwise count as held. The sum below takes in the buffers that lie outside the
  // script heap.
  await page.requestGC();
  const session = await page.context().newCDPSession(page);
  const { usedSize, backingStorageSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return (usedSize + backingStorageSize) / 1e6;
}

/** Runs in the page. From the next press to sound from a far place. */
async function timeJump(): Promise<number> {
  const pressedAt = await new Promise<number>((resolve) => {
    // The event's own time is on the same clock as `performance.now()`, so a delay in handling the
    // press is counted too.
    addEventListener("pointerdown", ({ timeStamp }) => resolve(timeStamp), { capture: true, once: true });
  });
  const nextFrame = () => new Promise(requestAnimationFrame);
  const [player] = players;
  const before = player!.currentTime;
  // Playing moves the time as well, so only a leap of 60 seconds, forward or back, counts as the
  // new place.
  while (player!.seeking || Math.abs(player!.currentTime - before) < 60) await nextFrame();
  const place = player!.currentTime;
  // The time stands still until the player really goes on, and its first move ends the
  // measurement.
  while (player!.currentTime === place) await nextFrame();
  return performance.now() - pressedAt;
}
