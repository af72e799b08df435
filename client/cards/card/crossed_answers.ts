import { CardFieldKeys, type RepetitionInteraction } from "#client/records/card_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import type { ChangeSet, TakenChanges } from "#client/storage/documents/made_changes.ts";
import type { Card } from "./card_object.ts";
import { historyMerged } from "./unheard_answers.ts";

const { HISTORY } = CardFieldKeys;

/** So long a window may write a history without having heard of another one's answer. */
const UNHEARD_MS = 1500;

interface FreshAnswer {
  clientId: string;
  entry: RepetitionInteraction;
}

const freshAnswers = new Map<string, FreshAnswer[]>();
const settled = new WeakSet<TakenChanges>();

/** Two windows answer one card at the same moment: both answers count. The card's next time is found anew. */
export async function settleCrossedAnswers(
  collection: ClientCollection<Card>,
  taken: TakenChanges,
): Promise<{ _id: string; set: ChangeSet }[]> {
  if (settled.has(taken)) return [];
  settled.add(taken);
  const { before, changed, clientId } = taken;
  return changed.flatMap(({ _id, set }) => {
    if (!Array.isArray(set[HISTORY])) return [];
    const history: readonly RepetitionInteraction[] = set[HISTORY];
    const known = (before.get(_id)?.[HISTORY] ?? []) as readonly RepetitionInteraction[];
    const holds = (entries: readonly RepetitionInteraction[], { date, score }: RepetitionInteraction) =>
      entries.some((entry) => entry.date === date && entry.score === score);
    const lost = (freshAnswers.get(_id) ?? [])
      .filter((answer) => answer.clientId !== clientId && holds(known, answer.entry) && !holds(history, answer.entry))
      .map(({ entry }) => entry);
    for (const entry of history) if (!holds(known, entry)) noteFresh(_id, { clientId, entry });
    if (lost.length === 0) return [];
    // Now all other writes are held up, and it takes one to schedule a card.
    void collection.findOneAsync(_id).then((card) => card && historyMerged.dispatchEvent(card));
    // What was given anew must not stand beside what it was before.
    const isOutdated = (entry: RepetitionInteraction) =>
      !holds(known, entry) && lost.some(({ date }) => date === entry.date);
    const kept = history.filter((entry) => !isOutdated(entry));
    return { _id, set: { [HISTORY]: [...kept, ...lost].sort((a, b) => a.date - b.date) } };
  });
}

function noteFresh(cardId: string, answer: FreshAnswer): void {
  freshAnswers.set(cardId, [...(freshAnswers.get(cardId) ?? []), answer]);
  setTimeout(() => {
    const others = freshAnswers.get(cardId)?.filter((each) => each !== answer) ?? [];
    if (others.length > 0) freshAnswers.set(cardId, others);
    else freshAnswers.delete(cardId);
  }, UNHEARD_MS);
}
