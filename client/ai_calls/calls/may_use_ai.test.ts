import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { isAnyPrivate } from "./may_use_ai.ts";

const { AIPracticeExam, SuperPrivate } = BuiltInPowerupCode;

test("a quiz is private with the notes that it is on, and other notes are not with their sources", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("quiz\nsummary\nfolder\n  note");
  await zib("quiz").addPowerupByCode(AIPracticeExam);
  for (const name of ["quiz", "summary"]) await zib(name).setSources([zib("note")]);
  expect(isAnyPrivate([zib("quiz")])).toBe(false);
  await zib("folder").addPowerupByCode(SuperPrivate);
  expect(isAnyPrivate([zib("quiz")])).toBe(true);
  expect(isAnyPrivate([zib("summary")])).toBe(false);
});
