import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { AI_PRACTICE_EXAM_SECTION_ID, type QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { openSessionQuiz } from "../open_quiz.ts";
import { usualSessionMode } from "../session/session_mode.ts";
import { mayWriteQuiz } from "../writing/may_write_quiz.ts";
import { normalizeQuizGenerationOptions } from "../writing/quiz_options.ts";
import { questionsOnText, startQuiz } from "../writing/quiz_runner.ts";

const { AIPracticeExam } = BuiltInPowerupCode;
/** What goes to the writer at once. */
export const LONGEST_TEXT = 260_000;

export interface TextExamRequest {
  examName: string;
  text: string;
  options: QuizGenerationOptions;
  /** The notes from which the text comes. */
  sourceZibs?: readonly ZibObject[];
  /** It goes into the folder of this one, if there are no such notes. */
  near?: ZibObject;
}

/**
 * A practice exam that is written from a text. It has a document of its own, beside its sources. Answers whether it was begun: else the
 * person has heard why not.
 */
export async function createExamFromText(request: TextExamRequest): Promise<boolean> {
  const { examName, near, options, sourceZibs = [], text } = request;
  assertPracticeExamInputFits(text);
  if (!(await mayWriteQuiz(sourceZibs))) return false;
  const document = await createPracticeExamDocument(examName, sourceZibs, near);
  const examId = await startQuiz({
    request: { zib: document },
    name: examName,
    sectionId: AI_PRACTICE_EXAM_SECTION_ID,
    options: normalizeQuizGenerationOptions(options),
    fields: { mode: usualSessionMode(), sourceText: text },
    prepare: async () => ({ ...questionsOnText(text), topicScopeInstruction: options.topicFocusText }),
  });
  await openExamOfItsDocument(document, examId);
  return true;
}

/** From now on the document leads there. */
export async function openExamOfItsDocument(document: ZibObject, examId: string): Promise<void> {
  const { LatestPracticeExamId } = PowerupSlotCodes.AIPracticeExam;
  await undoHistory.apart("openExamOfItsDocument", () =>
    document.setPowerupProperty(AIPracticeExam, LatestPracticeExamId, [examId]),
  );
  openSessionQuiz([{ examId, learnPdfZibId: document._id }]);
}

/** Whoever has answered the questions goes back to the notes: the next undo there is for what was written. */
export async function createPracticeExamDocument(
  examName: string,
  sourceZibs: readonly ZibObject[],
  near = sourceZibs[0],
): Promise<ZibObject> {
  const folder = await folderForTexts(near);
  const { result } = await undoHistory.apart("createPracticeExamDocument", async () => {
    const document = await createDocument(undefined, { folder, fields: { [ZibFieldKeys.KEY]: [examName] } });
    await document.addPowerupByCode(AIPracticeExam);
    if (sourceZibs.length > 0) await document.setSources(sourceZibs);
    return document;
  });
  return result;
}

/** The note itself, or the nearest one around it. Nothing private: no model would write for what lies there. */
export async function folderForTexts(near: ZibObject | undefined): Promise<ZibObject | undefined> {
  const around = await near?.getAncestorsAsync();
  const folder = near?.isExplicitFolder() ? near : around?.findLast((zib) => zib.isFolder());
  return folder && !isAnyPrivate([folder]) ? folder : undefined;
}

function assertPracticeExamInputFits(text: string): void {
  if (text.length > LONGEST_TEXT) {
    throw new Error(translate("This text is too long for AI. Please try it with a shorter one."));
  }
}
