import { gradeAnswerWithAI } from "#client/ai_calls/grading/grading.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isSameAnswer } from "#client/runtime/values/same_answer.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

export type GradeVerdict = "correct" | "partially_correct" | "incorrect";

export interface LessonGrade {
  verdict: GradeVerdict;
  /** What the grader says about it. */
  text?: string;
  /** Words of the answer that are right, and words that are not. */
  rightPart?: string;
  wrongPart?: string;
}

interface GivenAnswer {
  question: string;
  correctAnswer: string;
  acceptedAnswers?: readonly string[];
  studentAnswer: string;
  source: ZibObject;
  signal?: AbortSignal;
}

/** Nothing when nobody can tell: without AI only the same words count as right. */
export async function gradeLessonAnswer(given: GivenAnswer): Promise<LessonGrade | undefined> {
  const { question, correctAnswer, acceptedAnswers = [], studentAnswer, source, signal } = given;
  if ([correctAnswer, ...acceptedAnswers].some((answer) => isSameAnswer(answer, studentAnswer)))
    return { verdict: "correct" };
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.FlashcardGrading))) return undefined;
  try {
    const result = await gradeAnswerWithAI({
      ...{ correctAnswer, studentAnswer, questionText: [question], signal },
      ...{ knowledgeBaseId: source.owner, contextZib: source },
    });
    const verdict = result.isRight ? "correct" : result.rightPart ? "partially_correct" : "incorrect";
    return { verdict, text: result.textToDisplay, rightPart: result.rightPart, wrongPart: result.wrongPart };
  } catch {
    signal?.throwIfAborted();
    return undefined;
  }
}

/** Whether who reads a name knows the answer already. */
export function givesAway(name: string, answer: string): boolean {
  const [own, sought] = [plainWords(name), plainWords(answer)];
  return sought !== "" && (own.includes(sought) || sought.includes(own));
}

/** Case, accents' forms, signs and an article in front make no other answer. */
export function plainWords(text: string): string {
  const words = text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}%°+\-/=<>]+/gu, " ");
  return words.trim().replace(/^(the|an?) (?=.)/, "");
}
