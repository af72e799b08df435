/*
 * Checks that the forwarding clock looks up the global Date at each call, by putting another class
 * there and taking it away.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ForwardingDate } from "./app_clock.ts";

afterEach(() => vi.unstubAllGlobals());

test("the forwarding clock makes dates of whatever class is in force", () => {
  const Clock = ForwardingDate as unknown as DateConstructor;
  class Shifted extends Date {
    constructor(...args: [] | [number]) {
      if (args.length === 0) super(86_400_000);
      else super(...args);
    }
  }
  vi.stubGlobal("Date", Shifted);
  // The time comes from the constructor without arguments; the inherited Date.now would not be
  // shifted.
  expect(Clock.now()).toBe(86_400_000);
  expect(new Clock()).toBeInstanceOf(Shifted);
  expect(new Clock(5).getTime()).toBe(5);
  vi.unstubAllGlobals();
  expect(new Clock(2026, 0, 31)).toEqual(new Date(2026, 0, 31));
  expect(Clock.UTC(2026, 0)).toBe(Date.UTC(2026, 0));
});
