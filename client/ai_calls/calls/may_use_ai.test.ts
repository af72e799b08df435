/*
 * Checks how far privacy reaches in `isAnyPrivate`, on small outlines whose notes are made private
 * midway. The first test follows it from sources to a quiz, the second from a property to the
 * values that other notes hold for it. Each asserts that nothing is private beforehand, so the
 * change is what makes the difference.
 */
import { expect, test, vi } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isAnyPrivate } from "./may_use_ai.ts";

const { AIPracticeExam, SuperPrivate } = BuiltInPowerupCode;

test("a quiz is private with the notes that it is on, and other notes are not with their sources", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("quiz\nsummary\nfolder\n  note");
  await zib("quiz").addPowerupByCode(AIPracticeExam);
  // Both notes get the same source, so only the powerup on the quiz can explain why they differ
  // below.
  for (const name of ["quiz", "summary"]) await zib(name).setSources([zib("note")]);
  expect(isAnyPrivate([zib("quiz")])).toBe(false);
  // The folder is made private, not the source itself: the quiz must look at what its source lies
  // in.
  await zib("folder").addPowerupByCode(SuperPrivate);
  expect(isAnyPrivate([zib("quiz")])).toBe(true);
  expect(isAnyPrivate([zib("summary")])).toBe(false);
});

test("what notes hold for a private property is private, with the lines in it, and the notes are not", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("person\n  salary\nann");
  await zib("salary").setIsSlot(true);
  await zib("ann").setSlotValue("salary", ["much"]);
  // The value set for the property is a child of `ann`, and `line` is put below that child.
  const [value] = zib("ann").childrenZibLazy();
  const line = await createChildZib(value!, { key: ["more"] });
  expect([value!, line].map((each) => isAnyPrivate([each]))).toEqual([false, false]);
  const seen: boolean[] = [];
  const view = Tracker.autorun(() => void seen.push(value!.getHasAncestorWithPrivatePowerup()), "isPrivate");
  await zib("salary").setIsPrivate(true);
  // The rerun may come later than the change, hence the wait. Exactly two entries show that the
  // autorun noticed the property's change although the value itself was not touched.
  await vi.waitFor(() => expect(seen).toEqual([false, true]));
  view.stop();
  expect([value!, line, zib("ann")].map((each) => isAnyPrivate([each]))).toEqual([true, true, false]);
  // Before the note is published.
  expect(await zib("ann").getNumberOfPrivateChildrenAsync()).toBe(1);
});
