import { dequal } from "dequal";
import type { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import {
  PRACTICE_QUIZ_ALL_SECTION_ID,
  type PracticeExam,
  type PracticeExamQuestion,
  type QuizGenerationOptions,
} from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { prepareLearnPdfSectionText } from "../../plan/pipeline/key_topics.ts";
import { distinctPages } from "../../plan/source_text/distinct_pages.ts";
import { getFileTextForSourceFile } from "../../plan/source_text/source_text.ts";
import { learnPdfPageGetSectionsInOrder, learnPdfPageSetSectionDidQuiz } from "../../plan/state/plan_sections.ts";
import { areAllTopicsSkipped, buildTopicTree, listTopics, topicTreeOf } from "../../plan/state/topic_tree.ts";
import {
  canBeWrittenAgain,
  learnPdfPageFindInProgressPracticeExam,
  learnPdfPageStoreTextPracticeExamData,
  newPracticeExamId,
} from "../exam/exam_operations.ts";
import { examStore, findSource } from "../exam/exam_store.ts";
import { outlineOfText } from "../from_text/pasted_text.ts";
import { openQuizOfSource } from "../open_quiz.ts";
import { usualSessionMode } from "../session/session_mode.ts";
import { followExamStyleRun } from "./exam_style_quiz.ts";
import { mayWriteQuiz } from "./may_write_quiz.ts";
import { endWriting, runPracticeExamGeneration, wordsFor } from "./practice_exam_writer.ts";
import { chooseBullets, linesOfBulletKeys, practiceOutlineOf } from "./practice_outline.ts";
import {
  examStyleLabel,
  normalizeQuizGenerationOptions,
  type QuizRequestOptions,
  questionStyles,
  quizGenerationOptionsEqual,
  wantedQuestionCount,
} from "./quiz_options.ts";
import {
  buildSectionQuizOutline,
  bulletKeysByNumber,
  hasSameBullets,
  type QuizOutline,
  restrictSectionToFocusBullets,
  withDefaultQuizCoverage,
} from "./quiz_outline.ts";
import { picturesOfBeginning, readQuizSource } from "./quiz_source.ts";
import { type QuestionsToWrite, writeQuestions } from "./write_questions.ts";
import { asOnlyWriter } from "./writer_lock.ts";

interface QuizRequest {
  /** The source. */
  zib: ZibObject;
  options?: QuizRequestOptions;
  /** In place of the screen that shows quizzes as a rule. */
  openQuiz?(examId: string): void;
  savedStudyDeckMetadata?: PracticeExam["savedStudyDeckMetadata"];
  bucket?: AiPromptBucket;
}

export interface SectionQuizRequest extends QuizRequest {
  section: LearnPdfSection;
}

/** Opens the section's quiz: one like it that is not finished, else a new one, which is written while it is open. */
export async function runLearnPdfSectionQuiz(request: SectionQuizRequest): Promise<void> {
  const { options: given = {}, zib } = request;
  if (!(await mayWriteQuiz([zib]))) return;
  const section = restrictSectionToFocusBullets(request.section, given.focusBulletKeys);
  const options = withDefaultQuizCoverage(section, given);
  const open = openerOf(request);

  const existing = await learnPdfPageFindInProgressPracticeExam(zib._id, section.sectionId);
  if (existing && !given.cacheBust && isSameQuiz(existing.data, options, section.outlineText)) {
    open(existing.practiceExamId);
    return;
  }
  const outline = buildSectionQuizOutline(section, options.coverage);
  if (!outline) {
    toast.info(
      areAllTopicsSkipped(topicTreeOf(section))
        ? translate("All topics in this section are skipped. Re-enable them to quiz yourself on this section.")
        : translate("No text found to generate a quiz from."),
    );
    return;
  }
  void recordUsage("LearnPDFStartedQuiz");
  open(await startSectionQuiz(request, section, options, outline));
}

export type EnsuredQuiz =
  | { kind: "existing"; quizId: string; questions: PracticeExamQuestion[] }
  | { kind: "generated"; quizId: string; questions: [] }
  | { kind: "no_questions" | "no_content" };

/** The same for a screen that shows the quiz itself. `reuseOnly`: writes none. */
export async function ensureLearnPdfSectionQuiz(
  request: SectionQuizRequest & { reuseOnly?: boolean },
): Promise<EnsuredQuiz> {
  const { options: given = {}, zib } = request;
  const section = restrictSectionToFocusBullets(request.section, given.focusBulletKeys);
  const existing = await learnPdfPageFindInProgressPracticeExam(zib._id, section.sectionId);
  if (existing && !given.cacheBust) {
    return { kind: "existing", quizId: existing.practiceExamId, questions: existing.data.questions };
  }
  if (request.reuseOnly || !(await mayWriteQuiz([zib]))) return { kind: "no_questions" };
  const options = withDefaultQuizCoverage(section, given);
  const outline = buildSectionQuizOutline(section, options.coverage);
  if (!outline) return { kind: "no_content" };
  return { kind: "generated", quizId: await startSectionQuiz(request, section, options, outline), questions: [] };
}

function startSectionQuiz(
  request: SectionQuizRequest,
  section: LearnPdfSection,
  options: QuizGenerationOptions,
  { scope, text, topicScopeInstruction, topics }: QuizOutline,
): Promise<string> {
  const { zib } = request;
  return startQuiz({
    request,
    name: translate("Quiz on {{sectionTitle}}", { sectionTitle: section.title }),
    sectionId: section.sectionId,
    options,
    fields: { ...usualModeOf(request), ...(scope.onlyUnfinished && { topicsUsed: topics }) },
    async prepare() {
      const picturePages = options.excludePdfImages ? [] : section.pageNumbers;
      const outline = await prepareLearnPdfSectionText(zib, section.sectionId, text);
      const material = await readQuizSource({ source: zib, pages: section.pageNumbers, outline, picturePages });
      if (!material) throw new Error(translate("No text content found in file"));
      await learnPdfPageSetSectionDidQuiz(zib._id, section.sectionId);
      const focus = [topicScopeInstruction, options.topicFocusText].filter(Boolean).join("\n");
      return { scope, material, topicScopeInstruction: focus || undefined, isSectionQuiz: true };
    },
  });
}

export interface PracticeQuizRequest extends QuizRequest {
  sections: readonly LearnPdfSection[];
  practiceExamName?: string;
}

/** A quiz on all sections together. */
export async function runLearnPdfPracticeQuiz(request: PracticeQuizRequest): Promise<void> {
  const { options: given = {}, sections, zib } = request;
  if (!(await mayWriteQuiz([zib]))) return;
  const options = normalizeQuizGenerationOptions(given);
  const open = openerOf(request);
  const bullets = chooseBullets(sections, options, given.focusBulletKeys);
  if (bullets.length === 0) {
    toast.info(translate("No content found to generate a quiz from."));
    return;
  }
  const { outlineText, pagesByBullet, sectionIdByBullet } = practiceOutlineOf(bullets);
  const existing = await learnPdfPageFindInProgressPracticeExam(zib._id, PRACTICE_QUIZ_ALL_SECTION_ID);
  if (existing && !given.cacheBust && isSameQuiz(existing.data, options, outlineText)) {
    open(existing.practiceExamId);
    return;
  }
  const examId = await startQuiz({
    request,
    name: request.practiceExamName ?? nameOfPracticeQuiz(zib, options),
    sectionId: PRACTICE_QUIZ_ALL_SECTION_ID,
    options,
    fields: {
      ...usualModeOf(request),
      // It may have to be written on before its pages are read.
      bulletKeysByNumber: bulletKeysByNumber(outlineText),
      sourcePageNumbersByBulletNumber: Object.fromEntries(pagesByBullet),
      sourceSectionIdByBulletNumber: Object.fromEntries(sectionIdByBullet),
    },
    async prepare() {
      const picturePages = options.excludePdfImages ? [] : distinctPages([...pagesByBullet.values()].flat());
      const material = await readQuizSource({ source: zib, outline: outlineText.join("\n"), picturePages });
      if (!material) throw new Error(translate("No text content found in file"));
      return {
        ...{ scope: wholeScope(outlineText), material, pagesByBullet, isSectionQuiz: false },
        topicScopeInstruction: options.topicFocusText,
      };
    },
  });
  open(examId);
}

/** Of one that was just begun nobody has noted yet which bullets it is on. */
const isSameQuiz = (
  { bulletKeysByNumber: keys, generationOptions }: PracticeExam,
  options: QuizGenerationOptions,
  outlineText: readonly string[],
) => (!keys || hasSameBullets(outlineText, keys)) && quizGenerationOptionsEqual(generationOptions, options);

function nameOfPracticeQuiz(
  zib: ZibObject,
  { examStyle, questionStyles: styles, topicFocusText }: QuizGenerationOptions,
) {
  const about = topicFocusText ?? sharedName(zib);
  if (examStyle) return [about, examStyleLabel(examStyle)].join(" · ");
  if (!styles) return translate("Practice Quiz");
  const labels = questionStyles.filter(({ id }) => styles.includes(id)).map(({ label }) => label());
  return [about, ...labels].join(" · ");
}

export function wholeScope(outlineText: readonly string[]): QuestionsToWrite["scope"] {
  const tree = buildTopicTree(outlineText);
  // Bullets without a heading have the path "".
  const topicPaths = new Set(["", ...listTopics(tree).map(({ path }) => path)]);
  return { outlineText, tree, topicPaths, onlyUnfinished: false };
}

/** What is asked about where there is nothing but a text. */
export function questionsOnText(text: string) {
  return { scope: wholeScope(outlineOfText(text)), material: { text, imageUrls: [] }, isSectionQuiz: false };
}

/** What goes to the writer at once. */
const LONGEST_TEXT = 260_000;

/** The same where a source has no study plan. */
export async function questionsOnWholeSource(source: ZibObject) {
  const whole = await getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: false });
  const text = whole.slice(0, LONGEST_TEXT);
  if (!text.trim()) throw new Error(translate("No text content found in file"));
  return { ...questionsOnText(text), material: { text, imageUrls: await picturesOfBeginning(source) } };
}

