import { useEffect, useState } from "react";
import { Cards } from "#client/cards/card/card_collection.ts";
import { getLearnNewItem, type LearnNewItem } from "#client/cards/learning_plan/exam_content.ts";
import {
  getLearningProjectDocumentGroups,
  type LearningProjectCard,
  type LearningProjectDocumentGroup,
} from "#client/cards/learning_plan/project_cards.ts";
import { computeLearningProjectSchedule, type LearningProjectSchedule } from "#client/cards/learning_plan/schedule.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

export interface LearningProgress {
  learnedCardCount: number;
  remainingCardCount: number;
  totalCardCount: number;
}

/** A card that stands there twice counts once, and as not learnt where its two entries disagree. */
export function countLearningCards(cards: readonly LearningProjectCard[]): LearningProgress {
  const remaining = new Set(cards.filter((card) => !card.isLearned).map(({ cardId }) => cardId));
  const all = new Set(cards.map(({ cardId }) => cardId));
  return {
    learnedCardCount: all.size - remaining.size,
    remainingCardCount: remaining.size,
    totalCardCount: all.size,
  };
}

export interface LearningContent {
  documents: LearningProjectDocumentGroup[];
  schedule: LearningProjectSchedule;
  /** Nothing once all of it is learnt. */
  item: LearnNewItem | undefined;
  progress: LearningProgress;
}

/** Answers come one after the other. */
const REREAD_DELAY_MS = 1000;

/** What is learnt for an exam for the first time. Nothing until it was read; then it follows the answers and the plan. */
export function useLearningContent(exam: ZibObject): LearningContent | undefined {
  const [answers, setAnswers] = useState(0);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stopListening = Cards(exam.owner).ReactiveStore.changes.addListener(() => {
      clearTimeout(timer);
      timer = setTimeout(() => setAnswers((count) => count + 1), REREAD_DELAY_MS);
    });
    return () => {
      clearTimeout(timer);
      stopListening();
    };
  }, [exam.owner]);
  const plan = useReactive(
    () => JSON.stringify((exam.reactOnUpdates() ?? exam).getExamConfig()),
    [exam],
    "useLearningContent",
  );
  return useAsync(async () => {
    const documents = await getLearningProjectDocumentGroups(exam, { includeLearnedCards: true });
    const precomputedAllCards = documents.flatMap(({ cards }) => cards);
    const [schedule, item] = await Promise.all([
      computeLearningProjectSchedule(exam, { allCards: precomputedAllCards }),
      getLearnNewItem(exam, { precomputedAllCards }),
    ]);
    return { documents, schedule, item, progress: countLearningCards(precomputedAllCards) };
  }, [exam, plan, answers]);
}
