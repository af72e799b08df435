import { useEffect, useMemo, useRef, useState } from "react";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import type { ExamAttempt } from "../exam/exam_attempt.ts";
import { isQuestionDone } from "../exam/exam_progress.ts";
import {
  anchorOfFollowUp,
  type FollowUpAnchors,
  questionOrder,
  reachableQuestion,
} from "../questions/question_order.ts";
import type { ExamContents } from "./exam_contents.ts";

interface ExamToWalk {
  attempt: ExamAttempt;
  exam: PracticeExam;
  contents: ExamContents;
  initialQuestionIndex?: number;
  forceInitialQuestionIndex?: boolean;
}

/** Which question is on screen, and the ways to others. It begins at the first one that is open. */
export function useExamPlace({ attempt, contents, exam, ...initial }: ExamToWalk) {
  const { mode = "study", questions: stored } = exam;
  const { isShown, score, skipped } = contents;
  const [chosenIndex, show] = useState(() => {
    const given = Math.min(Math.max(0, initial.initialQuestionIndex ?? 0), stored.length - 1);
    if (initial.forceInitialQuestionIndex) return given;
    const open = stored.findIndex((question) => !isQuestionDone(question, skipped));
    return open < 0 ? given : open;
  });
  // One that was just written may still be on its way here.
  const index = Math.min(chosenIndex, stored.length - 1);
  const order = useQuestionOrder(stored, index);
  const shown = order.filter(isShown);

  const goTo = (to: number) => {
    const target = reachableQuestion(stored, to, (each) => score.results[each] !== "open");
    const { answerLocked, questionSet, selectedAnswerId } = stored[index]!;
    // Who leaves a stage of a case in a test has decided.
    if (mode === "test" && questionSet?.kind === "case" && selectedAnswerId && !answerLocked && target !== index) {
      void attempt.answer(index, { answerLocked: true });
    }
    show(target);
  };

  return {
    ...{ goTo, index, order, show, shown },
    isLast: shown.at(-1) === index || shown.length === 0,
    move(by: 1 | -1): void {
      const target = shown[shown.indexOf(index) + by];
      if (target !== undefined) goTo(target);
    },
    /** Where to go on when the question on screen is asked no more. Nothing when none is left. */
    nextAmong: (left: readonly number[]) => left.find((i) => order.indexOf(i) > order.indexOf(index)) ?? left.at(-1),
  };
}

export type ExamPlace = ReturnType<typeof useExamPlace>;

/** A follow-up that comes when the student has gone on stands where they are, not behind them. */
function useQuestionOrder(stored: readonly PracticeExamQuestion[], index: number): number[] {
  const [anchors, setAnchors] = useState<FollowUpAnchors>(new Map());
  const known = useRef(stored.length);
  const order = useMemo(() => questionOrder(stored, anchors), [stored, anchors]);
  useEffect(() => {
    for (let added = known.current; added < stored.length; added++) {
      const anchor = anchorOfFollowUp(stored, order, added, index);
      if (anchor !== undefined) setAnchors((before) => new Map(before).set(added, anchor));
    }
    known.current = stored.length;
  }, [stored, order, index]);
  return order;
}
