import type { RepetitionInteraction } from "#client/records/card_fields.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import type { Card } from "./card_object.ts";
import { contextOfCard, statusAfter } from "./card_status.ts";

type History = readonly RepetitionInteraction[];

/**
 * Whoever reads a card's history to write it again holds this lock meanwhile. Otherwise one of two overlapping writes
 * would lose an answer.
 */
export function withHistoryOf<T>(card: Card, change: () => Promise<T>): Promise<T> {
  return withLock(`cardHistory:${card.owner}:${card._id}`, change);
}

/** Lets the card begin anew, and keeps what was. */
export function resetRepetitionHistory(card: Card): Promise<void> {
  return rewriteHistory(card, (history) => {
    const isFresh = history.length === 0 || history.at(-1)!.score === RepetitionScore.RESET;
    return isFresh ? undefined : [...history, { date: currentTimeMs(), score: RepetitionScore.RESET }];
  });
}

export function removeLastInteraction(card: Card): Promise<void> {
  return rewriteHistory(card, (history) => history.slice(0, -1));
}

/** For imports, and for copying what was learnt from one note to another. */
export function overrideSetRepetitionHistory(card: Card, history: History): Promise<void> {
  return rewriteHistory(card, () => history);
}

/** Brings the card's next time and whether it is practised up to date. */
export function recomputeCardStatus(card: Card, options: { fuzz?: boolean } = {}): Promise<void> {
  return withHistoryOf(card, async () => {
    const context = await contextOfCard(card);
    if (!context.zib) return;
    const { changes } = await statusAfter(card, card.history, context, options);
    // Fields that stay the same are not written, the history among them.
    await card.update(changes, { dontAddToUndoRedo: true });
  });
}

/** Nothing is written when `change` answers nothing, or when no next time can be found. */
export function rewriteHistory(card: Card, change: (history: History) => History | undefined): Promise<void> {
  return withHistoryOf(card, async () => {
    const history = change(card.history);
    if (!history) return;
    const { changes } = await statusAfter(card, history, await contextOfCard(card));
    await card.update(changes);
  });
}
