import { CardFieldKeys, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { M_CREATION_OR_LAST_UNDELETE_TIME, type StoredDocument } from "#client/records/document_fields.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import type { Card } from "./card_object.ts";

const { HISTORY, NEXT_TIME, TAKEN_BACK } = CardFieldKeys;

/** The card's next time was found without one of its answers. */
export const historyMerged = new EventHub<Card>("historyMerged");

type History = readonly RepetitionInteraction[];

/**
 * Two devices have practised a card without hearing of each other: the answers of both count, but for those that one of them
 * has taken back, and each with the grade that it was given last. Where one history only goes on from the other, or lacks its
 * end, nobody has missed anything, unless one of the cards was made anew: its device had removed it, and did not know them.
 */
export function withUnheardAnswers(
  own: StoredDocument,
  received: ChangeSet,
  other: StoredDocument,
): ChangeSet | undefined {
  const before: History = own[HISTORY] ?? [];
  const stored = (received[HISTORY] ?? before) as History;
  const ownByTime = new Map(before.map((entry) => [timeOf(entry), entry]));
  const isRegraded = (entry: RepetitionInteraction, other?: RepetitionInteraction) =>
    (entry.regradedAt ?? 0) > (other?.regradedAt ?? 0);
  const history = stored.map((entry) => {
    const known = ownByTime.get(timeOf(entry));
    return known && isRegraded(known, entry) ? known : entry;
  });
  const takenBack = new Set<number>(received[TAKEN_BACK] ?? own[TAKEN_BACK] ?? []);
  const isLeft = (entry: RepetitionInteraction) => !takenBack.has(timeOf(entry));
  const left = history.filter(isLeft);
  // Else whoever has written it knew the others.
  const isUnheard =
    missingIn(before, left).length > 0 ||
    left.some((entry) => isRegraded(entry, ownByTime.get(timeOf(entry)))) ||
    (received[TAKEN_BACK] && !before.every(isLeft));
  const isMadeAnew = own[M_CREATION_OR_LAST_UNDELETE_TIME] !== other[M_CREATION_OR_LAST_UNDELETE_TIME];
  const others: History = isMadeAnew ? [...before, ...missingIn(before, other[HISTORY])] : isUnheard ? before : [];
  const unheard = missingIn(history, others).filter(isLeft);
  const isAsStored = left.length === stored.length && left.every((entry, i) => entry === stored[i]);
  if (unheard.length === 0 && isAsStored) {
    // Such as by the plan of an exam, the time was found here since, without these answers.
    const isTimeOutdated = !(NEXT_TIME in received) && missingIn(before, left).some(({ score }) => isGradeScore(score));
    if (isTimeOutdated) historyMerged.dispatchEvent(own as Card);
    return undefined;
  }
  historyMerged.dispatchEvent(own as Card);
  return { [HISTORY]: [...left, ...unheard].sort((a, b) => a.date - b.date) };
}

/** With those answers of another history that this card lacks. Nothing where it has them all. */
export function withAnswersOf({ history, takenBack = [] }: Card, other: History): History | undefined {
  const unheard = missingIn(history, other).filter((entry) => !takenBack.includes(timeOf(entry)));
  return unheard.length > 0 ? [...history, ...unheard].sort((a, b) => timeOf(a) - timeOf(b)) : undefined;
}

/** Entries of the future have another time there, since the clock was set back. Times that are texts come from older versions. */
function missingIn(history: History, other: History = []): RepetitionInteraction[] {
  const times = new Set(history.map(timeOf));
  return other.filter((entry) => !times.has(timeOf(entry)) && timeOf(entry) <= currentTimeMs());
}

const timeOf = ({ date }: RepetitionInteraction): number => new Date(date).getTime();
