/*
 * Kills the application in the middle of a recording, starts it again and compares how long the
 * recording ran with how much of it is on the disk. Each round records into the same notes, so the
 * newest start time tells a recording from those of earlier rounds.
 */
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { startRecording, withMicrophone } from "./microphone.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";

/** `npm run test:kills` has many more. */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 2);
const MOST_LOST_SECONDS = 2;

const microphone = withMicrophone();
let application: Application;
beforeAll(async () => {
  application = await Application.start(microphone);
});
afterAll(() => application?.stop());

/** Of the recording that was made last, as it is on the disk. */
function storedRecording(): { startTime: number; seconds: number } | undefined {
  const slots = storedColumn<string>(
    path.join(notesFolderIn(application.homeFolder), "kessaro.db"),
    "SELECT doc FROM quanta WHERE doc LIKE '%.webm%'",
  );
  const recordings = slots.flatMap((doc) => {
    // The values are JSON inside JSON strings, so the backslashes are removed before searching.
    // `[` with 13 digits and `]` gives the start in milliseconds, and `webm":5.5` gives 5.5
    // seconds. An entry that lacks either is dropped.
    const values = JSON.stringify(JSON.parse(doc)).replaceAll("\\", "");
    const startTime = Number(/\[(\d{13})\]/.exec(values)?.[1]);
    const seconds = Number(/webm":([\d.]+)/.exec(values)?.[1]);
    return startTime && seconds ? [{ startTime, seconds }] : [];
  });
  return recordings.sort((a, b) => b.startTime - a.startTime)[0];
}

test("a recording loses less than two seconds when the application is killed, and is there after the next start", {
  timeout: 60_000 + KILLS * 40_000,
}, async () => {
  const lost: number[] = [];
  for (let round = 0; round < KILLS; round++) {
    const page = await application.window();
    await startRecording(page, `Lecture ${round}`);
    const before = storedRecording()?.startTime ?? 0;
    // Of a shorter one there may be nothing yet.
    await page.waitForTimeout(1000 * MOST_LOST_SECONDS + Math.random() * 5000);
    const killedAt = Date.now();
    for (const { id } of application.processes()) {
      try {
        process.kill(id, "SIGKILL");
      } catch {
        // It has ended with one of the others.
      }
    }
    await application.restart(microphone);
    const next = await application.window();
    await next.getByText("Your last recording was cut off.").waitFor();
    // A later start time shows that this round's recording is stored, and not the previous one
    // found again.
    await expect.poll(() => storedRecording()?.startTime ?? 0).toBeGreaterThan(before);
    const { startTime, seconds } = storedRecording()!;
    // Killed 7 seconds after the start with 5.5 seconds stored, a recording has lost 1.5.
    lost.push((killedAt - startTime) / 1000 - seconds);
    expect(lost.at(-1)).toBeLessThan(MOST_LOST_SECONDS);
  }
  console.log("Seconds lost:", lost.map((seconds) => seconds.toFixed(2)).join(" "));
});
