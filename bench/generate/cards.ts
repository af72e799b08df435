/*
 * Makes up cards with a believable past for generated notes. practise invents the answers, and
 * practisedCard derives fields such as mastery and stale time from them with the application's own
 * rules, so that they agree with the history. Chance comes only from the given Random.
 */
import { cardIdFor } from "#client/cards/card_set/ensure_cards.ts";
import type { CardDocument, CardType, RepetitionInteraction } from "#client/records/card_fields.ts";
import {
  computeStaleTime,
  countWrongInRow,
  lastRepetitionTimeOf,
  masteryLevelOfCard,
} from "#client/records/card_rules.ts";
import { DERIVED_FIELD_VERSION, SyncFieldKeys } from "#client/records/document_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import type { Random } from "./random.ts";

const DAY_MS = 86_400_000;
const { AGAIN, HARD, GOOD, EASY } = RepetitionScore;

/** The card of a note that was practised from its first day to `now`, by somebody who forgets some and gives some up. */
export function practisedCard(random: Random, zib: ZibDocument, cardType: CardType, now: number): CardDocument {
  const { history, nextTime } = practise(random, zib.createdAt!, now);
  const lastRepetitionTime = lastRepetitionTimeOf(history);
  // A card that was never answered counts as last written when its note was created.
  const written = lastRepetitionTime ?? zib.createdAt!;
  return {
    _id: cardIdFor(zib._id, cardType),
    owner: zib.owner!,
    zibId: zib._id,
    cardType,
    createdAt: zib.createdAt!,
    h: history,
    mastery: masteryLevelOfCard(history, nextTime, lastRepetitionTime, false),
    nextTime,
    activeNextTime: nextTime,
    offlineActiveNextTime: nextTime,
    staleTime: computeStaleTime(nextTime, lastRepetitionTime),
    lastRepetitionTime: lastRepetitionTime ?? null,
    timesWrongInRow: countWrongInRow(history) || null,
    notYetLearned: false,
    [SyncFieldKeys.Z_DERIVED_FIELD_VERSIONS]: DERIVED_FIELD_VERSION,
    [SyncFieldKeys.M_CREATION_OR_LAST_UNDELETE_TIME]: zib.createdAt!,
    [SyncFieldKeys.U_LAST_UPDATE_TIME]: written,
    [SyncFieldKeys.Y_LAST_LOCAL_TIME]: written,
    [SyncFieldKeys.O_LAST_LOCAL_TIME_NOT_FIRST_SYNC]: written,
  };
}

function practise(random: Random, createdAt: number, now: number) {
  const history: RepetitionInteraction[] = [];
  // One card in twenty is given up after a few answers and may stay overdue for long. For the
  // others only the current time ends the loop.
  const answersUntilGivenUp = random.chance(0.05) ? random.between(0, 4) : Number.POSITIVE_INFINITY;
  let nextTime = createdAt;
  let interval = DAY_MS;
  while (history.length < answersUntilGivenUp) {
    const date = nextTime + random.between(0, DAY_MS);
    if (date > now) break;
    // Drawn one after the other: 12% forgotten, then 20% of the remaining 88%, so 17.6% hard,
    // 56.3% good and 14.1% easy.
    const score = random.chance(0.12) ? AGAIN : random.chance(0.2) ? HARD : random.chance(0.8) ? GOOD : EASY;
    const responseTime = random.between(2000, 20_000);
    history.push({ date, score, responseTime, revealTime: responseTime >> 1, scheduled: nextTime });
    // A forgotten card falls back to one day. Otherwise a score of 2 and a draw of 0.5 would make
    // the interval 1 + 2 * 1.5 = 4 times as long.
    interval = score === AGAIN ? DAY_MS : interval * (1 + score * (1 + random.next()));
    nextTime = Math.round(date + interval);
  }
  return { history, nextTime };
}
