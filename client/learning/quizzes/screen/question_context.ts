/*
 * Turns a question into words for the tutor chat, in two ways. Asking for an explanation builds
 * one plain text and opens the chat with it and a request. The context is instead a set of fields
 * on the question on screen, with the answer so far and its grade. Both split by question type,
 * since only multiple choice has wrong answers to list.
 */
import { makePracticeExamQuestionContext } from "#client/ai_agent/contexts/practice_exam_context.ts";
import { openAIChatWithExplanation } from "#client/ai_agent/open_chat.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";
import { gradeOfAnswer, type NormalizedExamQuestion, textOfSelectedAnswer } from "../questions/exam_questions.ts";

/** A question with its answers, for somebody who is to explain it. */
function buildExplanationText(question: NormalizedExamQuestion, typedAnswer = ""): string {
  const { answers, questionText, sampleAnswer, type } = question;
  // For "2 + 2?" with the options 3 and 4 this gives "Correct Answer: 4", an empty line, "Wrong
  // Answers:" and "- 3". Other types put the typed answer last, and when none was passed the line
  // under "My Answer:" stays empty.
  const lines =
    type === "multiple_choice"
      ? [
          ...[`Correct Answer: ${sampleAnswer}`, "", "Wrong Answers:"],
          ...answers.filter(({ isCorrect }) => !isCorrect).map(({ text }) => `- ${text}`),
        ]
      : ["Sample Answer:", sampleAnswer, "", "My Answer:", typedAnswer];
  return [`Question: ${questionText}`, "", ...lines].join("\n");
}

export function askTutorToExplain(question: NormalizedExamQuestion, typedAnswer?: string): void {
  // Only the request depends on the type here; the matching facts are added by askTutor.
  const request =
    question.type === "multiple_choice"
      ? translate("Explain why the correct answer is right, and briefly explain why each wrong answer is incorrect.")
      : translate("Evaluate my answer, explain what I got right or wrong, and give a better model answer.");
  askTutor(question, request, typedAnswer);
}

export function askTutor(question: NormalizedExamQuestion, request: string, typedAnswer?: string): void {
  openAIChatWithExplanation({ thingToExplain: buildExplanationText(question, typedAnswer), extraQuestion: request });
}

/** What the tutor chat knows of the question on screen. The right answer goes along: the tutor is to lead to it. */
export function buildPracticeExamQuestionContext(
  { examName, mode = "study", questions }: PracticeExam,
  { answers, index, questionText, sampleAnswer, type }: NormalizedExamQuestion,
): AIAgentContext {
  // The question's own index must point into this exam's questions, as the "!" does not check it.
  const stored = questions[index]!;
  const shared = {
    ...{ examName, mode, questionText, questionNumber: index + 1, totalQuestions: questions.length },
    answerRevealed: !!stored.answerRevealed,
  };
  if (type === "multiple_choice") {
    return makePracticeExamQuestionContext({
      ...{ ...shared, questionType: type, correctAnswerText: sampleAnswer },
      selectedAnswerText: textOfSelectedAnswer(answers, stored.selectedAnswerId),
      wrongAnswerTexts: answers.filter(({ isCorrect }) => !isCorrect).map(({ text }) => text),
    });
  }
  // May be missing while nothing is graded; the three grade fields are then undefined.
  const grade = gradeOfAnswer(stored);
  return makePracticeExamQuestionContext({
    ...{ ...shared, questionType: type, sampleAnswerText: sampleAnswer },
    selectedFreeResponseAnswer: stored.freeResponseAnswer,
    freeResponseIsCorrect: grade?.isRight,
    freeResponseGradeText: grade?.grade,
    freeResponseFeedback: grade?.feedback,
  });
}
