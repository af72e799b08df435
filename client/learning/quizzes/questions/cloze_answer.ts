import { z } from "zod";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";

const cloze = z.object({
  format: z.literal("cloze"),
  blanks: z
    .array(z.object({ options: z.array(z.string().min(1)).min(2), answer: z.number().int().nonnegative() }))
    .min(1),
});

export interface ClozeBlank {
  options: readonly string[];
  /** The place of the right one. */
  answer: number;
}

/** A run of these in the question stands for a blank. */
const BLANK = /_{3,}/;

/** A sentence with words to choose. */
export interface ClozeQuestion {
  /** What stands before the first blank, between them, and behind the last one. */
  texts: readonly string[];
  blanks: readonly ClozeBlank[];
}

type Asked = Pick<PracticeExamQuestion, "question" | "examAnswer">;

/** Nothing for a question that asks in another way, or whose blanks don't fit: then it has its choices. */
export function clozeOf({ examAnswer, question }: Asked): ClozeQuestion | undefined {
  const { data } = cloze.safeParse(examAnswer);
  const texts = question.replaceAll("**", "").split(BLANK);
  const fits =
    data && texts.length === data.blanks.length + 1 && data.blanks.every((each) => each.options[each.answer]);
  return fits ? { texts, blanks: data.blanks } : undefined;
}

const choices = z.array(z.number().int().nullable());

/** For each blank the place of the chosen option, null for an open one. */
export const clozeChoicesOf = ({ examResponse }: Pick<PracticeExamQuestion, "examResponse">): (number | null)[] =>
  choices.safeParse(examResponse).data ?? [];

export type ClozeResult = "open" | "right" | "wrong";

/** Nothing for a question that is no cloze. Half of the blanks are no answer. */
export function resultOfCloze(question: Asked & Pick<PracticeExamQuestion, "examResponse">): ClozeResult | undefined {
  const { blanks } = clozeOf(question) ?? {};
  if (!blanks) return undefined;
  const chosen = clozeChoicesOf(question);
  if (blanks.some((_, n) => (chosen[n] ?? null) === null)) return "open";
  return blanks.every(({ answer }, n) => chosen[n] === answer) ? "right" : "wrong";
}
