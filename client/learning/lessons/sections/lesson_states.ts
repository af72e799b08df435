/*
 * Turns the lesson notes below a source into a map from section id to progress, then joins that
 * map with the sections' own flags to tell what is learnt and where to go on. Both functions work
 * only on what they are handed and write nothing, so one map can serve several calls. A section
 * without a lesson is absent from the map and counts as not started.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { getReadSlideKey } from "#client/records/lessons/slide_keys.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { readProgress } from "../saved/progress_entries.ts";

const {
  INTERACTIVE_LEARN_LESSON_CONTENT: CONTENT,
  INTERACTIVE_LEARN_LESSON_PROGRESS: PROGRESS,
  INTERACTIVE_LEARN_LESSON_SOURCE: SOURCE,
} = ZibFieldKeys;

/** How far somebody is in the lesson of a section. */
export interface SectionLessonState {
  hasLearned: boolean;
  /** Of its slides, from 0 to 100. */
  percent: number;
}

export type LessonStates = ReadonlyMap<string, SectionLessonState>;

/** By section, for those that have a lesson. `children` are those of the source. */
export function readPdfLessonState(children: readonly ZibObject[]): LessonStates {
  const states = new Map<string, SectionLessonState>();
  for (const child of children) {
    if (!child.hasPowerup(BuiltInPowerupCode.InteractiveLearnSectionLesson)) continue;
    const [sectionId, lesson] = [child[SOURCE]?.sectionId, child[CONTENT]];
    // The first note of a section that has a list of slides wins, in the order of `children`; a
    // second one is passed over.
    if (!sectionId || !Array.isArray(lesson?.slides) || states.has(sectionId)) continue;
    const { completedSlideKeys, ended } = readProgress(child[PROGRESS] ?? {}, lesson.generationId);
    const read = completedSlideKeys.filter((key) => key.startsWith(getReadSlideKey(""))).length;
    // 3 of 8 slides read give 38. The lower bound of 1 avoids dividing by zero for a lesson
    // without slides, and the cap holds when more keys are stored than the lesson has slides.
    const percent = Math.min(100, Math.round((100 * read) / Math.max(1, lesson.slides.length)));
    states.set(sectionId, { hasLearned: ended, percent: ended ? 100 : percent });
  }
  return states;
}

type SectionFacts = Pick<LearnPdfSection, "sectionId" | "progress">;

/**
 * Only an open section can be resumed, so `kind` must be checked before `resume` is read.
 */
export type SectionLearning<Section extends SectionFacts> =
  | { kind: "learned" }
  | { kind: "partly_learned"; learned: readonly Section[]; resume: Section; started: boolean }
  | { kind: "not_learned"; resume: Section; started: boolean };

/** Which sections are known, and with which one goes on: one that was begun comes first. */
export function summarizeSectionLearning<Section extends SectionFacts>(
  sections: readonly Section[],
  lessons: LessonStates,
  { countsQuiz = false } = {},
): SectionLearning<Section> {
  const isLearned = ({ progress, sectionId }: Section) =>
    lessons.get(sectionId)?.hasLearned || progress.hasLearned || (countsQuiz && progress.didQuiz);
  // The percentage is rounded, so 1 slide of 300 gives 0 and does not count as started.
  const isStarted = ({ sectionId }: Section) => (lessons.get(sectionId)?.percent ?? 0) > 0;
  const learned = sections.filter(isLearned);
  const open = sections.filter((section) => !isLearned(section));
  // Nothing is left to resume when all are learnt, and also when the list is empty: both give
  // "learned".
  const resume = open.find(isStarted) ?? open[0];
  if (!resume) return { kind: "learned" };
  const rest = { resume, started: isStarted(resume) };
  return learned.length > 0 ? { kind: "partly_learned", learned, ...rest } : { kind: "not_learned", ...rest };
}
