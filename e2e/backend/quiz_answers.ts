import type { Call } from "./answers.ts";

/** One question for each bullet of the outline, which comes as "- [3] text", up to the number that is wanted. */
export function writtenQuestions({ body }: Call): string {
  const { outline, question_types, selected_question_count = Number.POSITIVE_INFINITY } = body.args;
  const bullets = [...String(outline).matchAll(/^- \[(\d+)\] (.+)$/gm)].slice(0, selected_question_count);
  const questions = bullets.map(([, number, text], n) => {
    const question = { question: `What is said of number ${number}?`, outlineBulletNumbers: [Number(number)] };
    return question_types[n % question_types.length] === "free_response"
      ? { type: "free_response", ...question, sample_answer: text }
      : {
          ...{ type: "multiple_choice", ...question, correct_answer: text },
          wrong_answers: ["Nothing that anybody would know", "Something else", "The opposite"].map(
            (wrong) => `${wrong} ${"of it ".repeat(Math.ceil(text!.length / 6))}`,
          ),
        };
  });
  return JSON.stringify({ questions });
}
