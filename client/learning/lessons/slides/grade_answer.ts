import { gradeAnswerWithAI } from "#client/ai_calls/grading/grading.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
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

export const isSameAnswer = (one: string, other: string): boolean => comparable(one) === comparable(other);

/** What a keyboard writes is as good as what stands in print. But "3" isn't "−3", "2" isn't "√2", and "का" isn't "की". */
function comparable(answer: string): string {
  const signs = answer
    // "10³" is "10^3", and not "103".
    .replace(/(?<=\d)(?=[²³¹\u2070-\u207E])/g, " ")
    .normalize("NFKC")
    .toLowerCase()
    .replace(/−|–(?=\d)/g, "-")
    .replaceAll("≤", "<=")
    .replaceAll("≥", ">=")
    .replaceAll("!=", "≠")
    .replaceAll("÷", "/")
    // Hardly anybody types the points of Hebrew and Arabic.
    .replace(/[\u0591-\u05C7\u064B-\u0652\u0670]/g, "")
    // It encloses formulas.
    .replaceAll("$", " ")
    .replace(/[^\p{L}\p{M}\p{N}\p{Sc}%°#+\-/=<>≠±√∞¬∀∃∈∉∧∨∩∪↑↓&|[\]]+/gu, " ")
    // "R&D" is "R & D", and "x=5" is "x = 5".
    .replace(/ ?([^\p{L}\p{M}\p{N}\s-]) ?/gu, "$1");
  // What ends a statement is ";", and not ":".
  return withoutArticle(signs) || answer.replace(/[\s`]/g, "");
}

const withoutArticle = (words: string) => words.trim().replace(/^(the|an?) (?=.)/, "");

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
  return withoutArticle(words);
}
