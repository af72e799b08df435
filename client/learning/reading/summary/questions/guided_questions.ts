/** A short question about what somebody has just read. */
export interface GuidedQuestion {
  question: string;
  answer: string;
  otherGoodAnswers?: readonly string[];
  /** The passage that it asks about. */
  context?: string;
}

export interface GuidedAnswer {
  typedAnswer: string;
  isRight: boolean;
  grade?: unknown;
}

/** The answer was looked at, not given. */
export const GAVE_AWAY_ANSWER = "GAVE_AWAY_ANSWER_IN_EXPLANATION";

export type GuidedQuestionState = "NOT_ANSWERED" | "ANSWERED" | "WRONG" | "INCOMPLETE_ANSWER" | typeof GAVE_AWAY_ANSWER;

/** Every state but the first is final. */
export function stateOfAnswer(answer: GuidedAnswer | undefined): GuidedQuestionState {
  if (!answer) return "NOT_ANSWERED";
  const grade = String(answer.grade ?? "").toUpperCase();
  if (grade === GAVE_AWAY_ANSWER) return GAVE_AWAY_ANSWER;
  if (grade.startsWith("ALMOST_RIGHT")) return "INCOMPLETE_ANSWER";
  return answer.isRight ? "ANSWERED" : "WRONG";
}

export type AnswersByQuestion = ReadonlyMap<string, GuidedAnswer>;

/** -1 when all are answered. */
export const nextUnfinishedIndex = (questions: readonly GuidedQuestion[], answers: AnswersByQuestion): number =>
  questions.findIndex(({ question }) => !answers.has(question));

export const isSameAnswer = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();

/** One question a line, as "CONTEXT: … QUESTION: … ANSWER: …". */
export function parseContextQuestionAnswerLines(text: string): GuidedQuestion[] {
  return text.split("\n").flatMap((line) => {
    const pieces = line.split(/\b(CONTEXT|QUESTION|ANSWER):/);
    const fieldOf = (name: string) => pieces[pieces.indexOf(name) + 1 || pieces.length]?.trim() ?? "";
    const [context, question, answer] = ["CONTEXT", "QUESTION", "ANSWER"].map(fieldOf);
    return question && answer ? { context, question, answer } : [];
  });
}
