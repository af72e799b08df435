/*
 * Counts the runs of three computations, one reading a key, one asking whether a key exists and
 * one listing keys, to show which change wakes which.
 */
import { expect, test } from "vitest";
import { ReactiveMap } from "./reactive_map.ts";
import { Tracker } from "./tracker.ts";

test("readers of a key wake for that key only, listings for every change", () => {
  const map = new ReactiveMap<string, number>("test");
  const runs = { a: 0, hasB: 0, keys: 0 };
  const computations = [
    Tracker.autorun(() => void [map.get("a"), runs.a++], "a"),
    Tracker.autorun(() => void [map.has("b"), runs.hasB++], "b"),
    Tracker.autorun(() => void [map.keys(), runs.keys++], "keys"),
  ];
  const runsAfter = (change: () => unknown) => {
    change();
    Tracker.flush();
    return { ...runs };
  };
  expect(runsAfter(() => map.set("a", 1))).toEqual({ a: 2, hasB: 1, keys: 2 });
  // Writing an equal number is no change, so not even the listing wakes.
  expect(runsAfter(() => map.set("a", 1))).toEqual({ a: 2, hasB: 1, keys: 2 });
  expect(runsAfter(() => map.set("b", 1))).toEqual({ a: 2, hasB: 2, keys: 3 });
  // Clearing wakes all three, and each reads again, so the next write to "a" still finds its
  // reader.
  expect(runsAfter(() => map.clearAllIncludingDeps())).toEqual({ a: 3, hasB: 3, keys: 4 });
  expect(runsAfter(() => map.set("a", 1))).toEqual({ a: 4, hasB: 3, keys: 5 });
  for (const computation of computations) computation.stop();
});
