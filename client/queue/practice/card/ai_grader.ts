/*
 * Turns a typed answer into one or two verdicts from an AI. Questions with a picture go to a
 * grader of their own and get a single verdict. For the others the grade is passed on as soon as
 * it arrives, and a second verdict repeats it with a remark if there is something to say. Errors
 * of the calls are not caught here, so they reach the caller.
 */
import { explainFlashcardAnswer, gradeAnswerWithImage } from "#client/ai_calls/grading/grading.ts";
import { hashRichTextContent } from "#client/cards/card/content_hash.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { AnswerToGrade } from "../needs.ts";
import { askedFaceOf } from "./asked_face.ts";
import { answerOfFace, type CardFace } from "./card_text.ts";
import { type AiGradeOverride, earlierOverrides } from "./grade_override.ts";
import type { AiVerdict } from "./typed_answer.ts";

/** An AI judges one typed answer: first whether it is right, then what is missing. Each goes to `onVerdict`. */
export async function gradeTypedAnswerWithAi(
  { item, line, pendingOverride, ...around }: AnswerToGrade,
  onVerdict: (verdict: AiVerdict) => void,
  signal: AbortSignal,
): Promise<void> {
  const { card, q } = item;
  const face = askedFaceOf(item);
  // Reviews without an override drop out. The hash of the present answer goes along to choose
  // among the rest.
  const earlier = earlierOverrides(
    card.history.flatMap(({ aiGradeOverride }) => (aiGradeOverride as AiGradeOverride) ?? []),
    hashRichTextContent(answerOfFace(face)),
  );
  const about = { ...around, hint: face.hint, questionText: questionOf(face), knowledgeBaseId: q.owner, contextZib: q };
  const answers = { correctAnswer: line.correct, studentAnswer: line.typed };
  if (face.question.some(({ kind }) => kind === "picture")) {
    // That grader hears nothing of what the user said against it.
    if (pendingOverride) return onVerdict({ choice: pendingOverride.userSaysRight ? "COMPLETE" : "WRONG" });
    const result = await gradeAnswerWithImage({ ...about, ...answers, signal });
    const { cardCorrectness: doubtAboutCard, isRight, textToDisplay } = result;
    return onVerdict({
      ...(isRight ? { choice: "COMPLETE" } : { choice: "WRONG", remark: textToDisplay }),
      doubtAboutCard,
    });
  }
  // Set by onGrade during the call, so that the remark can be sent with the same grade afterwards.
  let verdict: AiVerdict = { choice: "" };
  const { missing, note } = await explainFlashcardAnswer({
    ...about,
    ...answers,
    signal,
    gradingOverrides: pendingOverride ? [...earlier, pendingOverride] : earlier,
    onGrade({ choice, facets }) {
      // A partial answer still counts as recalled when its core is present.
      verdict = { choice, countsAsRecalled: choice === "PARTIAL" && facets.core === "present" };
      onVerdict(verdict);
    },
  });
  // A note goes before the list. With no note, missing parts "a" and "b" give "Missing: a, b";
  // with neither this is false, and no second verdict follows.
  const remark = note ?? (missing.length > 0 && translate("Missing: {{parts}}", { parts: missing.join(", ") }));
  if (remark) onVerdict({ ...verdict, remark });
}

/**
 * Text and pictures stay as they are, and every other kind of part becomes a blank, so that the
 * grader sees where something was asked.
 */
const questionOf = ({ question }: CardFace): RichText =>
  question.flatMap(({ kind, text }) => (kind === "text" || kind === "picture" ? text : ["____"]));
