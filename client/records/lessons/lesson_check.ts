/*
 * Describes the questions that a lesson can ask, with `type` choosing which form is checked. A
 * wrong required field fails the whole question, while a wrong `explanation` or `hint` is dropped
 * and the lenient lists lose just their bad entries. A slide then has no `check`, and `readLesson`
 * leaves out a check slide without one unless it is pending.
 */
import { z } from "zod";
import { lenientListOf, orNothing } from "./lenient_schema.ts";

const explanation = orNothing(z.string());

/**
 * With two options `correctIndex` may be 0 or 1; a 2 fails the question, so views can index
 * `options` without a check of their own.
 */
const MultipleChoice = z
  .object({
    type: z.literal("multiple_choice"),
    question: z.string(),
    options: z.array(z.string()).min(2),
    correctIndex: z.int().min(0),
    explanation,
  })
  .refine(({ options, correctIndex }) => correctIndex < options.length);

/**
 * The examples are a strict list: one bad entry, or a `category` of 2 among two categories, fails
 * the whole question.
 */
const ClassifyExamples = z
  .object({
    type: z.literal("classify_examples"),
    question: z.string(),
    categories: z.array(z.string()).min(2),
    /** `category` is the place in the list above. */
    examples: z.array(z.object({ text: z.string(), category: z.int().min(0) })).min(1),
    explanation,
  })
  .refine(({ categories, examples }) => examples.every(({ category }) => category < categories.length));

/** One question of a lesson. */
export const LessonCheck = z.discriminatedUnion("type", [
  MultipleChoice,
  ClassifyExamples,
  z.object({
    type: z.literal("fill_blank"),
    /** The gap in it is "___". */
    prompt: z.string(),
    answer: z.string(),
    acceptedAnswers: lenientListOf(z.string()),
    explanation,
  }),
  z.object({
    type: z.literal("arrange_steps"),
    question: z.string(),
    /** In their right order. */
    steps: z.array(z.string()).min(2),
    explanation,
  }),
  z.object({
    type: z.literal("application_response"),
    question: z.string(),
    referenceAnswer: z.string(),
    explanation,
  }),
  z.object({
    type: z.literal("language_practice"),
    question: z.string(),
    answer: z.string(),
    hint: orNothing(z.string()),
    samePattern: lenientListOf(z.object({ word: z.string(), forms: lenientListOf(z.string()) })),
    explanation,
  }),
  z.object({
    type: z.literal("thought_experiment"),
    question: z.string(),
    /** How the lesson answers it. */
    lens: z.string(),
    explanation,
  }),
]);
export type LessonCheck = z.infer<typeof LessonCheck>;
export type CheckOf<Type extends LessonCheck["type"]> = Extract<LessonCheck, { type: Type }>;

/**
 * The result goes into the key of an answered check, so other words here would open answered
 * questions again.
 */
export function questionOf(check: LessonCheck): string {
  return check.type === "fill_blank" ? check.prompt : check.question;
}
