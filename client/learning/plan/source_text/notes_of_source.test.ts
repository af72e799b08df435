import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { resolveLearningSourceFileParent } from "./notes_of_source.ts";

const withPowerup = (code: string) => ({ applied_powerups: { [code]: { v: true as const } } });

test("what is new on a file goes to its notes: not into an exam on it, nor below the file for cards that lie there", async () => {
  registerBuiltInPowerups([]);
  const zib = await openOutline("pdf\n  cards\nexam\nnotes", {
    pdf: withPowerup(BuiltInPowerupCode.UploadedFile),
    cards: withPowerup(BuiltInPowerupCode.AIGeneratedFlashcardSection),
  });
  const placeOf = async () => (await resolveLearningSourceFileParent({ parentZib: zib("pdf") })).parentZib._id;
  await zib("exam").setSources([zib("pdf")]);
  const { Deck } = PowerupSlotCodes;
  await zib("exam").setPowerupPropertyAsEnum(BuiltInPowerupCode.Deck, Deck.ExamSchedulerCollection, "true");
  expect(await placeOf()).toBe("pdf");
  await zib("notes").setSources([zib("pdf")]);
  expect(await placeOf()).toBe("notes");
});
