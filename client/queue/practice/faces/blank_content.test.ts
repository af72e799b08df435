/*
 * Checks which form a blank takes for its hint, number of lines and flags, and which words a chip
 * shows for its variant and count.
 */
import { expect, test } from "vitest";
import { type Blank, type BlankForm, blankFormOf, recallChipText } from "./blank_content.ts";

const lines = (numListItemsRemaining: number, more?: Blank): Blank => ({ numListItemsRemaining, ...more });

// A hint outweighs the flags: with the badge and 3 lines it still gives hintAndCount. Without a
// hint, the badge with 0 lines speaks of one line.
test.each<[Blank, BlankForm]>([
  [{}, "bare"],
  [{ hint: "a city" }, "hint"],
  [lines(3), "count"],
  [lines(3, { hint: "planets" }), "hintAndCount"],
  [lines(3, { showRecallBulletsBadge: true }), "bulletsChip"],
  [lines(0, { showRecallBulletsBadge: true }), "lineChip"],
  [lines(3, { showRecallBulletsBadge: true, hint: "planets" }), "hintAndCount"],
  [lines(2, { showBeautifulListCardRecallPlaceholder: true }), "lineChip"],
])("the blank %j is shown as %s", (blank, form) => {
  expect(blankFormOf(blank)).toBe(form);
});

// No count and a count of 1 are both singular, yet worded differently: the answer, or 1 bullet.
test.each<[...Parameters<typeof recallChipText>, string]>([
  ["current", {}, "Recall the Answer"],
  ["current", { recallTarget: "line" }, "Recall this line"],
  ["neutral", { bulletCount: 1 }, "Recall 1 bullet"],
  ["current", { bulletCount: 3 }, "Recall 3 bullets"],
  ["outlined", { bulletCount: 3 }, "? ×3"],
  ["shortLabel", { bulletCount: 1 }, "Recall"],
])("the chip %s with %j says %j", (variant, chip, text) => {
  expect(recallChipText(variant, chip)).toBe(text);
});
