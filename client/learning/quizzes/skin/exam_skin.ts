import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { getQuizExamCatalog } from "../writing/exam_catalog.ts";
import { examStyleKey } from "../writing/quiz_options.ts";

/** How the screen of a real exam differs from ours. */
export interface ExamSkinConfig {
  /** 0 without a clock. */
  secondsPerQuestion: number;
  /** What the student has chosen for this quiz: its clock is away. */
  isClockHidden: boolean;
}

const SECONDS_PER_QUESTION = 90;

/** By quiz, until the window closes. */
const overrides = new ReactiveMap<string, Partial<ExamSkinConfig>>("examSkinOverrides");

export function overrideExamSkin(quizKey: string, override: Partial<ExamSkinConfig>): void {
  overrides.set(quizKey, { ...overrides.getNonReactive(quizKey), ...override });
}

/** Reactive. Nothing for a quiz that is like no exam. `isClockOff`: the whole exam has a clock of its own. */
export function buildExamSkinForQuiz(
  { examSkin, examStyle }: QuizGenerationOptions,
  quizKey: string,
  isClockOff = false,
): ExamSkinConfig | undefined {
  if (!examStyle && !examSkin) return undefined;
  const entry = getQuizExamCatalog().find(
    ({ id, style }) =>
      (examStyle && examStyleKey(style) === examStyleKey(examStyle)) ||
      id === (examSkin as { examId?: string } | undefined)?.examId,
  );
  const config = {
    secondsPerQuestion: entry?.secondsPerQuestion ?? SECONDS_PER_QUESTION,
    isClockHidden: false,
    ...overrides.get(quizKey),
  };
  return isClockOff ? { ...config, secondsPerQuestion: 0 } : config;
}
