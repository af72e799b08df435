import { sharedName } from "#client/model/zib/shared_text.ts";
import type { GeneratedQuizQuestion, PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { withWrittenQuestions } from "../exam/exam_operations.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { mayWriteQuiz } from "../writing/may_write_quiz.ts";
import { generateRecallExamQuestions } from "../writing/question_writers.ts";

interface MoreQuestions {
  count: number;
  /** What the student wants to be asked about. */
  focus?: string;
  /** They take the place of questions that the course doesn't ask for. */
  areReplacements?: boolean;
}

/** Adds questions to a quiz that is there, on the same matters as its own. Answers whether it could be asked for them. */
export async function writeMoreSessionQuizQuestions(
  examId: string,
  { generationOptions, learnPdfZibId, questions }: PracticeExam,
  { areReplacements, count, focus }: MoreQuestions,
): Promise<boolean> {
  const source = await findSource(learnPdfZibId);
  if (!source || !(await mayWriteQuiz([source]))) return false;
  const asked = questions.filter(({ followUpOf }) => followUpOf === undefined);
  if (asked.length === 0) throw new Error(translate("This quiz has no questions yet."));
  const title = sharedName(source) || "this material";
  const written = await generateRecallExamQuestions(
    {
      outline: asked
        .map((question, n) => `- [${n + 1}] ${question.question} Correct answer: ${answerOf(question)}`)
        .join("\n"),
      questionsAlreadyWritten: questions.map(({ question }) => `- ${question}`).join("\n"),
      priorRejectedQuestions: "",
      withSource: false,
      count,
    },
    { ...generationOptions, questionCountMode: "exact_number" },
    {
      ...{ source, text: "", imageUrls: [] },
      examDescription: `More practice questions for a student studying ${title}, asked for during a practice quiz.`,
      topicScopeInstruction: focus && `The student asked for questions about: ${focus}`,
    },
  );
  // They cite the questions they come from, which have the bullets of the outline.
  const incomingQuestions = written.slice(0, count).map((question) => ({
    ...question,
    outlineBulletNumbers: question.outlineBulletNumbers?.flatMap((n) => asked[n - 1]?.outlineBulletNumbers ?? []),
    ...(areReplacements && { courseRuleReplacement: true }),
  }));
  let hasNew = false;
  await examStore.change(examId, learnPdfZibId, (exam) => {
    const longer = withWrittenQuestions(exam, { incomingQuestions, generationStatus: exam.generationStatus });
    // A model may write what the quiz has asked already.
    hasNew = longer.questions.length > exam.questions.length;
    return hasNew ? longer : exam;
  });
  if (!hasNew) throw new Error(translate("No questions were written."));
  return true;
}

const answerOf = ({ correct_answer, sample_answer }: GeneratedQuizQuestion) => correct_answer ?? sample_answer ?? "";
