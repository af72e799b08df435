import { DONT_KNOW_ANSWER_ID, type PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { resultOfCloze } from "./cloze_answer.ts";

export interface ExamAnswer {
  /** What is stored when it is chosen. */
  id: string;
  text: string;
  isCorrect: boolean;
}

/** A stored question as it is shown. */
export interface NormalizedExamQuestion {
  /** Its place and its words. */
  id: string;
  index: number;
  type: PracticeExamQuestion["type"];
  questionText: string;
  /** In the order on screen. Empty for a typed answer. */
  answers: readonly ExamAnswer[];
  /** The right answer, for both types. */
  sampleAnswer: string;
}

/**
 * All questions of an exam together: the order of the options follows from the questions alone, so it stays through a reload,
 * and while more questions are added. The right answer doesn't stand at the same place twice in a row.
 */
export function normalizePracticeExamQuestions(questions: readonly PracticeExamQuestion[]): NormalizedExamQuestion[] {
  let lastPlace = -1;
  return questions.map((stored, index) => {
    const { type, question, correct_answer = "", wrong_answers = [], sample_answer = "" } = stored;
    const shared = { id: `q-${index}-${question}`, index, type, questionText: question };
    if (type === "free_response") return { ...shared, answers: [], sampleAnswer: sample_answer };
    const answers = inShownOrder(question, [
      { id: `a-${index}-correct`, text: correct_answer, isCorrect: true },
      ...wrong_answers.map((text, n) => ({ id: `a-${index}-wrong-${n}`, text, isCorrect: false })),
    ]);
    let place = answers.findIndex(({ isCorrect }) => isCorrect);
    if (place === lastPlace && answers.length > 1) {
      const next = (place + 1) % answers.length;
      [answers[place], answers[next]] = [answers[next]!, answers[place]!];
      place = next;
    }
    lastPlace = place;
    return { ...shared, answers, sampleAnswer: correct_answer };
  });
}

function inShownOrder(question: string, answers: readonly ExamAnswer[]): ExamAnswer[] {
  const keyOf = ({ text }: ExamAnswer) => murmurHash3(`${question}\n${text}`);
  return [...answers].sort((one, other) => keyOf(one) - keyOf(other));
}

/** Two answers are the same when their forms are. */
export const normalizeAnswerText = (text: string): string => text.trim().toLowerCase().replace(/\s+/g, " ");

/**
 * What is known of an answer. "ungraded": it was typed, and nobody could say yet whether it is right. It counts neither way.
 */
export type AnswerResult = "open" | "right" | "wrong" | "ungraded";

export function resultOf(question: PracticeExamQuestion, index: number): AnswerResult {
  const cloze = resultOfCloze(question);
  if (cloze) return cloze === "open" && question.answerRevealed ? "wrong" : cloze;
  if (question.type === "multiple_choice") {
    const { selectedAnswerId } = question;
    if (!selectedAnswerId) return question.answerRevealed ? "wrong" : "open";
    return selectedAnswerId === `a-${index}-correct` ? "right" : "wrong";
  }
  const answer = normalizeAnswerText(question.freeResponseAnswer ?? "");
  if (!answer) return question.answerRevealed ? "wrong" : "open";
  const grade = gradeOfAnswer(question);
  if (grade) return grade.isRight ? "right" : "wrong";
  return answer === normalizeAnswerText(question.sample_answer ?? "") ? "right" : "ungraded";
}

/** The grade of these words, not of others that stood there before. */
export function gradeOfAnswer({ freeResponseAnswer = "", freeResponseGrade: grade }: PracticeExamQuestion) {
  return grade && normalizeAnswerText(grade.studentAnswer) === normalizeAnswerText(freeResponseAnswer)
    ? grade
    : undefined;
}

/** For the tutor and for reviews. */
export function textOfSelectedAnswer(answers: readonly ExamAnswer[], selectedId?: string): string | undefined {
  if (selectedId === DONT_KNOW_ANSWER_ID) return "I don't know";
  return answers.find(({ id }) => id === selectedId)?.text;
}
