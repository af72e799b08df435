import type { InteractiveLearnLesson, StoredLesson } from "./lesson.ts";
import { type CheckOf, LessonCheck } from "./lesson_check.ts";

/**
 * The same with options to choose from, where the lesson has that for a question of its cards. Such checks are named by a JSON list that
 * begins with the card's question and its answer. One that was asked for again counts first, also when nothing came of it.
 */
export function quizCheckFor(
  { quizChecksByKey, requestedQuizChecksByKey }: InteractiveLearnLesson | StoredLesson,
  { question, answer }: { question: string; answer: string },
): CheckOf<"multiple_choice"> | undefined {
  const name = JSON.stringify([question, answer]).slice(0, -1);
  const find = (checks: unknown) => Object.entries(checks ?? {}).find(([key]) => key.startsWith(`${name},`));
  const [, found] = find(requestedQuizChecksByKey) ?? find(quizChecksByKey) ?? [];
  const check = LessonCheck.safeParse(found).data;
  return check?.type === "multiple_choice" ? check : undefined;
}
