/*
 * Pins down the text of debug reports: indentation, section tags, the warnings and contents at the
 * top, the layout of log entries and the trimming of the desktop log. Sections are built by the
 * real makers and then scanned, so a change of wording that getWarnings no longer recognises shows
 * up here.
 */
import { describe, expect, test } from "vitest";
import { formatLogEntriesByNamespace, formatRingStatus, latestLines } from "./log_sections.ts";
import { formatStr, getContents, getWarnings, joinDebugSections, makeSlowSection } from "./report_format.ts";

test("lists stand below the line that they belong to", () => {
  expect(formatStr(["Held", ["one", "two\nlines"], "Pending"])).toBe("Held\n  one\n  two\n  lines\nPending");
});

test("a part that hangs or fails says so, and both are named at the top", async () => {
  // The readers answer with a string, a rejection and a list. makeSlowSection turns the rejection
  // into text, so Promise.all still resolves.
  const sections = await Promise.all([
    makeSlowSection("FINE", () => "all well"),
    makeSlowSection("BROKEN", () => Promise.reject(new Error("no answer"))),
    makeSlowSection("LOUD", () => ["Waiting notes: 51 🚨"]),
  ]);
  const body = joinDebugSections(sections);
  expect(getWarnings(body)).toBe("<WARNINGS>\nBROKEN: Failed: no answer\nLOUD: Waiting notes: 51 🚨\n</WARNINGS>");
  // The count covers the lines between the tags: FINE opens at 0 and closes at 2, which leaves 1.
  expect(getContents(body)).toContain("FINE 1, BROKEN 1, LOUD 1");
});

describe("logs", () => {
  const entry = (message: string, json: string, timestamp = 0) => ({ namespace: "app:a", message, json, timestamp });

  test("the newest stands first, also of the same moment, and data stand below each other", () => {
    // "old" and "later" share timestamp 0, so only the order of adding decides between them.
    // "plain words" has no data and must not widen the column.
    const text = formatLogEntriesByNamespace([entry("old", "{}"), entry("later", '"x"'), entry("plain words", "", 5)]);
    // The time stamps depend on the time zone of the computer, so they are cut off before
    // comparing.
    expect(text.split("\n").map((line) => line.replace(/^\[.*?\]: /, ""))).toEqual([
      "<app:a>",
      "plain words",
      'later "x"',
      "old   {}",
      "</app:a>",
    ]);
  });

  test("one endless message does not fill the others with blanks", () => {
    // With the column capped at 80, a short line takes about 110 characters, and the whole about
    // 16,000. Padding to the long message would need over 500,000.
    const text = formatLogEntriesByNamespace([entry("x".repeat(5000), "{}"), ...Array(100).fill(entry("short", "{}"))]);
    expect(text.length).toBeLessThan(20_000);
  });

  test.each([
    ["", "Desktop debug log: (empty)"],
    [" \n\n", "Desktop debug log: (empty)"],
    ["a\r\nb\n", "Showing 2 most recent lines from debug.log\na\nb"],
    [
      "download file: selectedFilePath /home/a/My biopsy.png",
      "Showing 1 most recent lines from debug.log\ndownload file: selectedFilePath",
    ],
    [
      "[2026-01-31 09:00:00.000] [info]   Rename /home/a/My diary.md.unfinished /home/a/My diary.md",
      "Showing 1 most recent lines from debug.log\n[2026-01-31 09:00:00.000] [info]   Rename",
    ],
    [
      '[2026-01-31 09:00:00.000] [info]   showOpenDialog [{},{"filePaths":["/home/a/My diary.md"]}]',
      "Showing 1 most recent lines from debug.log\n[2026-01-31 09:00:00.000] [info]   showOpenDialog",
    ],
  ])("of the main process: %j", (text, shown) => expect(latestLines(text)).toBe(shown));

  test("what the ring has dropped is told", () => {
    const dropped = { totalDropped: 3, ringBufferSize: 100, droppedByNamespace: [{ namespace: "app:a", dropped: 3 }] };
    expect(formatRingStatus(dropped)).toBe(
      "WARNING: In-memory logs dropped because ring buffer exceeded capacity (100). Dropped logs: 3. Dropped by namespace: app:a: 3.",
    );
  });
});
