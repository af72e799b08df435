import { updateCardRepetitionStatus } from "#client/cards/card/answers.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { failures } from "#client/runtime/needs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import type { LessonFieldResult } from "../slides/answer_field.tsx";
import { findSavedClusterQuestionZib } from "./saved_cards.ts";

const { DISABLE_FORWARD_CARD } = ZibFieldKeys;

/**
 * What was answered in a review counts as the card's first answer. A card with a history of its own gets nothing from the lesson, and a
 * question that somebody doesn't want to know is not asked again.
 */
export async function recordReviewResult(
  source: LessonSource,
  { generationId, blockId, fieldId }: { generationId: string; blockId: string; fieldId: string },
  { studentAnswer, isRight, skipped }: LessonFieldResult,
): Promise<void> {
  const index = /^question:(\d+)$/.exec(fieldId)?.[1];
  if (index === undefined) return;
  try {
    const zib = await findSavedClusterQuestionZib(source, generationId, blockId, Number(index));
    if (!zib) return;
    if (skipped) {
      await writeGuarantee("disableSkippedReviewCard", () => zib.update({ [DISABLE_FORWARD_CARD]: true }));
      return;
    }
    if (isRight === undefined || !studentAnswer.trim()) return;
    // They follow a note within seconds.
    await zib.ensureCardsExistForZib();
    const card = await zib.getCardByCardTypeAsync(FORWARD_CARD_TYPE);
    if (!card) return;
    await withLock(`lessonAnswer.${card._id}`, async () => {
      if ((card.refind({ reactive: false })?.history.length ?? 1) > 0) return;
      const metadata = { lessonReviewRepetitionId: crypto.randomUUID() };
      const score = isRight ? RepetitionScore.GOOD : RepetitionScore.AGAIN;
      await updateCardRepetitionStatus(card, { score, responseTime: 0, revealTime: 0, metadata });
    });
  } catch (error) {
    failures().report(error, "Recording the first card repetition failed");
  }
}
