/*
 * Turns a source id into a function that grades one typed answer. Each call looks the source up
 * afresh, sends it to the AI as context beside the question and the sample answer, and fills the
 * gaps in the reply.
 */
import { gradeAnswerWithAI, showAiGradingRateLimitedNotice } from "#client/ai_calls/grading/grading.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { Grader } from "./exam_attempt.ts";
import { findSource } from "./exam_store.ts";

/** Has AI judge typed answers to questions about a source. */
export function graderFor(sourceId: string): Grader {
  return async ({ isBatch, questionText, sampleAnswer, signal, studentAnswer }) => {
    const contextZib = await findSource(sourceId);
    if (!contextZib) throw new Error("The source of the exam is gone");
    const { grade, isRight, rightPart, textToDisplay, wrongPart } = await gradeAnswerWithAI({
      ...{ correctAnswer: sampleAnswer, studentAnswer, questionText: [questionText], signal, contextZib },
      knowledgeBaseId: currentKnowledgeBaseId(),
      modelType: isBatch ? "batch" : "default",
      onRateLimited: showAiGradingRateLimitedNotice,
    });
    // Fields may be absent from the reply: only a literal true counts as right, so a missing
    // verdict is wrong, and missing texts become empty strings.
    return {
      studentAnswer,
      isRight: isRight === true,
      grade: grade ?? "",
      feedback: textToDisplay ?? "",
      rightPart: rightPart ?? "",
      wrongPart: wrongPart ?? "",
    };
  };
}
