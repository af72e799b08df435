import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CardFields, MasteryLevelKind } from "#client/records/card_fields.ts";
import { allCardsOf } from "../card_set/ensure_cards.ts";
import type { Card } from "./card_object.ts";

/**
 * Cards that an import, an exam or an AI made are learnt first: they stay out of the daily queue until they were answered
 * successfully once.
 */

export function getNotYetLearnedCardChanges(card: Card, notYetLearned: boolean): Partial<CardFields> {
  return { notYetLearned, mastery: notYetLearned ? MasteryLevelKind.NotYetLearned : card.masteryLevel(false) };
}

export function markCardAsNotYetLearned(card: Card): Promise<void> {
  return card.update(getNotYetLearnedCardChanges(card, true), { dontAddToUndoRedo: true });
}

export async function markCardsForZibAsNotYetLearned(zib: ZibObject): Promise<void> {
  await Promise.all((await allCardsOf(zib)).map(markCardAsNotYetLearned));
}

export function isNeedToLearnCardInNewState(card: Card): boolean {
  return card.isNotYetLearned() && card.isNew();
}
