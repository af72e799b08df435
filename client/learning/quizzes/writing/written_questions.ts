import { z } from "zod";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import type { GeneratedQuizQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";

const text = z.string().trim().min(1);
const numbers = z.array(z.number().int().positive()).catch([]);

const writtenQuestion = z.discriminatedUnion("type", [
  z.looseObject({
    type: z.literal("multiple_choice"),
    question: text,
    correct_answer: text,
    wrong_answers: z.array(text).min(1),
    outlineBulletNumbers: numbers,
  }),
  z.looseObject({
    type: z.literal("free_response"),
    question: text,
    sample_answer: text,
    outlineBulletNumbers: numbers,
  }),
]);

/** What of it is a question. Others are left out. */
export function readQuestions(value: unknown): GeneratedQuizQuestion[] {
  const list = (value as { questions?: unknown } | null | undefined)?.questions;
  if (!Array.isArray(list)) return [];
  return list.flatMap((each) => {
    const { data } = writtenQuestion.safeParse(each);
    return data ? (data as unknown as GeneratedQuizQuestion) : [];
  });
}

/** Of a reply that still grows: the last question may be half, and a stored one is never written anew. */
export function readWholeQuestions(reply: string): GeneratedQuizQuestion[] {
  const value = parsePartialJson(reply) as { questions?: unknown } | undefined;
  return Array.isArray(value?.questions) ? readQuestions({ questions: value.questions.slice(0, -1) }) : [];
}

/** Fails for a reply that is none: "nothing to ask about" is something else. */
export function readAllQuestions(reply: string, wasCut: boolean): GeneratedQuizQuestion[] {
  if (wasCut) return readWholeQuestions(reply);
  const value = parsePartialJson(reply) as { questions?: unknown } | undefined;
  if (!Array.isArray(value?.questions)) throw new Error(translate("Failed to generate practice exam."));
  return readQuestions(value);
}
