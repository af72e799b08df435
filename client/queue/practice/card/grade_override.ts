import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { isRight, type TypedLine } from "./typed_answer.ts";

/** The user knows better than the AI. It is kept with the answer, and told to the AI when the card is graded again. */
export interface AiGradeOverride {
  studentAnswer: string;
  correctAnswer: string;
  correctAnswerHash: string;
  aiGrade: string;
  userSaysRight: boolean;
  explanation?: string;
  /** By another grade, or by saying so. */
  source: "rating" | "thumbs-down";
}

const LONGEST_TEXT = 300;
const LONGEST_EXPLANATION = 500;
const MOST_OVERRIDES = 3;
const { AGAIN, EASY, GOOD } = RepetitionScore;
const decided = ["COMPLETE", "PARTIAL", "WRONG"];

/** Nothing unless the AI said wrong and the user grades it as known, or the AI could not decide and the user did. */
export function aiGradeOverrideFor(
  score: Grade,
  line: TypedLine,
  correctAnswerHash: string,
): AiGradeOverride | undefined {
  const isKnown = score === GOOD || score === EASY;
  const isUndecided = line.ai && !decided.includes(line.ai.choice);
  if (!line.ai || isRight(line) || !(isKnown || (isUndecided && score === AGAIN))) return undefined;
  return { ...overrideOf(line, correctAnswerHash), userSaysRight: isKnown, source: "rating" };
}

/** The AI said the opposite of what the user says. */
export function aiGradeOverrideByWord(
  line: TypedLine,
  correctAnswerHash: string,
  explanation: string,
): AiGradeOverride {
  return {
    ...overrideOf(line, correctAnswerHash),
    userSaysRight: !isRight(line),
    ...(explanation.trim() && { explanation: explanation.trim().slice(0, LONGEST_EXPLANATION) }),
    source: "thumbs-down",
  };
}

function overrideOf({ ai, correct, typed }: TypedLine, correctAnswerHash: string) {
  return {
    studentAnswer: typed.trim().slice(0, LONGEST_TEXT),
    correctAnswer: correct.trim().slice(0, LONGEST_TEXT),
    correctAnswerHash,
    aiGrade: ai?.choice ?? "",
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
