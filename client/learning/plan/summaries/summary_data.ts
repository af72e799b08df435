import {
  type LearnPdfChapter,
  type LearnPdfSection,
  startWordOffsetOfSection,
} from "#client/records/learning_source.ts";
import { buildWholeScopeSection, learnPdfPageGetSectionsInOrder } from "../state/plan_sections.ts";
import { learnPdfPageGetState } from "../state/source_state.ts";
import { buildLearnSummaryPageKey, parseLearnSummaryPageKey } from "./summary_keys.ts";

/** What a summary is written from. */
export interface SummarySubject {
  section: LearnPdfSection;
  /** Some of its headers, or none for the whole section. */
  focusedTopics: readonly string[];
}

/** Of sections that are stored nowhere, such as those of an article that somebody else has shared. */
const subjectsByKey = new Map<string, SummarySubject>();

export function learnSummaryPageStoreData(zibId: string, subject: SummarySubject): string {
  const key = buildLearnSummaryPageKey(zibId, subject.section, subject.focusedTopics);
  subjectsByKey.set(key, subject);
  return key;
}

/** Nothing when the plan has no such section any more. */
export async function learnSummaryPageGetData(key: string): Promise<SummarySubject | undefined> {
  const zibId = parseLearnSummaryPageKey(key)?.zibId ?? "";
  const sections = await learnPdfPageGetSectionsInOrder(zibId);
  const chapters = (await learnPdfPageGetState(zibId))?.chapters ?? [];
  return findSummarySubject(sections ?? [], chapters, key) ?? subjectsByKey.get(key);
}

function findSummarySubject(
  sections: readonly LearnPdfSection[],
  chapters: readonly LearnPdfChapter[],
  key: string,
): SummarySubject | undefined {
  const parsed = parseLearnSummaryPageKey(key);
  if (!parsed) return undefined;
  const { startWordOffset, wholeLectureSectionId, focusedTopics } = parsed;
  const headings = parsed.includedH1Sections.join();
  const section = wholeLectureSectionId
    ? buildWholeScopeSection(wholeLectureSectionId, sections, chapters)
    : sections.find(
        ({ sectionId, includedH1Sections }) =>
          includedH1Sections.join() === headings && startWordOffsetOfSection(sectionId) === startWordOffset,
      );
  if (!section) return undefined;
  const chosen = parsed.focusedTopicHeaderIndices.flatMap((index) => section.headers[index] ?? []);
  return { section, focusedTopics: chosen.length > 0 ? chosen : focusedTopics };
}
