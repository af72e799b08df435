/*
 * Checks how sizes are parsed, where breakpoints begin and how `animationFrameDebounce` gathers
 * calls. The frame tests put a plain queue in place of `requestAnimationFrame` and empty it by
 * hand with `nextFrame`, so no real time passes and the order of runs can be compared exactly. The
 * queue and its stub are set anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { animationFrameDebounce } from "./animation_frame_debounce.ts";
import { breakpointsAtWidth } from "./breakpoints.ts";
import { cssSizeToPx, windowSize } from "./window_size.ts";

test("sizes that are more than a number and a known unit count as nothing", () => {
  Object.assign(windowSize, { windowInnerWidth: 1200, windowInnerHeight: 800 });
  // In a window of 1200 by 800, "50vh" is 50 × 8 = 400 and "10vw" is 10 × 12 = 120. The key "12"
  // moves to the front as an integer key, but in keys and values alike, so the pairs still match.
  const sizes = { "1.5rem": 24, "2em": 32, "12": 12, "12px": 12, "50vh": 400, "10vw": 120 };
  const others = [" 12px", "-4px", "12PX", "12pt", "calc(12px)", ""];
  expect(Object.keys(sizes).map(cssSizeToPx)).toEqual(Object.values(sizes));
  expect(others.map(cssSizeToPx)).toEqual(others.map(() => 0));
});

test("the smallest breakpoint begins at 501 pixels", () => {
  const matching = (width: number) => Object.values(breakpointsAtWidth(width)).filter(Boolean).length;
  expect([500, 501, 1279, 1280].map(matching)).toEqual([0, 1, 4, 5]);
});

let frames: (() => void)[] = [];
/**
 * `splice(0)` empties the queue before the first callback runs, so a frame requested during a run
 * stays for the next call.
 */
const nextFrame = () => frames.splice(0).forEach((run) => void run());
beforeEach(() => {
  frames = [];
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => frames.push(run));
});
afterEach(() => vi.unstubAllGlobals());

test("calls within a frame become one, in order, and a failure keeps nobody else from running", () => {
  const heard: string[] = [];
  const onError = vi.spyOn(console, "error").mockImplementation(() => {});
  const add = (name: string) => animationFrameDebounce((value: number) => void heard.push(name + value));
  const [a, b] = [add("a"), add("b")];
  const broken = animationFrameDebounce(() => {
    throw new Error("broken");
  });
  b(1);
  broken();
  a(1);
  // `b` keeps its place ahead of `a` and only its argument changes, hence "b2" before "a1".
  b(2);
  expect(frames).toHaveLength(1);
  nextFrame();
  expect(heard).toEqual(["b2", "a1"]);
  expect(onError).toHaveBeenCalledOnce();
});

test("what a run asks for itself waits for the next frame; what is still ahead takes the new arguments", () => {
  const heard: string[] = [];
  const later = animationFrameDebounce((by: string) => void heard.push(`later by ${by}`));
  const first = animationFrameDebounce((times: number) => {
    heard.push(`first ${times}`);
    // In the first frame `later` is still ahead, so "first" replaces "me". In the second it is no
    // longer queued, so this call waits for the third.
    later("first");
    if (times > 1) first(times - 1);
  });
  first(2);
  later("me");
  nextFrame();
  expect(heard).toEqual(["first 2", "later by first"]);
  nextFrame();
  expect(heard.slice(2)).toEqual(["first 1"]);
  nextFrame();
  expect(heard.slice(3)).toEqual(["later by first"]);
});
