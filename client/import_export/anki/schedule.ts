import type { CardFields, CardType, RepetitionInteraction } from "#client/records/card_fields.ts";
import { computeStaleTime, countWrongInRow, masteryLevelOfCard } from "#client/records/card_rules.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import type { AnkiCard, AnkiReview } from "./records.ts";

const scores: readonly (RepetitionScore | undefined)[] = [
  undefined,
  RepetitionScore.AGAIN,
  RepetitionScore.HARD,
  RepetitionScore.GOOD,
  RepetitionScore.EASY,
];

/**
 * The answers as they were given, and at the end the date that the card has now: every scheduler would find another one, and
 * thousands of cards would move on one day. The next answer goes by the whole history again.
 */
function historyOf({ reviews, dueTime, interval }: AnkiCard): RepetitionInteraction[] {
  const history = reviews.flatMap((review) => interactionOf(review) ?? []);
  if (dueTime === undefined) return history;
  const date = history.at(-1)?.date ?? dueTime - interval * ONE_DAY_MS;
  return [
    ...history,
    { date, score: RepetitionScore.MANUAL_DATE, forceNextRevealDate: dueTime, addedExternally: true },
  ];
}

function interactionOf({ time, ease, responseTime, isCram }: AnkiReview): RepetitionInteraction | undefined {
  const score = scores[ease];
  if (score === undefined) return undefined;
  return { date: time, score, responseTime, ...(isCram && { isCram }), addedExternally: true };
}

interface CardOptions {
  zibId: string;
  cardType: CardType;
  now: number;
  /** Whether it is practised. */
  isActive: boolean;
  worksOffline: boolean;
  isHistoryErased?: boolean;
}

/** The whole card as it is stored. */
export function cardFromAnki(
  card: AnkiCard,
  { zibId, cardType, now, isActive, worksOffline, isHistoryErased }: CardOptions,
): Omit<CardFields, "owner" | "_id"> {
  const h = isHistoryErased ? [] : historyOf(card);
  const nextTime = isHistoryErased ? now : (card.dueTime ?? now);
  const lastRepetitionTime = h.at(-1)?.date;
  const activeNextTime = isActive ? nextTime : null;
  return {
    zibId,
    cardType,
    createdAt: Math.min(card.id, now),
    h,
    mastery: masteryLevelOfCard(h, nextTime, lastRepetitionTime, false),
    nextTime,
    activeNextTime,
    offlineActiveNextTime: worksOffline ? activeNextTime : null,
    staleTime: computeStaleTime(nextTime, lastRepetitionTime),
    lastRepetitionTime: lastRepetitionTime ?? null,
    timesWrongInRow: countWrongInRow(h) || null,
    notYetLearned: false,
  };
}
