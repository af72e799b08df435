/*
 * Checks how `zibAttributes` picks the time of the last edit: the same stored times give minute 2
 * while the Document powerup is applied, and minute 9, the general update time, without it.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { zibAttributes } from "./zib_document.ts";

const MINUTE = 60_000;

test("a document that is practised was not edited, and a line that is written to was", () => {
  const practised = { _id: "a", createdAt: MINUTE, "key,u": 2 * MINUTE, u: 9 * MINUTE } as ZibDocument;
  const applied_powerups = { [BuiltInPowerupCode.Document]: { v: true } };
  const minutes = [{ ...practised, applied_powerups }, practised].map((zib) => zibAttributes(zib).updatedMinutes);
  expect(minutes).toEqual([2, 9]);
});