interface NewQuiz {
  request: QuizRequest;
  name: string;
  sectionId: string;
  options: QuizGenerationOptions;
  fields: Partial<PracticeExam>;
  /** Whatever takes time. It runs while the quiz is open already. */
  prepare(): Promise<Omit<QuestionsToWrite, "practiceExamId" | "source" | "sectionId" | "options" | "bucket">>;
}

/** Answers the id of the exam as soon as it is stored. Its writing goes on. */
export function startQuiz({ fields, name, options, prepare, request, sectionId }: NewQuiz): Promise<string> {
  const { bucket, savedStudyDeckMetadata, zib } = request;
  const practiceExamId = newPracticeExamId();
  return new Promise((resolve, reject) => {
    // Who opens the exam looks whether anybody writes it, so the writer is there first.
    void asOnlyWriter(practiceExamId, async () => {
      try {
        const place = { learnPdfZibId: zib._id, learnPdfSectionId: sectionId, generationOptions: options };
        const returnTo = { routeName: "LearnPDFSidebar", params: { zibId: zib._id } };
        const record = { ...fields, ...place, savedStudyDeckMetadata, quizType: "recall", returnTo };
        await learnPdfPageStoreTextPracticeExamData(name, [], record, practiceExamId);
      } catch (error) {
        reject(error as Error);
        return;
      }
      resolve(practiceExamId);
      try {
        await writeQuestions({ practiceExamId, source: zib, sectionId, options, bucket, ...(await prepare()) });
      } catch (error) {
        reportErrorToSentry("PDF quiz generation failed", { extra: { practiceExamId, sectionId, error } });
        await endWriting(practiceExamId, zib._id, wordsFor(error));
      }
    });
  });
}

