/*
 * Sends a typed answer to the AI together with its question, hint and the user's earlier
 * overrides, and hands the verdict on in up to two steps. The choice goes out from `onGrade`; the
 * remark follows once the whole reply has resolved.
 */
import { explainFlashcardAnswer } from "#client/ai_calls/grading/grading.ts";
import { hashRichTextContent } from "#client/cards/card/content_hash.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { CardItem } from "../queue_items.ts";
import { answerOfFace, cardFace } from "./card_text.ts";
import { type AiGradeOverride, earlierOverrides } from "./grade_override.ts";
import type { AiVerdict, TypedLine } from "./typed_answer.ts";

/** An AI judges one typed answer: first whether it is right, then what is missing. Each goes to `onVerdict`. */
export async function gradeTypedAnswerWithAi(
  item: CardItem,
  { correct, typed }: TypedLine,
  onVerdict: (verdict: AiVerdict) => void,
  signal: AbortSignal,
): Promise<void> {
  const { card, cardType, q } = item;
  const face = cardFace(q, cardType);
  // Each piece that is not text becomes "____", so the AI sees where the question has its gaps.
  const questionText: RichText = face.question.flatMap(({ kind, text }) => (kind === "text" ? text : ["____"]));
  // Kept outside the callback because the second verdict has to repeat the choice.
  let choice = "";
  const { missing, note } = await explainFlashcardAnswer({
    correctAnswer: correct,
    studentAnswer: typed,
    hint: face.hint,
    questionText,
    knowledgeBaseId: q.owner,
    contextZib: q,
    signal,
    gradingOverrides: earlierOverrides(
      card.history.flatMap(({ aiGradeOverride }) => (aiGradeOverride as AiGradeOverride) ?? []),
      hashRichTextContent(answerOfFace(face)),
    ),
    onGrade(grade) {
      choice = grade.choice;
      onVerdict({ choice });
    },
  });
  // A note takes precedence over the missing points, which are otherwise joined one to a line.
  // With neither, the first verdict stands.
  if (missing.length > 0 || note) onVerdict({ choice, remark: note ?? missing.join("\n") });
}
