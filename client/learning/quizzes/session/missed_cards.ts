import { saveGeneratedCards } from "#client/ai/cards/save_cards.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { findSource } from "../exam/exam_store.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { plainQuestion } from "../questions/plain_question.ts";

/** Questions that were missed come back as cards below their source. A question that has a card there gets no second one. */
export async function saveMissedQuestionFlashcards(
  sourceId: string,
  questions: readonly NormalizedExamQuestion[],
): Promise<number> {
  try {
    const source = await findSource(sourceId);
    if (!source) return 0;
    const known = new Set((await source.childrenZibAsync()).map((child) => plainQuestion(child.getKeyAsString())));
    const cards = questions
      .filter(({ questionText, sampleAnswer }) => sampleAnswer && !known.has(plainQuestion(questionText)))
      .map(({ answers, questionText: question, sampleAnswer: answer }) => {
        const distractors = answers.filter(({ isCorrect }) => !isCorrect).map(({ text }) => text);
        const card =
          distractors.length > 0
            ? { type: "multiple_choice" as const, question, answers: [answer], distractors }
            : { type: "question_answer" as const, question, answer };
        return { concept: "", card, sectionIndex: "1", sectionTitle: "" };
      });
    await saveGeneratedCards(cards, { parent: source }, { source, joinsPractice: true });
    return cards.length;
  } catch (error) {
    reportErrorToSentry("Missed quiz flashcard save failed", { extra: { error } });
    toast.error(messageOf(error) || translate("Could not save this question as a flashcard."));
    return 0;
  }
}
