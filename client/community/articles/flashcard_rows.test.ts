/*
 * Checks which notes become preview rows and where their answers come from.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { flashcardPreviewRows } from "./flashcard_rows.tsx";

beforeAll(() => registerBuiltInPowerups([]));

test("a card shows its answer, or the lines below it that are one", async () => {
  const item = { applied_powerups: { [BuiltInPowerupCode.MultiLineCard]: { v: true } } };
  const find = await openOutline("list\n  a\n  none\n  b\nplain\ncard", {
    a: item,
    none: { ...item, key: [] },
    b: item,
    card: { value: [" back "] },
  });
  // "plain" has no card and gives no row. "none" is an item with an empty key, so it leaves no
  // blank line between "a" and "b". The spaces around "back" are trimmed.
  expect(flashcardPreviewRows(["list", "plain", "card"].map(find))).toEqual([
    { id: "list", question: "list", answer: "a\nb" },
    { id: "card", question: "card", answer: "back" },
  ]);
});