/** Of a quiz that has a screen of its own, that screen decides. */
const usualModeOf = ({ openQuiz }: QuizRequest): Pick<PracticeExam, "mode"> =>
  openQuiz ? {} : { mode: usualSessionMode() };

const openerOf = ({ openQuiz, zib }: QuizRequest) => openQuiz ?? ((examId: string) => openQuizOfSource(examId, zib));

/**
 * For the screen of an exam that is still being written: goes on with it when its writer is gone, or as soon as it goes.
 * `signal` ends the waiting.
 */
export async function resumeIfNobodyWrites(examId: string, sourceId: string, signal?: AbortSignal): Promise<void> {
  const resume = async () => {
    const exam = await examStore.read(examId, sourceId);
    if (exam?.generationStatus === "streaming") await resumeInterruptedLearnPdfQuiz(examId, sourceId, exam);
  };
  await asOnlyWriter(examId, resume, signal).catch((error) => {
    if (!signal?.aborted) throw error;
  });
}

/** One that has failed, or what is missing of it, for somebody who has asked for it. */
export function writeExamAgain(examId: string, sourceId: string): Promise<void> {
  return asOnlyWriter(examId, async () => {
    let begun = undefined as PracticeExam | undefined;
    await examStore.change(examId, sourceId, (exam) => {
      // It may be pressed twice.
      if (exam.generationStatus !== "failed") return exam;
      const { generationError, pipelineRunId, ...asked } = exam;
      begun = { ...asked, generationStatus: "streaming" };
      return begun;
    });
    if (begun) await resumeInterruptedLearnPdfQuiz(examId, sourceId, begun, true);
  });
}

