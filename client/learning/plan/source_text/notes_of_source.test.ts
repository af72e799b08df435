/*
 * Follows one file through a series of changes to the documents that name it as their source, and
 * asks after each where new notes on it would go. The steps build on each other, so their order
 * matters.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { resolveLearningSourceFileParent } from "./notes_of_source.ts";

const withPowerup = (code: string) => ({ applied_powerups: { [code]: { v: true as const } } });

test("what is new on a file goes to its notes: not into an exam or a quiz on it, nor below the file for cards that lie there", async () => {
  registerBuiltInPowerups([]);
  // The section of cards has text, and would count as notes below the file if it lacked its
  // powerup.
  const zib = await openOutline("pdf\n  cards\nquiz\nexam\nnotes", {
    pdf: withPowerup(BuiltInPowerupCode.UploadedFile),
    cards: withPowerup(BuiltInPowerupCode.AIGeneratedFlashcardSection),
    quiz: withPowerup(BuiltInPowerupCode.AIPracticeExam),
  });
  const placeOf = async () => (await resolveLearningSourceFileParent({ parentZib: zib("pdf") })).parentZib._id;
  for (const asked of ["quiz", "exam"]) await zib(asked).setSources([zib("pdf")]);
  const { Deck } = PowerupSlotCodes;
  await zib("exam").setPowerupPropertyAsEnum(BuiltInPowerupCode.Deck, Deck.ExamSchedulerCollection, "true");
  // Both documents that name the file are passed over, which leaves the file itself.
  expect(await placeOf()).toBe("pdf");
  // It is over.
  await zib("exam").setPowerupProperty(BuiltInPowerupCode.Deck, Deck.ExamSchedulerCollection, undefined);
  await zib("exam").setDeckStatus(DeckStatus.Active, true);
  expect(await placeOf()).toBe("pdf");
  await zib("notes").setSources([zib("pdf")]);
  // The quiz and the exam still name the file, but "notes" is the first that takes notes.
  expect(await placeOf()).toBe("notes");
  // They are to be read again. A homework that the file names is no document.
  await zib("notes").setIsTodo(true);
  expect(await placeOf()).toBe("pdf");
  await zib("notes").setIsDocument(true);
  expect(await placeOf()).toBe("notes");
});
