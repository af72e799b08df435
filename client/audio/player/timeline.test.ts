/*
 * Checks how playing time, clock time and marks are matched on a recording of two files, 10 and 20
 * seconds long, with a pause between them. Clock times are tried with and without transcript
 * turns, because the words can decide the place instead of the file starts.
 */
import { describe, expect, test } from "vitest";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { activeMark, placeAt, secondsAtUnixTime } from "./timeline.ts";

/**
 * Start of the first file, in milliseconds. It ends at T + 10,000 and the second begins at T +
 * 50,000, so the pause lasts 40 seconds.
 */
const T = 1_000_000_000;
const files = [
  { name: "a", seconds: 10, startTime: T },
  { name: "b", seconds: 20, startTime: T + 50_000 },
];

test.each([
  [-5, 0, 0],
  [9.99, 0, 9.99],
  [9.9995, 1, 0],
  [31, 1, 20],
])("%d seconds lie in file %d at %d", (time, index, offset) => {
  expect(placeAt(files, time)).toEqual({ index, offset });
});

describe("the place of a note by the time at which it was written", () => {
  const turn = (start: number, ...words: number[]) => ({
    unixTimestampOfStartOfTurn: T + start,
    words: words.map((start) => ({ start })),
  });
  // The last turn begins one second into the second file: 51,000 by the clock, but 11,000 on the
  // timeline, which leaves out the pause. A note at 52,000 therefore lies at (11,000 + 52,000 -
  // 51,000) / 1000 = 12 seconds.
  const ofBothFiles = [turn(2000, 2000), turn(9000, 9000), turn(51_000, 11_000)];

  test.each([
    ["in the first file", 5000, [], 5],
    ["in the pause", 20_000, [], undefined],
    ["in the second file", 60_000, [], 20],
    ["after the end", 71_000, [], undefined],
    ["in the pause, with words in both files", 20_000, ofBothFiles, undefined],
    ["by the words of the second file", 52_000, ofBothFiles, 12],
    ["before the first word", 1000, ofBothFiles, 1],
    ["in a second file without words", 60_000, ofBothFiles.slice(0, 2), 20],
    ["in a first file without words", 5000, ofBothFiles.slice(2), 5],
    ["in a turn without words", 6000, [turn(2000, 2000), turn(5000)], 0],
  ])("%s", (_, time, turns, expected) => {
    expect(secondsAtUnixTime(files, T + time, turns)).toBe(expected);
  });
});

test.each([
  [11.95, 12],
  [11.85, 10],
  [9.8, undefined],
])("at %d seconds the active mark is %s", (now, expected) => {
  expect(activeMark([10, 12], now)).toBe(expected);
});

test.each([
  [0, "00:00"],
  [341.9, "05:41"],
  [3723, "1:02:03"],
])("%d seconds read %s", (seconds, expected) => {
  expect(formatRecordingClock(seconds)).toBe(expected);
});
