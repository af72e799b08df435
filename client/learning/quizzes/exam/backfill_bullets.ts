/*
 * Links the questions of a practice exam to the numbered bullets of its section's outline with the
 * help of an AI prompt. The questions without links are numbered and sent with the outline, the
 * reply is parsed line by line, and the numbers found are stored with each question. Runs for one
 * exam go through a lock named after source and exam, and failures end in a log and a report.
 */
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { buildNumberedOutlineForLinking } from "../../plan/outline/numbered_outline.ts";
import { mayLearnWithAi, runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import { learnPdfPageGetSectionById } from "../../plan/state/plan_sections.ts";
import { renderQuestion } from "../questions/plain_question.ts";
import { examStore, findSource } from "./exam_store.ts";

/** Finds out which bullets of its section the questions of an older exam are about. Nobody waits for it, or hears of a failure. */
export function backfillQuizOutlineBulletNumbers(examId: string, sourceId: string): Promise<void> {
  return withLock(`${sourceId}::${examId}`, async () => {
    try {
      // The await is needed here: without it, a rejection would pass by the catch.
      await linkQuestions(examId, sourceId);
    } catch (error) {
      console.error("Failed to backfill legacy quiz outline bullet numbers", error);
      reportErrorToSentry("Quiz outline coverage backfill failed", { extra: { examId, error } });
    }
  });
}

/**
 * Undefined means never asked about. An empty list counts as linked: the question was asked about
 * and has no bullets.
 */
export const hasUnlinkedQuestions = ({ questions }: PracticeExam): boolean =>
  questions.some(({ outlineBulletNumbers }) => outlineBulletNumbers === undefined);

async function linkQuestions(examId: string, sourceId: string): Promise<void> {
  const [source, exam] = [await findSource(sourceId), await examStore.read(examId, sourceId)];
  if (!source || !exam || !hasUnlinkedQuestions(exam) || !(await mayLearnWithAi(source))) return;
  const section = await learnPdfPageGetSectionById(sourceId, exam.learnPdfSectionId);
  const outline = buildNumberedOutlineForLinking(section?.outlineText ?? []);
  if (!outline) return;
  const unlinked = exam.questions.filter(({ outlineBulletNumbers }) => outlineBulletNumbers === undefined);
  // Numbers count the unlinked questions, not all of them: if only the third and fifth lack links,
  // they are sent as 1 and 2.
  const questions = unlinked.map((question, n) => `${n + 1} ${renderQuestion(question)}`).join("\n");
  const { output } = await runLearningPrompt(source, {
    promptName: "link_bullets_to_questions",
    promptVersion: 1,
    args: { outline, questions },
  });
  const bulletsByNumber = readLinkedBullets(output);
  // Else no question would ever be asked about again.
  if (bulletsByNumber.size === 0) throw new Error("No line of the reply names a question");
  // A question the reply leaves out gets an empty list, and so is not asked about again.
  const bulletsByText = new Map(unlinked.map(({ question }, n) => [question, bulletsByNumber.get(n + 1) ?? []]));
  // The exam may have changed while the prompt ran, so questions are matched by their text and not
  // by position.
  await examStore.change(examId, sourceId, (now) => ({
    ...now,
    questions: now.questions.map((question) => {
      // Links that exist are kept. An empty list is truthy and gets stored; a question that was
      // not sent stays as it is.
      const outlineBulletNumbers = question.outlineBulletNumbers ?? bulletsByText.get(question.question);
      return outlineBulletNumbers ? { ...question, outlineBulletNumbers } : question;
    }),
  }));
}

/** Lines as "QUESTION 1 BULLETS 4, 7" and "QUESTION 2 BULLETS NONE". */
export function readLinkedBullets(output: string): Map<number, number[]> {
  // "4, 7" gives [4, 7]. "NONE" becomes NaN, which fails the comparison with 0 and leaves an empty
  // list; a trailing comma gives 0 and is dropped too.
  const lines = output.matchAll(/^\s*QUESTION\s+(\d+)\s+BULLETS\s+(NONE|[\d,\s]+?)\s*$/gim);
  return new Map(
    [...lines].map(([, question, bullets]) => [
      Number(question),
      bullets!
        .split(",")
        .map(Number)
        .filter((number) => number > 0),
    ]),
  );
}
