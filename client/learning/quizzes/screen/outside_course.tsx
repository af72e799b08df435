import { type ReactElement, useEffect, useMemo, useState } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { courseScope, type ScopeFieldMatches } from "#client/ui/registries/course_scope.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";

/** The questions are looked at one by one. Those that are found soon after each other go together. */
const REST_MS = 1000;

interface QuestionsOutsideCourseProps {
  sourceId: string;
  questions: readonly NormalizedExamQuestion[];
  /** Nobody has begun to answer it. */
  isOpen(index: number): boolean;
  onLeaveOut(indexes: readonly number[]): void;
}

/** Draws nothing: finds the questions that the course does not ask for, also when its rules change during the quiz. */
export function QuestionsOutsideCourse(props: QuestionsOutsideCourseProps): ReactElement | null {
  const { isOpen, onLeaveOut, questions, sourceId } = props;
  const { Matches } = courseScope();
  const [matches, setMatches] = useState<ScopeFieldMatches>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each answer all would be looked at anew
  const fields = useMemo(
    () =>
      questions
        .filter(({ index }) => isOpen(index))
        .map(({ index, questionText, sampleAnswer }) => ({
          ...{ id: String(index), question: questionText, answer: sampleAnswer ?? "" },
        })),
    [questions.length],
  );
  const found = [...(matches?.autoSkipIds ?? [])].filter((id) => isOpen(Number(id))).join();
  const latest = useLatestRef(onLeaveOut);
  useEffect(() => {
    if (!found) return;
    const timer = setTimeout(() => latest.current(found.split(",").map(Number)), REST_MS);
    return () => clearTimeout(timer);
  }, [found, latest]);
  return Matches ? <Matches sourceId={sourceId} fields={fields} enabled onMatches={setMatches} /> : null;
}
