/*
 * Checks the results for signs, decimal commas, powers and functions, and that what is no
 * calculation gives undefined. Results are compared exactly, which relies on the rounding to
 * twelve digits.
 */
import { expect, test } from "vitest";
import { calculate } from "./calculate.ts";

test.each([
  ["1 + 2 × 3", 7],
  ["0,1 + 0.2", 0.3],
  ["1,250,000 × 1,5", 1_875_000],
  ["0,125 × 8", 1],
  ["-2^2", -4],
  ["2^3^2", 512],
  ["2^-1", 0.5],
  ["3(1+2", 9],
  ["2π", 6.28318530718],
  ["√16 + sin(180)", 4],
  ["log 1000", 3],
  ["6.02e23 ÷ 2", 3.01e23],
  ["50% * 8", 4],
  ["10 − 4 − 3", 3],
  ["1 / 0", undefined],
  ["2 +", undefined],
  ["constructor", undefined],
  ["1 2", undefined],
  ["a = 3", undefined],
  ["", undefined],
])("%s is %s", (text, result) => {
  expect(calculate(text)).toBe(result);
});
