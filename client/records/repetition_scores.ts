/**
 * What can happen to a card. Histories hold the numbers: never change or reuse one. Those of the four grades are added up
 * to tell how well a card is known; the other events begin at 10 and are never part of a sum.
 */
export const RepetitionScore = {
  AGAIN: 0,
  HARD: 0.5,
  GOOD: 1,
  EASY: 1.5,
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

const { AGAIN, HARD, GOOD, EASY, MANUAL_DATE } = RepetitionScore;
export type Grade = typeof AGAIN | typeof HARD | typeof GOOD | typeof EASY;

/** An answer, in contrast to an event. */
export function isGradeScore(score: number | undefined): score is Grade {
  return score === AGAIN || isPassingScore(score);
}

export function isPassingScore(score: number | undefined): score is typeof HARD | typeof GOOD | typeof EASY {
  return score === HARD || score === GOOD || score === EASY;
}

/** The answer keys 0 to 4. */
export const answerKindToScore: Readonly<Record<number, RepetitionScore | undefined>> = {
  0: MANUAL_DATE,
  1: AGAIN,
  2: HARD,
  3: GOOD,
  4: EASY,
};

/** English texts for `translate`. */
export const repetitionScoreLabels: Readonly<Record<RepetitionScore, string>> = {
  [AGAIN]: "Forgot",
  [HARD]: "Partially Recalled",
  [GOOD]: "Recalled With Effort",
  [EASY]: "Easily Recalled",
  [RepetitionScore.TOO_EARLY]: "Skip",
  [RepetitionScore.VIEWED_AS_LEECH]: "Leech",
  [RepetitionScore.RESET]: "Reset",
  [MANUAL_DATE]: "Manual Date",
  [RepetitionScore.MANUAL_EASE]: "Manual Ease",
};
