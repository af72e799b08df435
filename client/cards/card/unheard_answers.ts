import { CardFieldKeys, type RepetitionInteraction } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { EventHub } from "#client/runtime/event_hub.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import type { Card } from "./card_object.ts";

const { HISTORY, TAKEN_BACK } = CardFieldKeys;

/** The card's next time was found without one of its answers. */
export const historyMerged = new EventHub<Card>("historyMerged");

type History = readonly RepetitionInteraction[];

/**
 * Two devices have practised a card without hearing of each other: the answers of both count, but for those that one of them
 * has taken back. Where one history only goes on from the other, or lacks its end, nobody has missed anything.
 */
export function withUnheardAnswers(own: StoredDocument, received: ChangeSet): ChangeSet | undefined {
  const before: History = own[HISTORY] ?? [];
  const history = (received[HISTORY] ?? before) as History;
  const takenBack = new Set<number>(received[TAKEN_BACK] ?? own[TAKEN_BACK] ?? []);
  const isLeft = (entry: RepetitionInteraction) => !takenBack.has(timeOf(entry));
  const left = history.filter(isLeft);
  // Else whoever has written it knew the others.
  const isUnheard = missingIn(before, left).length > 0 || (received[TAKEN_BACK] && !before.every(isLeft));
  const unheard = isUnheard ? missingIn(history, before).filter(isLeft) : [];
  if (unheard.length === 0 && left.length === history.length) return undefined;
  historyMerged.dispatchEvent(own as Card);
  return { [HISTORY]: [...left, ...unheard].sort((a, b) => a.date - b.date) };
}

/** Entries of the future have another time there, since the clock was set back. Times that are texts come from older versions. */
function missingIn(history: History, other: History = []): RepetitionInteraction[] {
  const times = new Set(history.map(timeOf));
  return other.filter((entry) => !times.has(timeOf(entry)) && timeOf(entry) <= currentTimeMs());
}

const timeOf = ({ date }: RepetitionInteraction): number => new Date(date).getTime();
