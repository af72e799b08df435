import { type EventScore, type Grade, type GradeName, gradeScores, RepetitionScore } from "./repetition_scores.ts";

/** English texts for `translate`, as all labels here. */
interface ScoreLabels {
  /** In the history of a card. */
  historyLabel: string;
  /** Where a scheduler gives its reasons. */
  reasonLabel: string;
}

interface GradeRow extends ScoreLabels {
  /** On its button. */
  label: string;
  /** What a tutor understands. */
  word: string;
  /** Actions of the keyboard. The first one is the one that is shown. */
  keys: readonly [string, string];
  /** What the FSRS engine calls it. */
  fsrsRating: 1 | 2 | 3 | 4;
  /** Until a card comes back that was answered once, with intervals that double. */
  firstStepMinutes: number;
  /** With intervals that grow by the ease of a card. */
  easeChange: number;
}

const rows = {
  AGAIN: {
    label: "Again",
    historyLabel: "Forgot",
    reasonLabel: "Forgot",
    word: "forgot",
    keys: ["QueueDontKnowIt", "QueueDontKnowIt2"],
    fsrsRating: 1,
    firstStepMinutes: 0,
    easeChange: -0.2,
  },
  HARD: {
    label: "Hard",
    historyLabel: "Hard",
    reasonLabel: "Partially Recalled",
    word: "hard",
    keys: ["QueueHard", "QueueHard2"],
    fsrsRating: 2,
    firstStepMinutes: 30,
    easeChange: -0.15,
  },
  GOOD: {
    label: "Good",
    historyLabel: "Good",
    reasonLabel: "Recalled With Effort",
    word: "good",
    keys: ["QueueMediumKnowIt", "QueueMediumKnowIt2"],
    fsrsRating: 3,
    firstStepMinutes: 1440,
    easeChange: 0,
  },
  EASY: {
    label: "Easy",
    historyLabel: "Solid",
    reasonLabel: "Easily Recalled",
    word: "easy",
    keys: ["QueueKnowIt", "QueueKnowIt2"],
    fsrsRating: 4,
    firstStepMinutes: 5760,
    easeChange: 0.15,
  },
} as const satisfies Record<GradeName, GradeRow>;

type Row = (typeof rows)[GradeName];
export type GradeWord = Row["word"];
type GradeKey = Row["keys"][number];

export interface GradeDescription extends GradeRow {
  score: Grade;
  name: GradeName;
  word: GradeWord;
  keys: readonly [GradeKey, GradeKey];
}

/** In the order of their buttons. */
export const grades: readonly GradeDescription[] = (Object.keys(rows) as GradeName[]).map((name) => ({
  ...rows[name],
  name,
  score: gradeScores[name],
}));

const byScore: ReadonlyMap<RepetitionScore, GradeDescription> = new Map(grades.map((grade) => [grade.score, grade]));

/** Nothing for an event. */
export function gradeOf(score: Grade): GradeDescription;
export function gradeOf(score: RepetitionScore): GradeDescription | undefined;
export function gradeOf(score: RepetitionScore): GradeDescription | undefined {
  return byScore.get(score);
}

const { MANUAL_DATE, MANUAL_EASE, RESET, TOO_EARLY, VIEWED_AS_LEECH } = RepetitionScore;
const events: Readonly<Record<EventScore, ScoreLabels>> = {
  [TOO_EARLY]: { historyLabel: "Early", reasonLabel: "Skip" },
  [VIEWED_AS_LEECH]: { historyLabel: "Shown as struggling", reasonLabel: "Leech" },
  [RESET]: { historyLabel: "Reset", reasonLabel: "Reset" },
  [MANUAL_DATE]: { historyLabel: "Date set by hand", reasonLabel: "Manual Date" },
  [MANUAL_EASE]: { historyLabel: "Ease set by hand", reasonLabel: "Manual Ease" },
};

/** Nothing for a number that another version has stored. */
export function labelsOf(score: RepetitionScore): ScoreLabels | undefined {
  return gradeOf(score) ?? events[score as EventScore];
}
