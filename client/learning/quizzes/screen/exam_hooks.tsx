import { type ReactNode, useEffect, useMemo, useRef } from "react";
import { createPortal } from "react-dom";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  registerAIAgentContextProvider,
  unregisterAIAgentContextProvider,
} from "#client/ui/registries/agent_contexts.ts";
import { isPrivateReactive } from "../../plan/pipeline/learning_prompt.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { backfillQuizOutlineBulletNumbers, hasUnlinkedQuestions } from "../exam/backfill_bullets.ts";
import { ExamAttempt } from "../exam/exam_attempt.ts";
import { attemptNumberOf, learnPdfPageClearPracticeExamAttemptState } from "../exam/exam_operations.ts";
import { areResultsShown } from "../exam/exam_progress.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { graderFor } from "../exam/grade_answer.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { buildPracticeExamQuestionContext } from "./question_context.ts";

/** `keepsAnswers`: who comes again finds the results, else a fresh exam. */
export function useExamAttempt(examId: string, sourceId: string, keepsAnswers: boolean): ExamAttempt {
  const attempt = useMemo(() => new ExamAttempt(examId, sourceId, graderFor(sourceId)), [examId, sourceId]);
  useEffect(() => {
    const close = attempt.open();
    const leave = enterExam(examId);
    return () => {
      void close().finally(() =>
        leave(async () => {
          const exam = keepsAnswers || attempt.isDiscussed ? undefined : await examStore.read(examId, sourceId);
          if (exam && areResultsShown(exam)) await learnPdfPageClearPracticeExamAttemptState(examId, sourceId);
        }),
      );
    };
  }, [attempt, examId, sourceId, keepsAnswers]);
  return attempt;
}

/** Answers what leaves it again, and then does something if nobody else, in any window, has this exam on screen. */
function enterExam(examId: string): (ifLast: () => Promise<void>) => Promise<void> {
  const name = `examOnScreen:${examId}`;
  let end = () => {};
  const hasLeft = new Promise<void>((resolve) => (end = resolve));
  const stay = navigator.locks.request(name, { mode: "shared" }, () => hasLeft);
  return async (ifLast) => {
    end();
    await stay;
    await navigator.locks.request(name, { ifAvailable: true }, (lock) => (lock ? ifLast() : undefined));
  };
}

/** Goes on with the writing when the window in which it was begun is gone. */
export function useResumedWriting(examId: string, sourceId: string, isBeingWritten: boolean): void {
  useEffect(() => {
    if (!isBeingWritten) return;
    const isOpen = new AbortController();
    void import("../writing/quiz_runner.ts").then(({ resumeIfNobodyWrites }) =>
      resumeIfNobodyWrites(examId, sourceId, isOpen.signal),
    );
    return () => isOpen.abort();
  }, [isBeingWritten, examId, sourceId]);
}

/** Exams of older versions don't say what their questions are about. */
export function useLinkedQuestions(examId: string, exam: PracticeExam, hasSection: boolean): void {
  const isUnlinked = hasSection && hasUnlinkedQuestions(exam);
  const { learnPdfZibId } = exam;
  useEffect(() => {
    if (isUnlinked) void backfillQuizOutlineBulletNumbers(examId, learnPdfZibId);
  }, [isUnlinked, examId, learnPdfZibId]);
}

/** Runs while questions are in front. Answers whether it knows how long that was. */
export function useExamClock({ clock }: ExamAttempt, exam: PracticeExam, isRunning: boolean): boolean {
  const number = attemptNumberOf(exam);
  const loaded = useAsync(async () => {
    await clock.load(number);
    return number;
  }, [clock, number]);
  const isLoaded = loaded === number;
  useEffect(() => {
    if (isLoaded && isRunning) clock.start();
    else if (isLoaded) void clock.stop();
  }, [clock, isLoaded, isRunning]);
  return isLoaded;
}

/** The section that the exam is about, the next one that is to be learnt, and all that the source has. */
export function useSectionOfExam(sourceId: string, sectionId: string) {
  return useReactive(
    () => {
      const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(sourceId);
      const stored = source && getLearningContentReactive(source).sections;
      const state = source && mergeLearnPdfState(sourceId, source);
      const order = stored ? getLearnPdfSectionsInDocumentOrder(state, stored) : [];
      const section = stored?.get(sectionId);
      const after = section ? order.slice(order.findIndex((each) => each.sectionId === sectionId) + 1) : [];
      return { section, nextSection: after.find(({ dontWantToLearn }) => !dontWantToLearn), sections: order };
    },
    [sourceId, sectionId],
    "useSectionOfExam",
  );
}

/** Whether questions about the source may be given to the tutor. */
export function useTutorOf(sourceId: string): boolean {
  return useReactive(
    () => {
      const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(sourceId);
      return !!source && !isPrivateReactive(source) && mayUseAi([source], AiFeature.AiTutor);
    },
    [sourceId],
    "useTutorOf",
  );
}

/** While a question is on screen, the tutor chat knows it. What it is about may have become private since. */
export function useTutorContext(exam: PracticeExam, question: NormalizedExamQuestion): void {
  const latest = useLatestRef({ exam, question });
  const id = useRef(`practiceExam.${exam.learnPdfZibId}`);
  useEffect(() => {
    const name = id.current;
    const capture = async () => {
      const { exam, question } = latest.current;
      const source = await findSource(exam.learnPdfZibId);
      const isKnown = source && Tracker.nonreactive(() => mayUseAi([source], AiFeature.AiTutor));
      return isKnown ? buildPracticeExamQuestionContext(exam, question) : null;
    };
    registerAIAgentContextProvider(name, capture, 10);
    return () => unregisterAIAgentContextProvider(name);
  }, [latest]);
}

export function InTopBar({ place, children }: { place?: Element | null; children: ReactNode }): ReactNode {
  return place ? createPortal(children, place) : null;
}
