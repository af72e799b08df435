import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { PRACTICE_QUIZ_ALL_SECTION_ID } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { learningPlace } from "../../needs.ts";
import { askAnalyzeRemainder } from "../../panel/analyze_rest.tsx";
import { startStudyPlan } from "../../pipeline/plan_runs.ts";
import { restOfPlan } from "../../sections/section_progress.ts";
import { getFileTextForSourceFile, nameOfSourceKind } from "../../source_text/source_text.ts";
import { learnPdfPageGetSectionsInOrder } from "../../state/sections.ts";
import { learnPdfPageGetState } from "../../state/source_state.ts";
import { outlineOfText } from "../from_text/pasted_text.ts";
import { openQuizOfSource } from "../open_quiz.ts";
import { usualSessionMode } from "../session/session_mode.ts";
import { mayWriteQuiz } from "./may_write_quiz.ts";
import { DEFAULT_QUESTION_COUNT, normalizeQuizGenerationOptions, type QuizRequestOptions } from "./quiz_options.ts";
import { runLearnPdfPracticeQuiz, runLearnPdfSectionQuiz, startQuiz, wholeScope } from "./quiz_runner.ts";

/** What goes to the writer at once. */
const LONGEST_TEXT = 260_000;

const newQuizOf = (count: number): QuizRequestOptions => ({
  cacheBust: true,
  questionCountMode: "exact_number",
  selectedQuestionCount: count,
});

/** Also for a source that has no study plan. */
export async function generateQuizForEntireSource(source: ZibObject, count = DEFAULT_QUESTION_COUNT): Promise<void> {
  if (!(await mayWriteQuiz([source]))) return;
  const sections = await learnPdfPageGetSectionsInOrder(source._id);
  if (sections?.length) {
    if (!(await areEnough(source, sections.length))) return;
    return runLearnPdfPracticeQuiz({ zib: source, sections, options: newQuizOf(count) });
  }
  const examId = await startQuiz({
    request: { zib: source },
    name: translate("Quiz on {{sectionTitle}}", { sectionTitle: source.getKeyAsString() }),
    sectionId: PRACTICE_QUIZ_ALL_SECTION_ID,
    options: normalizeQuizGenerationOptions(newQuizOf(count)),
    fields: { mode: usualSessionMode() },
    async prepare() {
      const whole = await getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: false });
      const text = whole.slice(0, LONGEST_TEXT);
      if (!text.trim()) throw new Error(translate("No text content found in file"));
      return { scope: wholeScope(outlineOfText(text)), material: { text, imageUrls: [] }, isSectionQuiz: false };
    },
  });
  openQuizOfSource(examId, source);
}

/** A long source is worked through in parts. Who wants the rest first comes back when it is there. */
async function areEnough(source: ZibObject, analyzedSectionCount: number): Promise<boolean> {
  const rest = restOfPlan((await learnPdfPageGetState(source._id)) ?? {}, analyzedSectionCount);
  if (!rest) return true;
  const answer = await askAnalyzeRemainder({
    ...{ analyzedSectionCount, remainingSectionCount: rest.sectionCount },
    sourceFileName: nameOfSourceKind(source),
  });
  if (answer === "analyze-remainder") {
    void startStudyPlan(source);
    // There one sees how far it is, and is asked for what it needs to know.
    await learningPlace().open(source._id);
  }
  return answer === "use-current-sections";
}

export const generateQuizForSection = (
  source: ZibObject,
  section: LearnPdfSection,
  count = DEFAULT_QUESTION_COUNT,
): Promise<void> => runLearnPdfSectionQuiz({ zib: source, section, options: newQuizOf(count) });
