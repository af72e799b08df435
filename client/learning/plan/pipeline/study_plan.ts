import { dequal } from "dequal";
import { AiPipelineError } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfChapter, LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceReading } from "../../needs.ts";
import {
  countBulletsInOutline,
  extractBulletTextsForImportantInfoFilter,
  writePagesBlocksAsLines,
} from "../outline/numbered_outline.ts";
import { linesAddedSincePlan, linesKnownToPlan } from "../source_text/added_lines.ts";
import {
  type CitedNotes,
  getFileTextForSourceFile,
  isTypedSource,
  joinPages,
  readNotesForCiting,
  withPdf,
} from "../source_text/source_text.ts";
import { getLearnPdfTextLayerVerdict } from "../source_text/text_layer.ts";
import { learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { sourceRevisionOf, stateOfDrawing, stateOfFile } from "../state/source_revision.ts";
import {
  changeLearnPdfGeneration,
  learnPdfPageGetState,
  learnPdfPageSetClassification,
  learnPdfPageSetGeneratedContent,
} from "../state/source_state.ts";
import { findChapters, localizeChapterTitles } from "./chapters.ts";
import { cutIntoSections, newRunId, sectionIdOf } from "./cut_sections.ts";
import { extraCardsSection } from "./extra_cards.ts";
import { privatePdfRefusal } from "./failure_words.ts";
import { mayLearnWithAi, runLearningPrompt } from "./learning_prompt.ts";
import { generateLearnPdfTitle } from "./pdf_title.ts";
import { fillMissingSectionPages } from "./section_pages.ts";
import { classifyLearnPdfSourceText, detectLanguageOfText, shouldAskStudyLanguage } from "./source_profile.ts";
import { SourceWords } from "./source_words.ts";
import { clearLearnPdfGeneratedContentCaches, getLearnPdfStudyGoalFromInferredClass } from "./study_goal.ts";

const planSteps = [
  "loading",
  "extracting_text",
  "detecting_language",
  "classifying_content",
  "generating_outline",
  "filtering_outline",
  "organizing_sections",
] as const;
export type PlanStep = (typeof planSteps)[number];

export interface PlanRequest {
  source: ZibObject;
  /** The old plan gives way to the new one, once that is whole. Else the plan grows by the next part of the source. */
  replacesOld?: boolean;
  skipImportanceFilter?: boolean;
  /** Instead of the next one. */
  chapterIndex?: number;
  onStep(step: PlanStep): void;
  /** The source is in another language than AI would write in. Resolves when the person has chosen one. */
  askLanguage(detected: string): Promise<void>;
}

/** There is nothing to learn from. */
export class EmptySourceError extends Error {
  override readonly name = "EmptySourceError";
}

/** More than this is worked through a chapter at a time. */
export const WORDS_OF_A_RUN = 10_000;

/** A plan of their names would teach nothing. */
async function holdsOnlyPages(source: ZibObject): Promise<boolean> {
  if (!source.isFolder()) return false;
  const shown = (await source.childrenZibAsync()).filter((child) => !child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
  return shown.length > 0 && shown.every((child) => child.isLearningSourceFile() || child.isTaggedAsDocument());
}

/**
 * Makes sections of a source, or of its next part. Nothing of it is stored before all of it is there: whoever is interrupted
 * begins anew, and the backend remembers what it has answered. Answers whether a part is left.
 */
export async function makeStudyPlan(request: PlanRequest): Promise<boolean> {
  const { source, replacesOld = false, skipImportanceFilter = false, onStep } = request;
  const zibId = source._id;
  // Recognising text sends the file itself, which no prompt refuses.
  if (!(await mayLearnWithAi(source))) throw new Error(privatePdfRefusal());
  onStep("extracting_text");
  const readAt = currentTimeMs();
  const stateOfStrokes = source.isDrawing() ? stateOfDrawing(await source.getAllAliveDrawingItems()) : undefined;
  // From the beginning, in the order of its pages.
  if (stateOfStrokes && replacesOld) {
    await source.update({ [ZibFieldKeys.HANDWRITING_TEXT]: null }, { dontAddToUndoRedo: true });
  }
  if (await holdsOnlyPages(source)) {
    throw new EmptySourceError(
      translate("There are only documents and files in this folder. Open one of them to learn it."),
    );
  }
  const notes = isTypedSource(source) ? await readNotesForCiting(source) : undefined;
  const linesBelow = notes && linesKnownToPlan(await source.allDescendantsAsync());
  const linesOfNotes = notes?.lines.map((line) => line.text);
  const { text, fileState } = linesOfNotes ? { text: linesOfNotes.join("\n") } : await readText(source);
  const words = new SourceWords(linesOfNotes ?? text);
  if (words.count === 0) throw new EmptySourceError(translate("There is no text in this document."));
  void generateLearnPdfTitle(source, text);

  onStep("detecting_language");
  // Nobody needs to know it: the plan is written in that of the person then.
  const language = await detectLanguageOfText(source, words.textBetween(0, 300)).catch(() => {
    toast.info(translate("AI could not tell the language of this. Your study plan is written in yours."));
    return undefined;
  });
  const before = await learnPdfPageGetState(zibId);
  // The answer counts for all parts of a source.
  if (language && !before?.generatedAt && shouldAskStudyLanguage(language)) await request.askLanguage(language);

  onStep("classifying_content");
  const revision = notes ? `${text.length}` : sourceRevisionOf(source);
  let classification = before?.classificationSourceRevision === revision ? before.classification : undefined;
  if (!classification) {
    classification = await classifyLearnPdfSourceText(source, words.textBetween(0, words.count));
    // A failure counts as "UNCLEAR" for this run only.
    if (classification && classification !== "UNCLEAR") {
      await learnPdfPageSetClassification(zibId, classification, revision);
    }
  }

  onStep("generating_outline");
  const dontReadCache = replacesOld || before?.bypassAiCacheAfterRegeneration === true;
  const old = replacesOld ? undefined : before;
  const chapters = old?.chapters ?? (await chaptersOf(source, text, words, language, dontReadCache));
  const oldSections = (!replacesOld && (await learnPdfPageGetSectionsInOrder(zibId))) || [];
  const worked = {
    consumedWordCount: notes && old ? wordsReadOf(notes, words, old, oldSections) : old?.consumedWordCount,
    chapterProgress: { ...old?.chapterProgress },
  };
  const { chapterIndex } = request;
  // It was passed over, and somebody wants it all the same.
  if (chapterIndex !== undefined && !oldSections.some((section) => section.chapterIndex === chapterIndex)) {
    delete worked.chapterProgress[chapterIndex];
  }
  const added = old && (await textAddedSince({ source, words, notes, fileState }, old, oldSections));
  /** How far the source is read. */
  const progress = () => {
    const consumedWordCount = added ? words.count : worked.consumedWordCount;
    const lastLine = words.parts.findLastIndex(({ end }) => end <= (consumedWordCount ?? 0));
    const stateOfNotes = notes && {
      documentTextCharacterCount: text.length,
      lastReadZibId: notes.lines[lastLine]?.zibId,
      // Those of the moment to which `generatedAt` belongs.
      knownLines: old?.generatedAt && !added ? old.sourceDocumentLastGenerationState?.knownLines : linesBelow,
    };
    return {
      totalWordCount: words.count,
      ...worked,
      consumedWordCount,
      sourceDocumentLastGenerationState: stateOfStrokes ?? stateOfNotes ?? fileState,
    };
  };
  const read = added ?? words;
  let part = added ? wholeOf(added) : nextPart(words, chapters, worked, chapterIndex);
  if (!part) {
    // Nobody wrote anything: strokes or lines were moved, or erased.
    if (chapters.length === 0) worked.consumedWordCount = words.count;
    await changeLearnPdfGeneration(zibId, { ...progress(), ...(added && { generatedAt: readAt }) });
    return false;
  }
  let outline: string;
  for (;;) {
    outline = writePagesBlocksAsLines(await writeOutline(source, read, part.from, part.to, dontReadCache));
    if (!added) {
      worked.consumedWordCount = Math.max(part.to, worked.consumedWordCount ?? 0);
      if (part.chapter) worked.chapterProgress[part.chapter.chapterIndex] = part.to;
    }
    if (countBulletsInOutline(outline) > 0) break;
    const isAskedFor = added !== undefined || chapterIndex !== undefined;
    // A dedication, or a list of references: nobody would ever come past it.
    const following = isAskedFor ? undefined : nextPart(words, chapters, worked);
    if (following) {
      part = following;
      continue;
    }
    // Else the same lines would be offered again, and paid for each time.
    if (added) await changeLearnPdfGeneration(zibId, { ...progress(), generatedAt: readAt });
    if (isAskedFor || oldSections.length === 0) {
      throw new AiPipelineError(translate("AI found nothing to learn in this part of the document."));
    }
    await changeLearnPdfGeneration(zibId, progress());
    return false;
  }

  onStep("filtering_outline");
  const keptBullets = await chooseBullets(source, text, outline, { skipImportanceFilter, dontReadCache });

  onStep("organizing_sections");
  const now = currentTimeMs();
  const runId = newRunId(now);
  const startWord = added ? (old?.consumedWordCount ?? 0) : part.from;
  const cut = cutIntoSections(
    {
      outline,
      title: part.chapter?.title ?? sharedName(source),
      keptBullets,
      firstH1Number: highestH1(oldSections) + 1,
      startWord,
      chapterIndex: part.chapter?.chapterIndex,
      zibIdsByBulletNumber: notes?.zibIdsByBulletNumber,
    },
    now,
    runId,
  );
  const sections = await fillMissingSectionPages(source, cut, text);
  if (notes) {
    const { from, to } = part;
    const texts = new Set(read.parts.flatMap(({ start, end, text: line }) => (end > from && start < to ? line : [])));
    const zibIds = notes.lines.flatMap((line) => (texts.has(line.text.trim()) ? line.zibId : []));
    const sectionId = sectionIdOf(startWord, runId, sections.length);
    const extra = await extraCardsSection(source, [...oldSections, ...sections], zibIds, { now, sectionId });
    if (extra) sections.push(extra);
  }
  await learnPdfPageSetGeneratedContent(zibId, {
    sections,
    replacesOld,
    plan: {
      classification,
      // What was written into the parts that have sections already is still to come.
      generatedAt: notes && !added ? (old?.generatedAt ?? readAt) : readAt,
      ...progress(),
      // Somebody may have left out chapters meanwhile.
      ...(!old?.chapters && { chapters: [...chapters] }),
      skipImportanceFilter,
      bypassAiCacheAfterRegeneration: dontReadCache,
    },
  });
  return !added && nextPart(words, chapters, worked) !== undefined;
}

const isWhole = ({ consumedWordCount = 0, generatedAt, totalWordCount = 0 }: LearnPdfState): boolean =>
  generatedAt !== undefined && consumedWordCount >= totalWordCount;

const wholeOf = (words: SourceWords): PlannedPart | undefined =>
  words.count > 0 ? { from: 0, to: words.count } : undefined;

/** People write into what has sections too, and pages are recognised later: there, what is new can't be counted from the beginning. */
async function textAddedSince(
  read: { source: ZibObject; words: SourceWords; notes?: CitedNotes; fileState?: Record<string, string> },
  plan: LearnPdfState,
  sections: readonly LearnPdfSection[],
): Promise<SourceWords | undefined> {
  const { source, words, notes, fileState } = read;
  if (notes) {
    if (!isWhole(plan)) return undefined;
    const added = linesAddedSincePlan(await source.allDescendantsAsync(), plan, sections);
    const ids = new Set(added.map(({ _id }) => _id));
    return new SourceWords(notes.lines.flatMap(({ zibId, text }) => (ids.has(zibId) ? text : [])));
  }
  const planned = plan.sourceDocumentLastGenerationState;
  const isPdf = source.hasPowerup(BuiltInPowerupCode.UploadedFile);
  if (!isPdf || !planned || dequal(planned, fileState) || plan.chapters?.length) return undefined;
  const named = new Set(sections.flatMap(({ pageNumbers }) => pageNumbers));
  const pages = words.parts.flatMap(({ page = 0, text }) => (named.has(page) ? [] : { page, text }));
  return new SourceWords(joinPages(pages, true));
}

/** Of typed notes, from which lines may have gone since: up to the last one that was read, else the last one with a section. */
export function wordsReadOf(
  { lines }: Pick<CitedNotes, "lines">,
  { parts }: SourceWords,
  { consumedWordCount, sourceDocumentLastGenerationState: state }: Partial<LearnPdfState>,
  sections: readonly Pick<LearnPdfSection, "sourceZibIds">[],
): number | undefined {
  const lastRead = lines.findLastIndex(({ zibId }) => zibId === state?.lastReadZibId);
  if (lastRead >= 0) return parts[lastRead]!.end;
  const named = new Set(sections.flatMap(({ sourceZibIds = [] }) => sourceZibIds));
  if (named.size === 0) return consumedWordCount;
  return parts[lines.findLastIndex(({ zibId }) => named.has(zibId))]?.end ?? 0;
}

/** With recognised text where the file's own is none. `fileState`: of the file that was read. */
async function readText(source: ZibObject): Promise<{ text: string; fileState?: Record<string, string> }> {
  const options = { htmlMode: "readable", includePageNumbers: true } as const;
  const read = async () => {
    const fileState = stateOfFile(source);
    return { fileState, text: await getFileTextForSourceFile(source, options) };
  };
  if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile)) return read();
  const { recogniseText, waitForRecognition } = sourceReading();
  // Of some PDFs only a part of the pages has text so far. Of one that has just opened, this shows while it is read.
  await waitForRecognition?.(source);
  let own = await read();
  await waitForRecognition?.(source);
  if (!dequal(own.fileState, stateOfFile(source))) own = await read();
  const isReadable = own.text.trim() !== "" && getLearnPdfTextLayerVerdict(own.text) === "CONTENT";
  if (isReadable || !recogniseText) return own;
  await recogniseText(source);
  clearLearnPdfGeneratedContentCaches(source._id);
  return read();
}

