import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CardFields, MasteryLevelKind } from "#client/records/card_fields.ts";
import { cardTypesInZibThatShouldExist } from "../card_set/card_types.ts";
import { findExamThatTeaches } from "../decks/exam_decks.ts";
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

/**
 * For new notes below a parent, in the write that makes them: an exam's plan has their cards learnt, where it covers them.
 * Without such a plan nobody would ask them, so they take part in practice at once.
 */
export async function leaveCardsToExamPlan(notes: readonly ZibObject[], parent: ZibObject): Promise<void> {
  if (!(await findExamThatTeaches(parent))) return;
  // A line that gets a card later, perhaps after the exam, is one that somebody has written.
  const withCards = notes.filter((note) => cardTypesInZibThatShouldExist(note).length > 0);
  await Promise.all(withCards.map((note) => note.update({ is_or_was_need_to_learn_card: true })));
}

export function isNeedToLearnCardInNewState(card: Card): boolean {
  return card.isNotYetLearned() && card.isNew();
}
