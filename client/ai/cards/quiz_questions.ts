/*
 * Reads the quiz that a model writes in tags and turns each complete item into a multiple-choice
 * card, which quizGroupsOf wraps as a concept group.
 */
import { extractTaggedSections } from "#client/ai_calls/replies/tagged_sections.ts";
import type { ConceptGroup, GeneratedCard } from "./generated_cards.ts";

/** The questions of a quiz as a model writes it. While it grows, only whole ones. */
export function parseUnifiedQuizQuestions(reply: string): GeneratedCard[] {
  return [...reply.matchAll(/<item>([\s\S]*?)<\/item>/gi)].flatMap(([, item = ""]) => {
    const { question, explanation } = extractTaggedSections(item, ["question", "explanation"]);
    // Searches the whole item, so the answers are found with or without a <choices> tag around
    // them. An answer without a correct attribute counts as wrong, and empty ones are dropped
    // below.
    const choices = [...item.matchAll(/<answer\b([^>]*)>([\s\S]*?)<\/answer>/gi)].map(
      ([, attributes = "", text = ""]) => ({
        isRight: /\bcorrect\s*=\s*["']true["']/i.test(attributes),
        text: text.trim(),
      }),
    );
    const textsOf = (isRight: boolean) =>
      choices.filter((choice) => choice.isRight === isRight && choice.text).map(({ text }) => text);
    const [answers, distractors] = [textsOf(true), textsOf(false)];
    // With nothing to choose from it is no question.
    if (!question?.trim() || answers.length === 0 || distractors.length === 0) return [];
    return {
      type: "multiple_choice" as const,
      question: question.trim(),
      answers,
      distractors,
      ...(explanation?.trim() && { explanation: explanation.trim() }),
    };
  });
}

export function quizGroupsOf(reply: string): ConceptGroup[] {
  const flashcards = parseUnifiedQuizQuestions(reply);
  // One group with an empty concept holds all questions; without questions there is no group.
  return flashcards.length > 0 ? [{ concept: "", flashcards }] : [];
}
