import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type CardFields, MasteryLevelKind } from "#client/records/card_fields.ts";
import { cardTypesInZibThatShouldExist } from "../card_set/card_types.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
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

/** An exam for which somebody still learns new content: its plan brings up the cards that are to be learnt first. */
export const hasNewContentLearnt = (deck: ZibObject): boolean =>
  isUpcomingExamDeck(deck) && !!deck.getExamConfig()?.learningScheduleType;

/** The exam that has the cards of this note learnt, if they are to be learnt first. */
async function findExamThatTeaches(zib: ZibObject): Promise<ZibObject | undefined> {
  return [zib, ...(await zib.getDecksInSlowAsync())].find(hasNewContentLearnt);
}

/** What a new card begins with, of a note whose cards are or were to be learnt first. */
export async function learningOfNewCard(zib: ZibObject): Promise<Partial<CardFields>> {
  const exam = await findExamThatTeaches(zib);
  const others = await zib.getCards({ ignorePausing: true, includeDisabled: true });
  // Without an exam nobody would ask the card, unless it joins others of its note that still wait to be learnt.
  if (!exam && !(others.length > 0 && others.every((card) => card.notYetLearned))) return {};
  // Once that exam is over, or the note has left it, the card waits for the daily practice, with the others.
  const learntFirstForExam = exam?._id ?? others[0]?.learntFirstForExam ?? null;
  return { notYetLearned: true, mastery: MasteryLevelKind.NotYetLearned, learntFirstForExam };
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