async function chaptersOf(
  source: ZibObject,
  text: string,
  words: SourceWords,
  language: string | undefined,
  dontReadCache: boolean,
): Promise<readonly LearnPdfChapter[]> {
  if (words.count <= WORDS_OF_A_RUN || !source.hasPowerup(BuiltInPowerupCode.UploadedFile)) return [];
  const file = await withPdf(source, async (pdf) => ({
    pageCount: pdf.pageCount,
    ...(await pdf.readStructure().catch(() => ({ bookmarks: [] }))),
  }));
  return localizeChapterTitles(source, await findChapters({ source, text, words, dontReadCache, ...file }), language);
}

interface PlannedPart {
  from: number;
  to: number;
  chapter?: LearnPdfChapter;
}

/** What has no sections yet: the rest of a chapter, or as much as one run takes. Nothing when all of it has. */
export function nextPart(
  words: SourceWords,
  chapters: readonly LearnPdfChapter[],
  state: Pick<LearnPdfState, "chapterProgress" | "consumedWordCount"> | undefined,
  chapterIndex?: number,
): PlannedPart | undefined {
  for (const chapter of chapters) {
    if (chapterIndex !== undefined && chapter.chapterIndex !== chapterIndex) continue;
    const from = state?.chapterProgress?.[chapter.chapterIndex] ?? chapter.startWordOffset;
    if (!chapter.dontWantToLearn && from < chapter.endWordOffset) return { from, to: chapter.endWordOffset, chapter };
  }
  const from = state?.consumedWordCount ?? 0;
  if (chapters.length > 0 || from >= words.count) return undefined;
  // A paragraph that is longer than a run is read whole: it is by its end that one knows where to go on.
  return { from, to: words.endOfPart(words.endOfPiece(from, WORDS_OF_A_RUN)) };
}

