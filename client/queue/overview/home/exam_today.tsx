import type { ReactNode } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useCardCounts } from "../../card_counts.ts";
import { getQueueGoalDisplay } from "../../goal/queue_goal.ts";

interface ExamTodayProps {
  exam: ZibObject;
  /** Is told what is left of the exam's part of the day, what was practised of it, and how many cards are due and there. */
  children(reviews: { remaining: number; studied: number; due: number; available: number }): ReactNode;
}

/** Tells another screen how far an exam has come today. */
export function ExamToday({ children, exam }: ExamTodayProps): ReactNode {
  const { all, due } = useCardCounts(exam);
  const { displayCount, studiedToday } = useReactive(
    () => getQueueGoalDisplay({ knowledgeBaseId: exam.owner, numberOfCards: due, subQueueId: exam._id }),
    [exam, due],
    "ExamToday",
  );
  return children({ remaining: displayCount, studied: studiedToday, due, available: all });
}
