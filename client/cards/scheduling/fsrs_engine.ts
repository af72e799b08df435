import { type Card, createEmptyCard, default_w, type FSRS, fsrs, type Grade, State, type StepUnit } from "ts-fsrs";
import { gradeOf } from "#client/records/grades.ts";
import type { RepetitionScore } from "#client/records/repetition_scores.ts";

// The library adds methods to every date, which it does not use itself.
for (const name of ["scheduler", "diff", "format", "dueFormat"])
  delete (Date.prototype as unknown as Record<string, unknown>)[name];

export {
  type Card as FsrsCard,
  createEmptyCard,
  default_w as builtInFsrsWeights,
  type FSRS as FsrsEngine,
  State as FsrsCardState,
};

export interface FsrsParameters {
  /** From 0 to 1. */
  retention: number;
  /** 21 numbers, or those of the engine. */
  weights?: readonly number[];
  learningSteps: readonly string[];
  relearningSteps: readonly string[];
  longestDays: number;
  fuzz: boolean;
}

/**
 * Every parameter is given: the library quietly takes defaults for absent and for falsy ones. It counts the days between
 * two answers by the calendar in UTC, the same on every device.
 */
export function createFsrsEngine(parameters: FsrsParameters): FSRS {
  return fsrs({
    request_retention: parameters.retention,
    maximum_interval: parameters.longestDays,
    learning_steps: parameters.learningSteps as StepUnit[],
    relearning_steps: parameters.relearningSteps as StepUnit[],
    enable_fuzz: parameters.fuzz,
    ...(parameters.weights && { w: parameters.weights }),
  });
}

export function scoreToFsrsRating(score: RepetitionScore): Grade | undefined {
  return gradeOf(score)?.fsrsRating;
}
