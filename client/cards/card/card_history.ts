import { toasts } from "#client/model/needs.ts";
import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { Cards } from "./card_collection.ts";
import type { Card } from "./card_object.ts";
import { contextOfCard, statusAfter } from "./card_status.ts";

type History = readonly RepetitionInteraction[];

/**
 * Whoever reads a card's history to write it again holds this lock meanwhile. Otherwise one of two overlapping writes
 * would lose an answer. `change` gets the card as its collection has it: one that was removed and brought back is another
 * object than the caller holds. It does not run for a card that is gone.
 */
export function withHistoryOf<T>({ _id, owner }: Card, change: (card: Card) => Promise<T>): Promise<T | undefined> {
  const writing = withLock(`cardHistory:${owner}:${_id}`, async () => {
    const card = await Cards(owner).findOneAsync(_id);
    return card && change(card);
  });
  // The next card is on screen before the answer is written, and the window may be closed then.
  const write = async () => void (await Promise.allSettled([writing]));
  const forgetWork = unwrittenWork.add({ has: () => true, write });
  return writing.finally(forgetWork);
}

/** Lets the card begin anew, and keeps what was. */
export function resetRepetitionHistory(card: Card): Promise<void> {
  return rewriteHistory(card, (history) => {
    const isFresh = history.length === 0 || history.at(-1)!.score === RepetitionScore.RESET;
    return isFresh ? undefined : [...history, { date: currentTimeMs(), score: RepetitionScore.RESET }];
  });
}

export interface ScheduleByHand {
  nextDate?: number;
  /** A factor, such as 2.5. It counts from the next answer on. */
  ease?: number;
}

/** What the user decides stands in the history, so that it outlasts every new computation of the next time. */
export function scheduleByHand(card: Card, { nextDate, ease }: ScheduleByHand): Promise<void> {
  const addTo = (history: History) => {
    const date = currentTimeMs();
    const added: RepetitionInteraction[] = [];
    if (ease !== undefined) added.push({ date, score: RepetitionScore.MANUAL_EASE, forceEase: ease });
    // A date counts while it is the newest entry, so an earlier one is said again behind a new ease.
    const forceNextRevealDate = nextDate ?? (added.length > 0 ? history.at(-1)?.forceNextRevealDate : undefined);
    if (forceNextRevealDate) added.push({ date, score: RepetitionScore.MANUAL_DATE, forceNextRevealDate });
    return added.length > 0 ? [...history, ...added] : undefined;
  };
  return rewriteHistory(card, addTo, { keepsDate: nextDate === undefined });
}

export function removeLastInteraction(card: Card): Promise<void> {
  return rewriteHistory(card, (history) => history.slice(0, -1));
}

/** For imports, and for copying what was learnt from one note to another. */
export function overrideSetRepetitionHistory(card: Card, history: History): Promise<void> {
  return rewriteHistory(card, () => history);
}

/** Brings the card's next time and whether it is practised up to date. */
export function recomputeCardStatus(held: Card, options: { fuzz?: boolean } = {}): Promise<void> {
  return withHistoryOf(held, async (card) => {
    const context = await contextOfCard(card);
    if (!context.zib) return;
    const { changes } = await statusAfter(card, card.history, context, options);
    // A window may have handed over an answer meanwhile, with its next time: it would count as taken back.
    if (card.history.length !== changes.h?.length) return;
    // Fields that stay the same are not written, the history among them.
    await card.update(changes, { dontAddToUndoRedo: true });
  });
}

/** For a card that its note no longer asks. The user is told when it would come again all the same. */
export async function recomputeCardStatusAndCheckDisabled(card: Card): Promise<void> {
  await recomputeCardStatus(card);
  if (card.activeNextTime) toasts().error(translate("Failed to disable card"));
}

/** Nothing is written when `change` answers nothing, or when no next time can be found. */
function rewriteHistory(
  held: Card,
  change: (history: History) => History | undefined,
  { keepsDate = false } = {},
): Promise<void> {
  return withHistoryOf(held, async (card) => {
    const history = change(card.history);
    if (!history) return;
    const { nextTime: nextDate, nextTimeExplanation } = card;
    const next = keepsDate && nextDate ? { nextDate, explanation: nextTimeExplanation ?? undefined } : undefined;
    const { changes } = await statusAfter(card, history, await contextOfCard(card), { next });
    await card.update(changes);
  });
}
