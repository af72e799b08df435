/*
 * Checks how writing slots, adding powerups and removing them change a Zib's flags, tags and
 * histories. The built-in powerups and one plugin powerup, "plug", are registered once for all
 * tests. Each test then opens its own small outline and reads back both the public getters and the
 * raw fields, so a change to the stored form shows up here too.
 */
import { beforeAll, expect, test } from "vitest";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { clearTagPrimaryColumnNameHistory } from "./powerup_writing.ts";
import { registerBuiltInPowerups, registerPowerup } from "./registry.ts";

const { APPLIED_POWERUPS, APPLIED_POWERUPS_HISTORY, POWERUP_SLOTS, POWERUP_SLOTS_HISTORY } = ZibFieldKeys;

beforeAll(() => {
  registerBuiltInPowerups([]);
  registerPowerup({ POWERUP_CODE: "plug", POWERUP_NAME: "Plugin thing", POWERUP_SLOTS: {} });
});

test("a built-in powerup is there as long as one of its slots has a value", async () => {
  const a = (await openOutline("a"))("a");
  await a.addPowerupByCode("t");
  await a.setPowerupPropertyAsEnum("t", "s", "Finished");
  expect([a.hasPowerup("t"), a.getPowerupProperty("t", "s")]).toEqual([true, "Finished"]);
  await a.setPowerupProperty("t", "s", undefined);
  // Clearing leaves the slot's entry behind with an empty object in it, instead of deleting the
  // key.
  expect([a.hasPowerup("t"), a[POWERUP_SLOTS]!.t_s!.v]).toEqual([false, {}]);
  const applied = Object.values(a[APPLIED_POWERUPS_HISTORY]!)[0]!.v;
  // One entry each for adding the powerup, writing the slot and clearing it.
  expect(applied.map((entry) => entry.v)).toEqual([true, true, false]);
  // Adding the powerup writes no slot, so only the write and the clearing are recorded.
  expect(Object.values(a[POWERUP_SLOTS_HISTORY]!)[0]!.v).toHaveLength(2);
});

test("slots written and cleared at the same time keep the powerup", async () => {
  const a = (await openOutline("a"))("a");
  await a.setPowerupPropertyAsEnum("t", "s", "Finished");
  // Either order must end with the powerup applied. If the clearing runs first, the write of "p"
  // sets the flag again; if it runs second, it finds "p" and keeps the flag.
  await Promise.all([a.setPowerupPropertyAsEnum("t", "s", undefined), a.setPowerupPropertyAsEnum("t", "p", "1")]);
  expect(a.hasPowerup("t")).toBe(true);
});

test("an id as value has no text of its own, and an empty value still applies the powerup", async () => {
  const a = (await openOutline("a\nb"))("a");
  await a.setPowerupPropertyAsId("y", "t", "b");
  expect([a.getPowerupProperty("y", "t"), a.getPowerupPropertyReferencedZibId("y", "t")]).toEqual(["", "b"]);
  // The last argument is `forceSet`, which turns the missing value into an empty array that counts
  // as a value.
  await a.setPowerupProperty("sp", "q", undefined, {}, undefined, true);
  expect([a.hasPowerup("sp"), a.getPowerupPropertyAsRichText("sp", "q")]).toEqual([true, []]);
});

test("removing a powerup takes its slots' values and leaves those of others", async () => {
  const a = (await openOutline("a"))("a");
  await a.setPowerupPropertyAsEnum("t", "s", "Finished");
  await a.setPowerupPropertyAsEnum("g", "p", "true");
  await a.removePowerupByCode("t");
  expect([a.getPowerupProperty("t", "s"), a.getPowerupProperty("g", "p")]).toEqual([undefined, "true"]);
  // The flag of the removed powerup stays as false, and its key is not deleted.
  expect([a[APPLIED_POWERUPS]!.t!.v, a[APPLIED_POWERUPS]!.g!.v]).toEqual([false, true]);
});

test("a plugin's powerup is a tag with its Zib, which is made once", async () => {
  const zib = await openOutline("a\nb");
  // Both calls need the Zib that represents "plug" at the same time, and both must end up with the
  // same one.
  await Promise.all([zib("a").addPowerupByCode("plug"), zib("b").setPowerupProperty("plug", "x", ["1"])]);
  const [tag] = zib("a").typeParentZib();
  expect([tag!.key, zib("b").typeParentIds()]).toEqual([["Plugin thing"], [tag!._id]]);
  expect([zib("a").hasPowerup("plug"), zib("b").hasPowerup("plug")]).toEqual([true, true]);
  // The two ways to lose the tag: clearing the last slot that holds a value, and removing the
  // powerup directly.
  await zib("b").setPowerupProperty("plug", "x", undefined);
  await zib("a").removePowerupByCode("plug");
  expect([zib("a").hasPowerup("plug"), zib("b").hasPowerup("plug")]).toEqual([false, false]);
  await expect(zib("a").addPowerupByCode("unknown")).rejects.toThrow("Is not a built in or registered powerup unknown");
});

test("a tag forgets what its main column was called, and only then that it was a tag", async () => {
  const a = (await openOutline("a"))("a");
  await a.addPowerupByCode("g");
  // The powerup "g" already has a history here, but without a recorded column name nothing is to
  // be forgotten.
  expect(clearTagPrimaryColumnNameHistory(a)).toEqual({});
  await a.setPowerupProperty("g", "n", ["Name"]);
  await a.setPowerupProperty("t", "s", ["Finished"]);
  await a.update(clearTagPrimaryColumnNameHistory(a));
  // Cuts the device id off the end of each history key, so "t_s_12" becomes "t_s" and the result
  // does not depend on the device.
  const devices = (history: object | null | undefined) =>
    Object.keys(history ?? {}).map((key) => key.replace(/_\d+$/, ""));
  expect([devices(a[APPLIED_POWERUPS_HISTORY]), devices(a[POWERUP_SLOTS_HISTORY])]).toEqual([["t"], ["t_s"]]);
});
