/*
 * Runs the narration clock on fake time, both without a voice and with voices that the tests play
 * themselves. Such a voice makes no sound: it records the texts it is given, and where needed
 * keeps the callbacks, through which the test reports words and ends. The tests share one script
 * of 52 characters.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import type { WhiteboardBeat } from "#client/records/lessons/whiteboard_script.ts";
import { NarrationClock, type Speak } from "./narration_clock.ts";

const beats = smallestLesson.videoScriptsBySlideId.b2.beats as unknown as WhiteboardBeat[];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const start = (speed = 1, speak?: Speak) => {
  // `Date.now` is read here, after the timers have been faked, so the clock's time and its ticks
  // move together.
  const clock = new NarrationClock(beats, speed, speak, Date.now);
  clock.play();
  return { clock, state: () => clock.state.getNonReactive() };
};

test("Without a voice the words go on by themselves, and stand still during a pause", () => {
  const { clock, state } = start();
  vi.advanceTimersByTime(1000);
  const { spoken } = state();
  expect(spoken).toBeGreaterThan(10);
  clock.pause();
  vi.advanceTimersByTime(5000);
  expect(state()).toEqual({ status: "paused", spoken });
  // At speed 2, 4000 ms count as 8000: enough for 52 characters of about 67 ms and the pauses
  // after sentences.
  clock.setSpeed(2);
  clock.play();
  vi.advanceTimersByTime(4000);
  expect(state()).toEqual({ status: "done", spoken: clock.length });
});

test("A place within a word is the beginning of that word", () => {
  const { clock, state } = start();
  expect(clock.seek(14)).toBe(12);
  expect(state()).toEqual({ status: "playing", spoken: 12 });
  clock.dispose();
});

// 0.3 of 52 is 15.6, which is rounded to 16 and then goes back to the word's beginning at 12.
test.each([
  ["speaks on where it is let go", "playing", 0.3, { status: "playing", spoken: 12 }],
  ["stays paused", "paused", 0.3, { status: "paused", spoken: 12 }],
  ["begins again after its end", "done", 0.3, { status: "playing", spoken: 12 }],
  ["is over when it is let go at the end", "playing", 1, { status: "done", spoken: 52 }],
] as const)("Held by hand, the narration %s", (_, before, fraction, expected) => {
  const { clock, state } = start();
  if (before === "done") clock.finish();
  if (before === "paused") clock.pause();
  // A held place is rounded but not moved to a word: 0.9 of 52 is 46.8, so 47.
  clock.scrub(0.9);
  vi.advanceTimersByTime(1000);
  expect(state()).toEqual({ status: "paused", spoken: 47, isHeld: true });
  clock.release(fraction);
  expect(state()).toEqual(expected);
  clock.dispose();
});

test("A voice sets the pace; when it fails, the words go on without it", () => {
  let options: Parameters<Speak>[1] | undefined;
  const said: string[] = [];
  const speak: Speak = (text, given) => {
    said.push(text);
    options = given;
    return { pause() {}, resume() {}, stop() {} };
  };
  const { clock, state } = start(1, speak);
  options!.onWord(12);
  expect(state().spoken).toBe(12);
  // The clock halts one character before the beat's end and waits there for `onEnd`, however long
  // that takes.
  vi.advanceTimersByTime(60_000);
  expect(state().status).toBe("playing");
  clock.seek(8);
  expect(said.at(-1)).toMatch(/^the circle/);
  options!.onEnd("failed");
  vi.advanceTimersByTime(6000);
  expect(state().status).toBe("done");
});

test("A voice that can change goes on faster and as loud; another one says the rest anew", () => {
  const said: string[] = [];
  const change = vi.fn(() => true);
  const speak: Speak = (text) => {
    said.push(text);
    return { change, pause() {}, resume() {}, stop() {} };
  };
  const { clock } = start(1, speak);
  clock.setVolume(0.4);
  clock.setSpeed(2);
  // The clock remembers the volume, so a change of speed sends both, and no second text is said.
  expect([change.mock.calls.at(-1), said.length]).toEqual([[{ rate: 2, volume: 0.4 }], 1]);
  // After the answer false the voice is stopped, and the rest of its beat is given to a new one.
  change.mockReturnValue(false);
  clock.setSpeed(1);
  expect(said.length).toBe(2);
  clock.dispose();
});

test("A voice that a server makes is waited for, and one that is interrupted goes on with the next press", () => {
  let options!: Parameters<Speak>[1];
  const said: string[] = [];
  const speak: Speak = (text, given) => {
    said.push(text);
    options = given;
    return { pause() {}, resume() {}, stop() {} };
  };
  const { clock, state } = start(1, speak);
  // The request grants 10,000 ms of patience, so after 9000 the voice is still awaited. Without it
  // a voice that has not started is given up as soon as the words reach the beat's end.
  options.onRequest?.();
  vi.advanceTimersByTime(9000);
  expect(state()).toMatchObject({ status: "playing" });
  options.onStart();
  options.onWord(8);
  const [first] = said;
  vi.advanceTimersByTime(60_000);
  // An interruption pauses the clock and lets go of the voice; nothing more is said until `play`.
  options.onEnd("interrupted");
  const { status, spoken } = state();
  expect([status, said.length]).toEqual(["paused", 1]);
  clock.play();
  // What is said next is the rest of the same beat, so the first text contains it.
  expect(first).toContain(said[1]);
  expect(spoken).toBeLessThan(clock.length);
  clock.dispose();
});
