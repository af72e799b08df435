import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import type { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import {
  type Answer,
  type RecordedAnswer,
  takeBackAnswer as takeBack,
  updateCardRepetitionStatus,
} from "./card/answers.ts";
import { Cards } from "./card/card_collection.ts";
import { nextSpacingDate, type PreviewOptions } from "./card/next_date_preview.ts";
import { cardTypesInZibForActiveNextTime, isMultiLineCard } from "./card_set/card_types.ts";
import { ensureCardsExistForZib } from "./card_set/ensure_cards.ts";
import { loadQueueCards, type QueueCardData } from "./card_set/queue_card_data.ts";
import { schedulingContextOf } from "./schedulers/scheduling_context.ts";
import { shortIntervalText } from "./scheduling/interval_text.ts";

/** What a practice queue asks of cards. */

export { getTodaysDailyGoalProgressIncludingPending } from "./goals/daily_goal.ts";
export { getCurrentStreakDays } from "./streaks/streak_credit.ts";
export { getCardsTodayTarget } from "./todays_goal/todays_goal.ts";
export type { Answer, QueueCardData, RecordedAnswer };
export { isMultiLineCard, loadQueueCards };

export interface TodaysCardsOptions {
  /** 100 when not given. */
  limit?: number;
  /** Cards that the queue has already. */
  ignoredCardIds?: readonly string[];
  /** Where new cards, and cards that waited too long, come among the others. The user's choice when not given. */
  newCards?: "excluded" | "first" | "last" | "mix";
  staleCards?: "excluded" | "first" | "last" | "mix";
  shuffle?: boolean;
  skippedPriorities?: readonly DeckActiveStatus[];
}

/** The cards to practise next: those of exams first, then of active decks, then the others. */
export async function loadTodaysCards(
  knowledgeBaseId: string = CURRENT_KNOWLEDGE_BASE,
  options: TodaysCardsOptions = {},
): Promise<QueueCardData[]> {
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  const graph = await getTinyGraphAsync(id);
  const cardIds = await graph.todaysCards(
    options.limit ?? 100,
    options.newCards ?? coreUserSettings.newCardsMode.getNonReactive(),
    options.staleCards ?? coreUserSettings.staleCardsMode.getNonReactive(),
    options.shuffle ?? false,
    options.ignoredCardIds,
    options.skippedPriorities,
  );
  const cards = await loadQueueCards(cardIds, id);
  const isGiven = ({ q, cardType }: QueueCardData) => cardTypesInZibForActiveNextTime(q).includes(cardType);
  // The note was changed a moment ago, and its cards not yet.
  for (const card of cards) if (!isGiven(card)) void ensureCardsExistForZib(card.q);
  return cards.filter(isGiven);
}

/** How many cards could be practised now. */
export async function countTodaysCards(knowledgeBaseId: string = CURRENT_KNOWLEDGE_BASE): Promise<number> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  return graph.todaysCardsCount(currentTimeMs(), Number.POSITIVE_INFINITY);
}

const previewedAnswers = ["TOO_EARLY", "AGAIN", "HARD", "GOOD", "EASY"] as const;
export type PreviewedAnswer = (typeof previewedAnswers)[number];

/** For the grading buttons: when the card would come back after each answer, and that as "10 min" or "4 days". */
export async function previewAnswers(
  { card, q }: Pick<QueueCardData, "card" | "q">,
  options?: PreviewOptions,
): Promise<Record<PreviewedAnswer, { nextDate: number; interval: string }>> {
  const context = await schedulingContextOf(q);
  const previews = previewedAnswers.map(async (name) => {
    const { nextDate } = await nextSpacingDate(card, q, context, RepetitionScore[name], options);
    return [name, { nextDate, interval: shortIntervalText(nextDate - currentTimeMs()) }];
  });
  return Object.fromEntries(await Promise.all(previews));
}

/**
 * Writes the answer, schedules the card and counts it for goal and streak. Don't wait for it to show the next card. Rejects
 * when nothing was written: then tell the user.
 */
export function answerCard({ card }: Pick<QueueCardData, "card">, answer: Answer): Promise<RecordedAnswer> {
  return updateCardRepetitionStatus(card, answer);
}

/** Gives the card back the state that it had before. To let the user answer anew, give `replaces` with the new answer. */
export async function takeBackAnswer(answer: RecordedAnswer): Promise<void> {
  const card = await Cards(answer.knowledgeBaseId).findOneAsync(answer.cardId);
  if (card) await takeBack(card, answer);
}
