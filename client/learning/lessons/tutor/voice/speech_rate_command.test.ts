/*
 * Compares the rate that parseSpeechRateCommand finds, with undefined for speeds out of reach and
 * for a sentence about something else.
 */
import { expect, test } from "vitest";
import { parseSpeechRateCommand } from "./speech_rate_command.ts";

test.each([
  ["Normal speed.", 1],
  ["speed 2", 2],
  ["1.5 times", 1.5],
  ["set the speed to 1.25x", 1.25],
  ["0.8x", 0.75],
  ["1.125x", 1],
  ["0x", undefined],
  ["4x", undefined],
  ["10x", undefined],
  ["the cell divides 2 times", undefined],
])("%s", (utterance, rate) => expect(parseSpeechRateCommand(utterance)).toBe(rate));
