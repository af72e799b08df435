import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import type { GeneratedQuizQuestion } from "#client/records/practice_exam.ts";

const EXHIBIT = /!\[[^\]]*\]\(learn-pdf-image:(\d+)\)/g;
const IMAGE = /!\[([^\]]*)\]\([^)]*\)/g;

/**
 * The words of a question in one line, for lists, for prompts and to tell whether two are the same. Formulas stay as they are
 * written, or "Derive $x^2$" and "Derive $x^3$" would be one question.
 */
export function plainQuestion(markdown: string): string {
  return splitTextAndLatex(markdown)
    .map((piece, n) => (n % 2 === 1 ? piece : plainText(piece)))
    .join("")
    .replace(/\s+/g, " ")
    .trim();
}

function plainText(text: string): string {
  return text
    .replace(EXHIBIT, " (Exhibit $1) ")
    .replace(IMAGE, " $1 ")
    .replace(/\[([^\]]+)\]\([^)]*\)/g, "$1")
    .replace(/^(?:[ \t]*\|)?(?:[ \t]*:?-{3,}:?[ \t]*\|)+(?:[ \t]*:?-{3,}:?)?[ \t]*$/gm, "")
    .replace(/^[ \t]*\||\|[ \t]*$/gm, "")
    .replace(/^[ \t]*(?:#{1,6}|>|[-*+])[ \t]+/gm, "")
    .replace(/(\*\*|__|~~)(?=\S)(.+?)\1/g, "$2")
    .replace(/(?<!\w)([*_`])(?=\S)(.+?)\1(?!\w)/g, "$2");
}

/** With its answers, as prompts get it. */
export function renderQuestion({ question, type, ...answers }: GeneratedQuizQuestion): string {
  const text = plainQuestion(question ?? "");
  if (type === "free_response") return `${text} Suggested Answer: ${(answers.sample_answer ?? "").trim()}`;
  const choices = [answers.correct_answer ?? "", ...(answers.wrong_answers ?? [])].map((choice) => choice.trim());
  return `${text} Choices: ${choices.join(" | ")}`;
}
