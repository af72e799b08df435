/*
 * Writes a practice exam question as plain text for the tutor, with each label on a line of its
 * own and its value below. The part common to both types comes first; `answersOf` adds what
 * belongs to the type, told apart by `questionType`.
 */
import type { AIAgentContext } from "#client/ui/registries/agent_contexts.ts";

interface ExamQuestion {
  examName: string;
  mode: string;
  questionNumber: number;
  totalQuestions: number;
  answerRevealed: boolean;
  questionText: string;
}

/** A question of a practice exam as it is on screen. */
export type PracticeExamQuestionOnScreen =
  | (ExamQuestion & {
      questionType: "multiple_choice";
      selectedAnswerText?: string;
      correctAnswerText?: string;
      wrongAnswerTexts: readonly string[];
    })
  | (ExamQuestion & {
      questionType: "free_response";
      selectedFreeResponseAnswer?: string;
      sampleAnswerText?: string;
      freeResponseIsCorrect?: boolean;
      freeResponseGradeText?: string;
      freeResponseFeedback?: string;
    });

/** For the tutor, which must know whether the answer is shown: else it would give that away. */
export function makePracticeExamQuestionContext(question: PracticeExamQuestionOnScreen): AIAgentContext {
  // The correct or sample answer goes in even while it is hidden on screen, so the ANSWER REVEALED
  // line has to stay with it.
  const text = [
    "PRACTICE EXAM CONTEXT:",
    ...["EXAM NAME:", question.examName, "EXAM MODE:", question.mode],
    ...["QUESTION NUMBER:", `${question.questionNumber} of ${question.totalQuestions}`],
    ...["QUESTION TYPE:", question.questionType, "ANSWER REVEALED:", String(question.answerRevealed)],
    ...["QUESTION:", question.questionText],
    ...answersOf(question),
  ].join("\n");
  return { type: "practice_exam_question", text };
}

function answersOf(question: PracticeExamQuestionOnScreen): string[] {
  if (question.questionType === "multiple_choice") {
    const wrong = question.wrongAnswerTexts.map((text) => `- ${text}`);
    // Here `||` makes an empty answer read "(none)" or "(unknown)", just as a missing one does.
    return [
      ...["SELECTED ANSWER:", question.selectedAnswerText || "(none)"],
      ...["CORRECT ANSWER:", question.correctAnswerText || "(unknown)"],
      ...["WRONG ANSWERS:", ...(wrong.length > 0 ? wrong : ["(none)"])],
    ];
  }
  // The grade uses `??` instead, because false is a real result: it reads "false", and only a
  // missing grade reads "(not graded)".
  return [
    ...["MY ANSWER:", question.selectedFreeResponseAnswer || "(none)"],
    ...["SAMPLE ANSWER:", question.sampleAnswerText || "(none)"],
    ...["AI GRADE CORRECT:", String(question.freeResponseIsCorrect ?? "(not graded)")],
    ...["AI GRADE:", question.freeResponseGradeText || "(none)"],
    ...["AI FEEDBACK:", question.freeResponseFeedback || "(none)"],
  ];
}
