/*
 * Checks what startMissedCardsQuiz hands over for a quiz when a title and a card refer to a
 * private note.
 */
import { expect, test, vi } from "vitest";
import { createExamFromText } from "#client/learning/quizzes/from_text/text_exam.ts";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { startMissedCardsQuiz } from "./exam_questions.tsx";

// Vitest lifts this above the imports, so the tested module gets the mock as well. No exam is
// made, and the arguments can be read afterwards.
vi.mock("#client/learning/quizzes/from_text/text_exam.ts", () => ({ createExamFromText: vi.fn() }));

test("a quiz on missed cards has no name of a private note in its title or text", async () => {
  registerBuiltInPowerups([]);
  const words = ["About ", { i: RichTextElementKind.ZIB, _id: "Zebra" } as const];
  const zib = await openOutline("exam\n card\nZebra", {
    exam: { [ZibFieldKeys.KEY]: words },
    card: { [ZibFieldKeys.KEY]: words, [ZibFieldKeys.VALUE]: ["Stripes"] },
    Zebra: { [ZibFieldKeys.APPLIED_POWERUPS]: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } },
  });
  await startMissedCardsQuiz(zib("exam"), [zib("card")]);
  const [{ examName, text }] = vi.mocked(createExamFromText).mock.lastCall!;
  // The reference to Zebra is gone from both. The title is trimmed, but the card keeps the space
  // of "About ", which is why two spaces stand before the dash.
  expect([examName, text]).toEqual(["Missed cards of About", "- About  – Stripes"]);
});
