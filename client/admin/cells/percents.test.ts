/*
 * Checks the share cells' texts and shade strength in one table of cases. Each case calls its
 * function while the table is built, and the shared test body compares the finished cell.
 */
import { expect, test } from "vitest";
import { labeledShare, shareOfStage, shareOfTotal, tonedShare } from "./percents.ts";

// In the case of 10.001 the second share is about 49.995%, which rounds to the same "50" as the
// first and so is left out.
test.each([
  ["nothing to be a share of", shareOfTotal(5, 0), [], "5", 0],
  ["half of all", shareOfTotal(5, 10), ["50%"], "(5)", 0.3],
  ["a stage", shareOfStage(1000, 4000, 2000), ["25%", "50% of prev"], "(1,000)", 0.25],
  ["a stage whose two shares read the same", shareOfStage(5, 10, 10.001), ["50%"], "(5)", 0.25],
  ["a stage of nobody", shareOfStage(5, 0), ["—"], "(5)", 0],
  ["more than all", tonedShare(30, 20, undefined, "positive"), ["150%"], "(30)", 0.55],
  ["a loss", tonedShare(1, 3, 2, "negative"), ["33.33%", "50% of prev"], "(1)", 0.45 * 0.3333],
  ["a named whole", labeledShare(1, { total: 4, label: "of sign-ups" }), ["25% of sign-ups"], "(1)", 0.1375],
  ["a named whole of nobody", labeledShare(1, { total: 0, label: "x" }, { total: 2, label: "y" }), ["N/A"], "(1)", 0],
])("%s", (_, { lines, count, shade }, expectedLines, expectedCount, opacity) => {
  expect([lines, count]).toEqual([expectedLines, expectedCount]);
  // Compares to two decimals, as the products are floating-point numbers.
  expect(shade.opacity).toBeCloseTo(opacity);
});
