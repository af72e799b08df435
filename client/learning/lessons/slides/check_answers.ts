import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import type { CheckOf, LessonCheck } from "#client/records/lessons/lesson_check.ts";
import { getLessonCheckKey } from "#client/records/lessons/slide_keys.ts";
import type { LessonFieldResult } from "./answer_field.tsx";

/*
 * A question and its answers in words, for the tutor. It must not tell the right one before the student has tried.
 */

export const checkActivityKey = (slide: LessonSlide): string => `check:${getLessonCheckKey(slide)}`;

/** What the views of questions keep, by the kind of question. Null or absent before there is an answer. */
export interface CheckActivity {
  multiple_choice: number | null;
  classify_examples: { chosen: readonly (number | null)[]; isChecked?: boolean };
  /** Places of the steps in their right order. */
  arrange_steps: readonly number[];
  fill_blank: LessonFieldResult | null;
  application_response: LessonFieldResult | null;
  language_practice: {
    result?: LessonFieldResult;
    /** The first try was wrong, and the hint is shown. */
    hasHint?: boolean;
  };
  thought_experiment: string | null;
}

export function answerOf(check: LessonCheck): string {
  switch (check.type) {
    case "multiple_choice":
      return check.options[check.correctIndex];
    case "classify_examples":
      return classified(
        check,
        check.examples.map(({ category }) => category),
      );
    case "arrange_steps":
      return check.steps.join("\n");
    case "application_response":
      return check.referenceAnswer;
    case "thought_experiment":
      return check.lens;
    default:
      return check.answer;
  }
}

export function studentAnswerOf(check: LessonCheck, activity: unknown): string | undefined {
  if (activity === undefined || activity === null) return undefined;
  const kept = <Type extends LessonCheck["type"]>(_: Type) => activity as NonNullable<CheckActivity[Type]>;
  switch (check.type) {
    case "multiple_choice":
      return check.options[kept(check.type)];
    case "classify_examples":
      return classified(check, kept(check.type).chosen);
    case "arrange_steps":
      return kept(check.type)
        .map((step) => check.steps[step])
        .join("\n");
    case "thought_experiment":
      return kept(check.type);
    case "language_practice":
      return kept(check.type).result?.studentAnswer;
    default:
      return kept(check.type).studentAnswer;
  }
}

const classified = (
  { categories, examples }: CheckOf<"classify_examples">,
  chosen: readonly (number | null)[],
): string => examples.map(({ text }, i) => `${text}: ${categories[chosen[i] ?? -1] ?? "?"}`).join("\n");
