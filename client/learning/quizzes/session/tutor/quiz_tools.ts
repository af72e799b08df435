import { z } from "zod";
import { type AIAgentToolHandler, makeToolErrorResult } from "#client/ai_agent/tools/tool_handler.ts";

/** The quiz as its tutor works with it. */
export interface QuizAtHand {
  /** Answers whether they could be asked for. */
  addQuestions(request: { count: number; focus?: string }): Promise<boolean>;
  /** The student chooses how it is to be. Answers false where there is nothing to choose from. */
  setUpNewQuiz(): Promise<boolean>;
}

const MOST_QUESTIONS = 10;
const focus = z.string().trim().optional();

/** What the tutor of a quiz can do in it. The student could do each of it too. */
export function quizTools(quiz: () => QuizAtHand): Readonly<Record<string, AIAgentToolHandler>> {
  const add = async (request: { count: number; focus?: string }) => {
    if (!(await quiz().addQuestions(request))) return makeToolErrorResult("No questions can be written for this quiz.");
    return { result: { ok: true, note: "The questions come after those that the student has now." } };
  };
  return {
    lesson_add_quiz_question: {
      args: z.object({ focus }),
      execute: (asked) => add({ ...asked, count: 1 }),
    },
    lesson_add_quiz_questions: {
      args: z.object({ count: z.int().min(1).max(MOST_QUESTIONS).default(1), focus }),
      execute: add,
    },
    lesson_restart_quiz_with_style: {
      args: z.object({}),
      async execute() {
        if (!(await quiz().setUpNewQuiz())) return makeToolErrorResult("No options of a new quiz are on screen.");
        return {
          result: { ok: true, note: "The user sees the options of a new quiz. It begins when they press Start." },
        };
      },
    },
  };
}