/** Long chapters in pieces, which follow each other. */
async function writeOutline(
  source: ZibObject,
  words: SourceWords,
  from: number,
  to: number,
  dontReadCache: boolean,
  mostWords = WORDS_OF_A_RUN,
): Promise<string> {
  const outlines: string[] = [];
  for (let start = from; start < to; ) {
    const end = words.endOfPiece(start, mostWords, to);
    const { output, wasCut } = await runLearningPrompt(source, {
      promptName: "generate_markdown_outline_3_cheap",
      promptVersion: 1,
      args: {
        text: words.textBetween(start, end),
        languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
      },
      dontReadCache,
    });
    const half = Math.ceil((end - start) / 2);
    // The end of the piece would be missing, and nobody would see it.
    outlines.push(wasCut && half > 200 ? await writeOutline(source, words, start, end, dontReadCache, half) : output);
    start = end;
  }
  return outlines.map((outline) => outline.trim()).join("\n");
}

/** The numbers of the bullets that matter for what the source is learnt for. */
async function chooseBullets(
  source: ZibObject,
  text: string,
  outline: string,
  { skipImportanceFilter, dontReadCache }: { skipImportanceFilter: boolean; dontReadCache: boolean },
): Promise<ReadonlySet<number>> {
  const bullets = extractBulletTextsForImportantInfoFilter(outline);
  const all = new Set(bullets.map((_, index) => index + 1));
  if (skipImportanceFilter) return all;
  const { output } = await runLearningPrompt(source, {
    promptName: "learn_pdf_only_include_important_info_for_exam",
    promptVersion: 1,
    args: {
      bullets: bullets.map((bullet, index) => `${index + 1} ${bullet}`).join("\n"),
      study_goal: await getLearnPdfStudyGoalFromInferredClass(source, text),
    },
    dontReadCache,
  });
  const { high, medium, low } = (parsePartialJson(output) ?? {}) as Record<string, unknown>;
  const { keepBulletNumbers } = splitOutlineBulletsByImportance({ high, medium, low });
  const kept = keepBulletNumbers.filter((number) => all.has(number));
  return kept.length > 0 ? new Set(kept) : all;
}

/** A number that is named twice has the greater importance. */
export function splitOutlineBulletsByImportance({ high, medium, low }: Record<"high" | "medium" | "low", unknown>) {
  const numbersOf = (list: unknown) =>
    Array.isArray(list) ? [...new Set(list.map(Number))].filter(Number.isInteger).sort((a, b) => a - b) : [];
  const highBulletNumbers = numbersOf(high);
  const mediumBulletNumbers = numbersOf(medium).filter((number) => !highBulletNumbers.includes(number));
  const keepBulletNumbers = [...highBulletNumbers, ...mediumBulletNumbers].sort((a, b) => a - b);
  const lowBulletNumbers = numbersOf(low).filter((number) => !keepBulletNumbers.includes(number));
  return { keepBulletNumbers, highBulletNumbers, mediumBulletNumbers, lowBulletNumbers };
}

const highestH1 = (sections: readonly LearnPdfSection[]) =>
  Math.max(0, ...sections.flatMap(({ includedH1Sections }) => includedH1Sections));
