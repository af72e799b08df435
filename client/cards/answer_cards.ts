import { grades } from "#client/records/grades.ts";
import { type GradeName, RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import {
  type Answer,
  type RecordedAnswer,
  takeBackAnswer as takeBack,
  updateCardRepetitionStatus,
} from "./card/answers.ts";
import { Cards } from "./card/card_collection.ts";
import { nextSpacingDateForSubCardId, type PreviewOptions } from "./card/next_date_preview.ts";
import { loadQueueCards, type QueueCardData } from "./card_set/queue_card_data.ts";
import { schedulingContextOf } from "./schedulers/scheduling_context.ts";
import { shortIntervalText } from "./scheduling/interval_text.ts";

/** What a practice queue asks of cards. */

export { countCardsOfToday, todaysCards } from "./todays_cards.ts";
export type { Answer, QueueCardData, RecordedAnswer };
export { loadQueueCards };

export type PreviewedAnswer = "TOO_EARLY" | GradeName;
const previewedAnswers: readonly PreviewedAnswer[] = ["TOO_EARLY", ...grades.map(({ name }) => name)];

/** For the grading buttons: when the card would come back after each answer, and that as "10 min" or "4 days". */
export async function previewAnswers(
  { card, q }: Pick<QueueCardData, "card" | "q">,
  options?: PreviewOptions & { subCardId?: string },
): Promise<Record<PreviewedAnswer, { nextDate: number; interval: string }>> {
  const context = await schedulingContextOf(q);
  const previews = previewedAnswers.map(async (name) => {
    const { nextDate } = await nextSpacingDateForSubCardId(card, q, context, RepetitionScore[name], options);
    return [name, { nextDate, interval: shortIntervalText(nextDate - currentTimeMs()) }];
  });
  return Object.fromEntries(await Promise.all(previews));
}

/**
 * Writes the answer, schedules the card and counts it for goal and streak. Don't wait for it to show the next card. Rejects
 * when nothing was written: then tell the user.
 */
export function answerCard({ card }: Pick<QueueCardData, "card">, answer: Answer): Promise<RecordedAnswer> {
  // The goal moves in the frame that shows the next card. All other work waits until that is painted.
  return updateCardRepetitionStatus(card, { answerTime: currentTimeMs(), ...answer }, afterNextPaint());
}

/** Gives the card back the state that it had before. To let the user answer anew, give `replaces` with the new answer. */
export async function takeBackAnswer(answer: RecordedAnswer): Promise<void> {
  const card = await Cards(answer.knowledgeBaseId).findOneAsync(answer.cardId);
  if (card) await takeBack(card, answer);
}
