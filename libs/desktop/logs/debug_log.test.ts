/*
 * Pins down the text of log lines: prefix, padding, scope, placeholders and values that throw.
 */
import { expect, test } from "vitest";
import { formatDesktopDebugLogLine } from "./debug_log.ts";

/**
 * Months count from zero, so 2 is March. The formatter reads local time as well, so the time zone
 * does not matter.
 */
const date = new Date(2024, 2, 5, 7, 8, 9, 10);
const time = "[2024-03-05 07:08:09.010]";

test.each([
  [{ data: ["a\r\nb"], level: "info" }, `${time} [info]   a\n${time} [info]   b`],
  [{ data: [""], level: "error", scope: "sync" }, `${time} [error]  (sync) `],
  [{ data: ["%s is", "x", { y: 1 }], level: "verbose" }, `${time} [verbose] x is { y: 1 }`],
])("%j", (message, text) => {
  expect(formatDesktopDebugLogLine({ ...message, date })).toBe(text);
});

test("a value that resists being shown still leaves a line", () => {
  const resisting = {
    toString() {
      throw new Error("no");
    },
    // Formatting an object calls this hook, so its error reaches the fallback text.
    [Symbol.for("nodejs.util.inspect.custom")]() {
      throw new Error("no");
    },
  };
  expect(formatDesktopDebugLogLine({ data: [resisting], date, level: "info" })).toContain("cannot be shown: no");
});
