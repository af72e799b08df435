import { type CardToSave, linesOfCards, saveGeneratedCards } from "#client/ai/cards/save_cards.ts";
import { placeholderOfNext } from "#client/ai/cards/section_images.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { type ImageElement, type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { isUserFileUrl } from "#client/storage/backend/backend_request.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { findSource } from "../exam/exam_store.ts";
import type { NormalizedExamQuestion } from "../questions/exam_questions.ts";

type AskedExam = Pick<PracticeExam, "learnPdfZibId" | "questions">;

/**
 * Questions that were missed come back as cards below their source. A question that has a card there gets no second one. Answers how many
 * are new, and nothing where they could not be saved: the person has heard of that.
 */
export async function saveMissedQuestionFlashcards(
  exam: AskedExam,
  missed: readonly NormalizedExamQuestion[],
): Promise<number | undefined> {
  try {
    // Those of a test are saved by themselves, and somebody may ask for them meanwhile.
    return await withLock(`missedCards.${exam.learnPdfZibId}`, () => saveNew(exam, missed));
  } catch (error) {
    reportErrorToSentry("Missed quiz flashcard save failed", { extra: { error } });
    toast.error(messageOf(error) || translate("Could not save this question as a flashcard."));
    return undefined;
  }
}

export const wordsForMadeCards = (count: number): string =>
  count === 1 ? translate("1 flashcard was made") : translate("{{count, number}} flashcards were made", { count });

async function saveNew(exam: AskedExam, missed: readonly NormalizedExamQuestion[]): Promise<number> {
  const source = await findSource(exam.learnPdfZibId);
  if (!source) return 0;
  const known = new Set((await source.childrenZibAsync()).map(({ key }) => identityOf(key)));
  const cards = missed.filter(({ sampleAnswer }) => sampleAnswer).map((question) => cardOf(question, exam));
  const lines = linesOfCards(cards);
  const added = cards.filter((_, i) => !known.has(identityOf(lines[i]!.key)));
  // They come by themselves when a test ends. The next undo is for what was written since.
  await undoHistory.apart("saveMissedQuestions", () =>
    saveGeneratedCards(added, { parent: source }, { source, joinsPractice: true }),
  );
  return added.length;
}

/** Two questions may differ in their pictures alone. */
const identityOf = (text: RichText | null | undefined): string =>
  JSON.stringify([
    toStringWithoutMedia(text).replace(/\s+/g, " ").trim(),
    ...(text ?? []).filter(isRichTextImageItem).map(({ url }) => url),
  ]);

const PICTURE = /!\[[^\]]*\]\(([^()\s]+)\)/g;

/** With all that one needs to answer it: its pictures, and the passage that it is about. */
function cardOf({ answers, index, questionText, sampleAnswer }: NormalizedExamQuestion, exam: AskedExam): CardToSave {
  const images: ImageElement[] = [];
  const textOf = (markdown: string) =>
    markdown.replace(PICTURE, (whole, url: string) => {
      // The quiz shows no others: their hosts would learn of it.
      if (nameOfStoredFile(url) === undefined && !isUserFileUrl(url)) return whole;
      const placeholder = placeholderOfNext(images);
      images.push({ i: RichTextElementKind.IMAGE, url });
      return placeholder;
    });
  const question = textOf([passageOf(index, exam), questionText].filter(Boolean).join("\n\n"));
  const answer = textOf(sampleAnswer);
  const distractors = answers.filter(({ isCorrect }) => !isCorrect).map(({ text }) => textOf(text));
  const card =
    distractors.length > 0
      ? { type: "multiple_choice" as const, question, answers: [answer], distractors }
      : { type: "question_answer" as const, question, answer };
  return { concept: "", card, sectionIndex: "1", sectionTitle: "", ...(images.length > 0 && { images }) };
}

/** One question of a set holds it for all. */
function passageOf(index: number, { questions }: AskedExam): string | undefined {
  const id = questions[index]?.questionSet?.id;
  return id
    ? questions.find(({ questionSet }) => questionSet?.id === id && questionSet.stimulus)?.questionSet?.stimulus
    : undefined;
}
