/*
 * Adds to an exam-style quiz a question that goes into one that was answered wrong, tied to it by
 * its index in `followUpOf`. The conditions are checked before the model is asked and again inside
 * the store change, because the quiz may have changed while the reply was written. A failure on
 * the way is reported and shown as a toast, and the promise still resolves.
 */
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { readQuestions } from "../writing/written_questions.ts";

/**
 * For the whole quiz, not for each question.
 */
const MOST_FOLLOW_UPS = 3;

/** Only quizzes in the style of an exam go into what was missed, and not for long. */
function mayFollowUp({ generationOptions, questions }: PracticeExam, index: number): boolean {
  // Compared with undefined because 0, the first question, is a valid index.
  const followUps = questions.filter(({ followUpOf }) => followUpOf !== undefined);
  const question = questions[index];
  return (
    !!generationOptions.examStyle &&
    !!question &&
    !question.questionSet &&
    question.followUpOf === undefined &&
    followUps.length < MOST_FOLLOW_UPS &&
    !followUps.some(({ followUpOf }) => followUpOf === index)
  );
}

/** Has a question written that goes into what the student got wrong. The quiz goes on meanwhile. */
export async function requestFollowUpQuestion(
  examId: string,
  exam: PracticeExam,
  index: number,
  studentAnswer: string,
): Promise<void> {
  if (!mayFollowUp(exam, index)) return;
  try {
    const source = await findSource(exam.learnPdfZibId);
    const question = source && (await writeFollowUp(source, exam, index, studentAnswer));
    // A source that was not found ends here too, as does a reply from which no question could be
    // read.
    if (!question) throw new Error("The reply is no question");
    // The new question goes to the end, so the indexes that `followUpOf` holds stay valid. Where a
    // follow-up is no longer allowed, the quiz is handed back as it is.
    await examStore.change(examId, exam.learnPdfZibId, (now) =>
      mayFollowUp(now, index) ? { ...now, questions: [...now.questions, { ...question, followUpOf: index }] } : now,
    );
  } catch (error) {
    reportErrorToSentry("Quiz follow-up generation failed", { extra: { error } });
    toast.error(translate("Could not write a follow-up question."));
  }
}

async function writeFollowUp(source: ZibObject, { questions }: PracticeExam, index: number, studentAnswer: string) {
  // The question is there: `mayFollowUp` has checked this index on the same exam.
  const { correct_answer, outlineBulletNumbers, question, sample_answer } = questions[index]!;
  const { output } = await runLearningPrompt(source, {
    promptName: "session_quiz_follow_up",
    promptVersion: 1,
    args: {
      ...{ question, correctAnswer: correct_answer ?? sample_answer, studentAnswer },
      materialTitle: sharedName(source),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
  });
  // The reply is a single question, and the reader takes a list of them.
  const [written] = readQuestions({ questions: [parsePartialJson(output)] });
  // It takes over the bullets of the missed question, so both belong to the same part of the
  // outline.
  return written && { ...written, outlineBulletNumbers };
}
