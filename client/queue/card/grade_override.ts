import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import type { AiVerdict, TypedLine } from "./typed_answer.ts";

/** The user knows better than the AI. It is kept with the answer, and told to the AI when the card is graded again. */
export interface AiGradeOverride {
  studentAnswer: string;
  correctAnswer: string;
  correctAnswerHash: string;
  aiGrade: string;
  userSaysRight: boolean;
  source: "rating";
}

const LONGEST_TEXT = 300;
const MOST_OVERRIDES = 3;
const { EASY, GOOD } = RepetitionScore;

/** Nothing unless the AI said wrong, and the user grades it as known. */
export function aiGradeOverrideFor(
  score: Grade,
  { correct, typed }: TypedLine,
  verdict: AiVerdict | undefined,
  correctAnswerHash: string,
): AiGradeOverride | undefined {
  if (!verdict || verdict.choice === "COMPLETE" || (score !== GOOD && score !== EASY)) return undefined;
  return {
    studentAnswer: typed.trim().slice(0, LONGEST_TEXT),
    correctAnswer: correct.trim().slice(0, LONGEST_TEXT),
    correctAnswerHash,
    aiGrade: verdict.choice,
    userSaysRight: true,
    source: "rating",
  };
}

/** The newest for each typed answer, in the order of the history. Those to an answer that has changed since say nothing. */
export function earlierOverrides(inHistory: readonly AiGradeOverride[], correctAnswerHash: string): AiGradeOverride[] {
  const ofAnswer = inHistory.filter((each) => each.correctAnswerHash === correctAnswerHash);
  const newest = ofAnswer.filter(
    (each, i) => !ofAnswer.slice(i + 1).some(({ studentAnswer }) => studentAnswer === each.studentAnswer),
  );
  return newest.slice(-MOST_OVERRIDES);
}