/** Writes what is missing. Where that can't be known any more, the exam ends with what it has. */
async function resumeInterruptedLearnPdfQuiz(
  examId: string,
  sourceId: string,
  exam: PracticeExam,
  isAskedFor = false,
): Promise<void> {
  const noQuestions =
    exam.questions.length > 0
      ? translate("Its writing was interrupted.")
      : translate("This quiz stopped before any questions were written. Go back and start a new quiz.");
  try {
    if (exam.pipelineRunId) {
      await runPracticeExamGeneration({
        ...{ practiceExamId: examId, learnPdfZibId: sourceId },
        details: { generationPath: "exam_style_reattach", runId: exam.pipelineRunId },
        generate: (onQuestions) => followExamStyleRun(exam.pipelineRunId!, onQuestions),
        describeNoQuestions: () => ({ message: noQuestions, isReportable: true }),
      });
      return;
    }
    // Its run may have begun just before the window went: a second one is only for who asks for it.
    const mayHaveRun = exam.generationOptions.examStyle && !isAskedFor;
    const rest = mayHaveRun ? undefined : await questionsLeftToWrite(examId, sourceId, exam);
    if (rest) await writeQuestions(rest);
    else await endWriting(examId, sourceId, noQuestions);
  } catch (error) {
    reportErrorToSentry("Interrupted quiz resume failed", { extra: { practiceExamId: examId, error } });
    await endWriting(examId, sourceId, wordsFor(error));
  }
}

async function questionsLeftToWrite(
  practiceExamId: string,
  sourceId: string,
  exam: PracticeExam,
): Promise<QuestionsToWrite | undefined> {
  const options = normalizeQuizGenerationOptions(exam.generationOptions);
  const written = exam.questions.filter(({ followUpOf }) => followUpOf === undefined).length;
  const missing = wantedQuestionCount(exam) - written;
  const source = await findSource(sourceId);
  const keys = exam.bulletKeysByNumber;
  if (!source || missing <= 0 || !canBeWrittenAgain(exam)) return undefined;
  // A quiz on notes is a document of its own, and keeps their text: they may have become private since.
  const notes = exam.sourceText ? await source.getSourcesAsync() : [];
  // Nobody has pressed anything who could be asked to sign up.
  if (isSignedOut() || !(await mayWriteQuiz([source, ...notes]))) return undefined;

  const wanted = {
    ...{ practiceExamId, source, sectionId: exam.learnPdfSectionId, topicScopeInstruction: options.topicFocusText },
    // Where nothing is written yet, all is as it was asked for.
    options:
      written > 0
        ? { ...options, questionCountMode: "exact_number" as const, selectedQuestionCount: missing }
        : options,
  };
  if (exam.sourceText) return { ...wanted, ...questionsOnText(exam.sourceText) };
  if (exam.learnPdfSectionId === PRACTICE_QUIZ_ALL_SECTION_ID && !exam.sourceSectionIdByBulletNumber) {
    const asked = await questionsOnWholeSource(source);
    // Those that are there cite the lines of another text.
    const isOther = written > 0 && keys && !dequal(bulletKeysByNumber(asked.scope.outlineText), keys);
    return isOther ? undefined : { ...wanted, ...asked };
  }

  const sections = (await learnPdfPageGetSectionsInOrder(sourceId)) ?? [];
  const section = sections.find(({ sectionId }) => sectionId === exam.learnPdfSectionId);
  // Killed before its outline was noted, nothing of it is written: the section's own outline is the one.
  const outlineText = keys ? linesOfBulletKeys(section ? [section] : sections, keys, !section) : section?.outlineText;
  if (!outlineText || (keys && !dequal(bulletKeysByNumber(outlineText), keys))) return undefined;

  const isWhole = section && outlineText.length === section.outlineText.length;
  const scope = isWhole ? { ...wholeScope(outlineText), tree: topicTreeOf(section) } : wholeScope(outlineText);
  const outline = outlineText.join("\n");
  const pages = section?.pageNumbers;
  const asked = pages ?? distinctPages(Object.values(exam.sourcePageNumbersByBulletNumber ?? {}).flat());
  const picturePages = options.excludePdfImages ? [] : asked;
  const material = await readQuizSource({ source, pages, outline, picturePages });
  if (!material) throw new Error(translate("No text content found in file"));
  return { ...wanted, isSectionQuiz: !!section, scope, material };
}
