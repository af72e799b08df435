/*
 * Checks which powerup owns a stored slot key when codes themselves hold an underscore, and what
 * the registry answers for codes that it doesn't know.
 */
import { beforeEach, expect, test } from "vitest";
import {
  clearPowerupRegistry,
  getPowerupDefinition,
  isStoredSlotKeyOfPowerup,
  parseStoredSlotKey,
  powerupCanShowInstancesInBacklinks,
  powerupHasPowerupZib,
  registerBuiltInPowerups,
  registerPowerup,
} from "./registry.ts";

beforeEach(() => {
  clearPowerupRegistry();
  registerBuiltInPowerups([]);
  // "ab_c_x" begins with both codes, and only the longer one may own it.
  for (const code of ["ab", "ab_c"]) registerPowerup({ POWERUP_CODE: code, POWERUP_NAME: code, POWERUP_SLOTS: {} });
});

test.each([
  ["t_s", { powerupCode: "t", slotCode: "s" }],
  ["sp_q", { powerupCode: "sp", slotCode: "q" }],
  ["ab_x", { powerupCode: "ab", slotCode: "x" }],
  ["ab_c_x", { powerupCode: "ab_c", slotCode: "x" }],
  ["t.s", undefined],
  ["nope_x", undefined],
])("the slot key %s belongs to %j", (key, owner) => {
  // Codes are tried from the last underscore backwards, so "ab_c_x" gives "ab_c" before "ab" is
  // looked at. "t.s" has no underscore to try.
  expect(parseStoredSlotKey(key)).toEqual(owner);
});

test.each([
  ["t", "t_s_123456", true],
  ["t", "tt_s", false],
  ["ab", "ab_c_x", false],
  ["ab_c", "ab_c_x", true],
])("the stored key of %s may be %s: %s", (code, key, isOwn) => {
  expect(isStoredSlotKeyOfPowerup(code, key)).toBe(isOwn);
});

test("codes from outside name nothing inherited, and unknown ones count as allowed", () => {
  // A plain object would answer with its inherited constructor here; a map doesn't.
  expect(getPowerupDefinition("constructor")).toBeUndefined();
  expect(powerupHasPowerupZib("unknown")).toBe(true);
  expect(powerupHasPowerupZib("h")).toBe(false);
  expect(powerupCanShowInstancesInBacklinks("d")).toBe(true);
  expect(powerupCanShowInstancesInBacklinks("qz")).toBe(false);
});
