/*
 * Feeds a table of values to `isIgnorableWorkerError`, bare or wrapped in lists, errors and
 * records, and compares each verdict with the expected one.
 */
import { expect, test } from "vitest";
import { isIgnorableWorkerError } from "./ignorable_worker_error.ts";

test("an error needs no report when a known harmless text is in it, however it is wrapped", () => {
  const ring: Record<string, unknown> = { name: "Unheard of" };
  // A record that is its own cause: the walk must stop at what it has seen, or it would recurse
  // without end.
  ring.cause = ring;
  const cases: [unknown, boolean][] = [
    ["The database connection is closing", true],
    ["A new fault", false],
    ["", false],
    [undefined, false],
    [["A new fault", new Error("database or disk is full")], true],
    [new DOMException("", "AbortError"), true],
    [{ type: "unhandledrejection", reason: { message: "QuotaExceededError" } }, true],
    [{ text: "QuotaExceededError" }, false],
    [ring, false],
    ["error loading dynamically imported module: http://page/assets/search-B1x_9.js", true],
    ["error loading dynamically imported module: http://elsewhere/search.js", false],
  ];
  for (const [value, expected] of cases) expect(isIgnorableWorkerError(value), String(value)).toBe(expected);
});
