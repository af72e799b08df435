/*
 * Checks the pure transitions of the timer record with made-up moments in place of a clock. The
 * tests share one study session with the id "a", which starts at 0 and ends at minute 25; no
 * transition changes its input, so they can't disturb each other.
 */
import { expect, test } from "vitest";
import { award, endPhase, leftOf, noTimer, pause, resume, startPhase, statusOf, stopSession } from "./timer_record.ts";

const MINUTE = 60_000;
const started = startPhase(noTimer, "study", 0, "a");

test("a pause takes nothing off the session, and sleep over its end leaves it done", () => {
  const paused = pause(started, 10 * MINUTE);
  expect([statusOf(paused.session, 99 * MINUTE), leftOf(paused.session!, 99 * MINUTE)]).toEqual([
    "paused",
    15 * MINUTE,
  ]);
  // The 15 minutes left are counted from minute 100, so the new end is minute 115.
  const resumed = resume(paused, 100 * MINUTE);
  expect(leftOf(resumed.session!, 101 * MINUTE)).toBe(14 * MINUTE);
  expect(statusOf(resumed.session, 999 * MINUTE)).toBe("done");
});

test("of two windows one ends the phase, and none ends the one that follows", () => {
  const { endsAt } = started.session!;
  const ended = endPhase(started, endsAt);
  expect(ended).not.toBe(started);
  // Identity matters here: `endPhaseOnce` takes the same object back as the sign that there is
  // nothing to announce.
  expect(endPhase(ended, endsAt)).toBe(ended);
  const onBreak = startPhase(ended, "break", endsAt, "b");
  // The break ends at minute 30, so a late call with minute 25 doesn't match it.
  expect(endPhase(onBreak, endsAt)).toBe(onBreak);
  expect(statusOf(onBreak.session, endsAt)).toBe("break");
});

test("points go to the session, and stay when it is stopped", () => {
  const earned = award(award(started, 2), 3);
  expect(stopSession(earned, "another")).toBe(earned);
  expect(stopSession(earned, "a")).toMatchObject({ session: null, untimedXp: 5 });
  expect(award(noTimer, 1)).toMatchObject({ session: null, untimedXp: 1 });
});
