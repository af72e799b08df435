/*
 * Finds the section that a lesson teaches and turns it, with the student's settings, into the
 * input for writing that lesson. `loadLessonSource` does the loading; `makeLessonInput` and
 * `sourceKeyOf` then work synchronously on what it has returned. The key is made from the ids of
 * source and section together with such an input, so a caller builds the input first.
 */
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { getLearnPdfSectionsInDocumentOrder, mergeLearnPdfState } from "../../plan/state/source_state.ts";
import { getLessonSourceKey, type LessonInput, type ThinSourceDetail } from "../saved/run_record.ts";

/** The section that a lesson teaches, within its source. */
export interface LessonSource {
  zib: ZibObject;
  section: LearnPdfSection;
  /** All that the source has, in their order. */
  sections: readonly LearnPdfSection[];
  /** It says so little that a lesson has to add what it leaves out. */
  thinDetail?: ThinSourceDetail;
}

export async function loadLessonSource(
  knowledgeBaseId: string,
  zibId: string,
  sectionId: string,
  { fillsGaps }: { fillsGaps?: boolean } = {},
): Promise<LessonSource> {
  const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
  if (!zib) throw new Error(translate("The source of this lesson has been removed."));
  const sections = await loadSections(zib);
  // Taken out of `sections` itself and not loaded apart: `makeLessonInput` later looks for this
  // very object in the list.
  const section = sections.find((each) => each.sectionId === sectionId);
  if (!section) throw new Error(translate("The plan of this source has no such section any more."));
  // `fillsGaps` has three cases: false gives no detail, undefined leaves it to the size of the
  // source, and true asks for it whatever the size. A source that is not an uploaded file gets
  // none, even with true.
  const mayFill = fillsGaps !== false && zib.hasPowerup(BuiltInPowerupCode.UploadedFile);
  return {
    zib,
    section,
    sections,
    thinDetail: mayFill ? thinDetailOf(mergeLearnPdfState(zibId, zib), sections, fillsGaps) : undefined,
  };
}

/** Those of its plan, in their order. */
export async function loadSections(zib: ZibObject): Promise<LearnPdfSection[]> {
  const { sections: byId } = await zib.getLearningContent();
  const stored = getLearnPdfSectionsInDocumentOrder(mergeLearnPdfState(zib._id, zib), byId);
  // Elsewhere they number places in a text, of which there are no pictures.
  const hasPages = zib.hasPowerup(BuiltInPowerupCode.UploadedFile);
  // Makes copies, so the stored sections keep their numbers. The empty lists also mean that
  // `makeLessonInput` names no pages for such a source.
  return hasPages ? stored : stored.map((each) => ({ ...each, pageNumbers: [] }));
}

const MOST_PAGES_OF_THIN = 3;
const FEW_WORDS = 300;

function thinDetailOf(
  state: LearnPdfState | undefined,
  sections: readonly LearnPdfSection[],
  isWanted = false,
): ThinSourceDetail | undefined {
  // The highest page number that a section names, not a count of the pages: sections on [1, 2] and
  // [5] give 5. The leading 0 is the result when there are no numbers, where `Math.max` alone
  // would give -Infinity.
  const pageCount = Math.max(0, ...sections.flatMap(({ pageNumbers = [] }) => pageNumbers));
  const { totalWordCount: wordCount } = state ?? {};
  // Without pages or a known word count there is nothing to report, even if it is wanted. A count
  // of 0 words is known, and goes on.
  if (pageCount === 0 || wordCount === undefined) return undefined;
  // Both limits have to hold, and the first includes its edge while the second does not: 3 pages
  // with 299 words are thin, 3 pages with 300 words are not, and neither are 4 pages with 100. If
  // it is wanted, a source of 40 pages gets its detail as well.
  const isThin = pageCount <= MOST_PAGES_OF_THIN && wordCount < FEW_WORDS;
  return isThin || isWanted ? { pageCount, wordCount } : undefined;
}

/** What the student has chosen before the lesson is written. */
export interface LessonSettings {
  /** Short sentences and everyday words. */
  simpleEnglish: boolean;
  /** Lines of the section's outline that are left out. */
  skippedLines: readonly string[];
  /** The student has seen what is left out, and also what is not. */
  isChosen?: boolean;
}

/** Everything but the pictures of its pages. */
export function makeLessonInput(
  { section, sections, thinDetail }: LessonSource,
  { simpleEnglish, skippedLines }: LessonSettings,
  generationId: string,
): LessonInput {
  // For the third section these are the first two, for the first one none. `indexOf` compares by
  // identity: a copy of the section would give -1, and the slice would then hold all sections but
  // the last. Their outlines go in whole, since `skippedLines` is applied to this section's lines
  // alone.
  const earlier = sections.slice(0, sections.indexOf(section));
  // Read without tracking, so a computation that makes an input does not run again when the
  // language changes.
  const languageSpec = Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage());
  return {
    generationId,
    mode: "lesson",
    figures: true,
    simpleEnglish,
    sectionTitle: section.title,
    pageNumbers: section.pageNumbers ?? [],
    lessonOutlineText: section.outlineText.filter((line) => !skippedLines.includes(line)).join("\n"),
    priorSectionsOutline: earlier.flatMap(({ outlineText }) => outlineText).join("\n"),
    languageSpec: applySimpleLanguage({ languageSpec, simpleEnglish }),
    pdfPages: [],
    occlusionPages: [],
    ...(thinDetail && { thinSource: thinDetail }),
  };
}

/**
 * The input is passed in so that a caller can change it first, as `runKeyOf` does when it leaves
 * out `thinSource`.
 */
export const sourceKeyOf = ({ zib, section }: LessonSource, input: LessonInput): string =>
  getLessonSourceKey({ zibId: zib._id, sectionId: section.sectionId }, input);

/** A prompt for models: their answers follow its wording. */
const simpleLanguageRules = `SIMPLE LANGUAGE: the student is learning in a language that is not their first language (for example, English as a second language).
Follow these rules over any style rules above for everything the student reads or hears (slide text, cards, narration), and keep the output format unchanged. Aim at English that is easy to read and still sounds like a friendly person talking, not like a simplified robot.
1. Most sentences have 8 to 16 words, and none more than about 18. Split a longer one where its connector starts, and keep the connector. Never write three or more very short sentences in a row: join closely linked ideas with because, so, but or when.
2. Use everyday words for everything that is not a term of the subject. For example: proliferate becomes multiply, adhere to becomes stick to, persisted becomes saved, satisfies becomes meets, superiorly becomes at the top, inaccessible becomes hard to reach.
3. Keep the technical terms of the subject exactly as they are, never replaced by phrases of your own. Explain each of them the first time it appears, abbreviations and short names too, in a few simple words as a short clause.
4. No idioms, no slang, no wordplay and nothing that only people of one culture know. Never comment on the language itself (such as "In simple words" or "Simply put").
Good: "Plants need light because it gives them energy, so they grow towards the sun."
Too choppy: "Plants need light. It gives them energy. They grow towards the sun."`;

/**
 * The rules go last because they speak of the style rules above them and claim to override those.
 */
function applySimpleLanguage({
  languageSpec,
  simpleEnglish,
}: {
  languageSpec: string;
  simpleEnglish: boolean;
}): string {
  return simpleEnglish ? `${languageSpec}\n\n${simpleLanguageRules}` : languageSpec;
}
