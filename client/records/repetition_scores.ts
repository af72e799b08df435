/** What a user can answer; `grades.ts` has all else that is known of them. They are added up to tell how well a card is known. */
export const gradeScores = { AGAIN: 0, HARD: 0.5, GOOD: 1, EASY: 1.5 } as const;
export type GradeName = keyof typeof gradeScores;
export type Grade = (typeof gradeScores)[GradeName];

/**
 * What can happen to a card. Histories hold the numbers: never change or reuse one. The events that are no grades begin at 10
 * and are never part of a sum.
 */
export const RepetitionScore = {
  ...gradeScores,
  /** Skipped before its time. */
  TOO_EARLY: 10,
  /** Shown as one that is forgotten again and again. */
  VIEWED_AS_LEECH: 11,
  /** The history begins anew here. */
  RESET: 12,
  /** Carries `forceNextRevealDate`. */
  MANUAL_DATE: 13,
  /** Carries `forceEase`. */
  MANUAL_EASE: 14,
} as const;
export type RepetitionScore = (typeof RepetitionScore)[keyof typeof RepetitionScore];

/** What else can happen to a card than an answer. */
export type EventScore = Exclude<RepetitionScore, Grade>;

const { AGAIN, MANUAL_DATE } = RepetitionScore;
const grades: readonly unknown[] = Object.values(gradeScores);

/** An answer, in contrast to an event. */
export function isGradeScore(score: number | undefined): score is Grade {
  return grades.includes(score);
}

export function isPassingScore(score: number | undefined): score is Exclude<Grade, typeof AGAIN> {
  return score !== AGAIN && isGradeScore(score);
}

/** The answer keys 0 to 4. */
export const answerKindToScore: readonly RepetitionScore[] = [MANUAL_DATE, ...Object.values(gradeScores)];
