import type { InteractiveLearnLesson, LessonSlide } from "#client/records/lessons/lesson.ts";
import type { AddedLessonSlide, LessonProgress } from "#client/records/lessons/lesson_zib.ts";
import {
  getCompletionKey,
  getLessonSlideKey,
  getPracticeSlideKey,
  isPracticeSlide,
} from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";

const slideOf = ({ id: blockId, title, markdown }: AddedLessonSlide): LessonSlide => ({
  kind: "inline-card",
  blockId,
  title,
  markdown,
});

/** With what the tutor has added. Of several behind one slide the last comes first. */
export function withAddedSlides(
  slides: readonly LessonSlide[],
  added: readonly AddedLessonSlide[],
): readonly LessonSlide[] {
  if (added.length === 0) return slides;
  const lastFirst = added.toSorted((a, b) => b.madeAt - a.madeAt);
  const withFollowing = (slide: LessonSlide): LessonSlide[] => {
    const following = lastFirst.filter(({ behind }) => behind === getLessonSlideKey(slide));
    return [slide, ...following.flatMap((each) => withFollowing({ ...slideOf(each), section: slide.section }))];
  };
  return slides.flatMap(withFollowing);
}

/** A slide to add behind that place, and where it will stand: the end stays the end, and a recap comes after all that was taught. */
export function makeAddedSlide(
  slides: readonly LessonSlide[],
  place: number,
  content: Pick<AddedLessonSlide, "id" | "title" | "markdown" | "madeAt">,
): { added: AddedLessonSlide; key: string; index: number } {
  const last = slides.findLastIndex(
    ({ kind }, i) => i <= place && kind !== "lesson-complete" && kind !== "pdf-coverage",
  );
  const before = Math.max(0, last);
  const added = { ...content, behind: getLessonSlideKey(slides[before]) };
  return { added, key: getLessonSlideKey(slideOf(added)), index: before + 1 };
}

/** The slides in their order. What somebody skips is not asked for in their own words either. */
export function buildLessonSlides(
  lesson: Pick<InteractiveLearnLesson, "slides">,
  { skippedIds }: { skippedIds: ReadonlySet<string> },
): { slides: readonly LessonSlide[] } {
  const skippedBlocks = new Set(
    lesson.slides.filter((slide) => skippedIds.has(getLessonSlideKey(slide))).map(({ blockId }) => blockId),
  );
  const slides = lesson.slides.map((slide) => {
    const points = slide.repeatBackData?.points ?? [];
    const kept = points.filter(({ blockId }) => !blockId || !skippedBlocks.has(blockId));
    return kept.length === points.length ? slide : { ...slide, repeatBackData: { points: kept } };
  });
  return { slides };
}

/** Behind the last slide of each of these sections: which pages of the PDF were taught. */
export function insertPdfCoverageSlides(
  slides: readonly LessonSlide[],
  sectionsToRecap: readonly number[],
): readonly LessonSlide[] {
  return slides.flatMap((slide, index) => {
    const section = getSlideCoverageSection(slide);
    const isLast = !slides.slice(index + 1).some((later) => getSlideCoverageSection(later) === section);
    if (section === undefined || !isLast || !sectionsToRecap.includes(section)) return [slide];
    const recap: LessonSlide = {
      kind: "pdf-coverage",
      title: translate("Pages you learned in your PDF"),
      markdown: "",
      blockId: `pdf-coverage:${section}`,
      section: slide.section,
      pdfCoverageSection: section,
    };
    return [slide, recap];
  });
}

/** The section that the slide teaches, where it is one with an end of its own. */
export function getSlideCoverageSection({ kind, section }: LessonSlide): number | undefined {
  return kind === "intro" || kind === "lesson-complete" || kind === "pdf-coverage" ? undefined : section;
}

/** Whether there is something to read on it. */
export const isTeaching = ({ kind, isPending }: LessonSlide): boolean => kind === "inline-card" && !isPending;

export const isLessonSlideSkippable = ({ kind }: LessonSlide): boolean =>
  !["intro", "lesson-complete", "pdf-coverage"].includes(kind);

export function isDoneOrSkipped(slide: LessonSlide, progress: LessonProgress): boolean {
  return (
    progress.skippedSlideIds.includes(getLessonSlideKey(slide)) ||
    progress.completedSlideKeys.includes(getCompletionKey(slide))
  );
}

export interface ResumePoint {
  resumeIndex: number;
  /** The first slide that still asks for something. */
  unfinishedIndex?: number;
}

/** Where the lesson goes on: behind the last finished exercise before the first open one, so that what leads up to that is read again. */
export function findLessonResumePoint(
  slides: readonly LessonSlide[],
  progress: LessonProgress,
  from: number,
): ResumePoint {
  let resumeIndex = from;
  for (let index = from; index < slides.length; index++) {
    const slide = slides[index];
    if (isOnRequest(slide) || !isPracticeSlide(slide)) continue;
    if (isDoneOrSkipped(slide, progress)) {
      resumeIndex = index + 1;
      continue;
    }
    while (resumeIndex > from && resumeIndex < index && isOnRequest(slides[resumeIndex])) resumeIndex++;
    return { resumeIndex, unfinishedIndex: index };
  }
  return { resumeIndex };
}

/** Slides that are there because somebody has asked for them stand in nobody's way. */
const isOnRequest = ({ kind, backgroundRefresher }: LessonSlide) =>
  kind !== "check" && backgroundRefresher !== undefined;

/** The slide that "Next" leads to; past the end there is none. */
export function nextIndex(slides: readonly LessonSlide[], progress: LessonProgress, index: number): number {
  if (slides[index]?.kind !== "intro") return index + 1;
  const { resumeIndex, unfinishedIndex } = findLessonResumePoint(slides, progress, index + 1);
  return unfinishedIndex === undefined ? index + 1 : resumeIndex;
}

/**
 * The progress after a slide was skipped or taken back. Where that changes what is to be said in one's own words, this and all reviews
 * are open again.
 */
export function withSkipped(
  lesson: Pick<InteractiveLearnLesson, "slides">,
  progress: LessonProgress,
  slideKey: string,
  skipped: boolean,
): LessonProgress {
  const slide = lesson.slides.find((each) => getLessonSlideKey(each) === slideKey);
  if (!slide || (skipped && !isLessonSlideSkippable(slide))) throw new Error(translate("This page cannot be skipped."));
  const before = new Set(progress.skippedSlideIds);
  const after = new Set(before);
  if (skipped) after.add(slideKey);
  else after.delete(slideKey);
  const old = buildLessonSlides(lesson, { skippedIds: before }).slides;
  const isRepeatBack = ({ kind }: LessonSlide) => kind === "repeat-back" || kind === "repeat-back-intro";
  const reopened = buildLessonSlides(lesson, { skippedIds: after }).slides.filter(
    (each, i) =>
      isRepeatBack(each) &&
      (getLessonSlideKey(each) === slideKey ||
        JSON.stringify(each.repeatBackData) !== JSON.stringify(old[i].repeatBackData)),
  );
  const reviews = reopened.length > 0 ? lesson.slides.filter(({ kind }) => kind === "inline-card-review") : [];
  const open = new Set([...reopened, ...reviews].map((each) => getPracticeSlideKey(getLessonSlideKey(each))));
  return {
    ...progress,
    skippedSlideIds: [...after],
    completedSlideKeys: progress.completedSlideKeys.filter((key) => !open.has(key)),
  };
}

export type SlideVisualStatus = "ready" | "writing" | "drawing" | "picture";

/** What a slide still waits for. Nothing counts as being made once the run has ended. */
export function getLessonSlideVisualStatus(
  slide: LessonSlide,
  figureRequestsByBlockId: InteractiveLearnLesson["figureRequestsByBlockId"],
  { showTextBeforeDiagrams = false, mainVisualsSettled = false } = {},
): SlideVisualStatus {
  const { kind, isPending, isStreaming, markdown, inlineCardData, confusionData, detailSourceId, blockId } = slide;
  if (kind === "check") return "ready";
  if (isPending || (isStreaming && (!showTextBeforeDiagrams || markdown === ""))) return "writing";
  const needsNoFigure =
    kind !== "inline-card" ||
    inlineCardData?.idea?.kind === "timeline" ||
    inlineCardData?.spans ||
    inlineCardData?.workedExampleVideo ||
    confusionData ||
    slide.svg;
  if (needsNoFigure) return "ready";
  if ((mainVisualsSettled && !detailSourceId) || (showTextBeforeDiagrams && markdown !== "")) return "ready";
  if (slide.svgPending) return "drawing";
  const request = figureRequestsByBlockId[blockId ?? ""];
  return !request || request.status === "pending" ? "picture" : "ready";
}

/** How many slides ahead a figure is wanted. */
const FIGURES_AHEAD = 2;

/**
 * The slides whose figures the student sees now or soon, by their blocks, and whether one of them is still to be drawn. A backend may draw
 * only what it is told of.
 */
export function getInlineCardFigureWindow(
  slides: readonly LessonSlide[],
  index: number,
  figureRequestsByBlockId: InteractiveLearnLesson["figureRequestsByBlockId"],
): { slideIds: readonly string[]; isMissing: boolean } {
  const isOpen = (slide: LessonSlide) =>
    ["drawing", "picture"].includes(getLessonSlideVisualStatus(slide, figureRequestsByBlockId));
  const hasFigure = (slide: LessonSlide) =>
    slide.kind === "inline-card" && slide.blockId !== undefined && (slide.svg !== undefined || isOpen(slide));
  const ahead = slides
    .slice(index + 1)
    .filter(hasFigure)
    .slice(0, FIGURES_AHEAD);
  const shown = [...slides.slice(index, index + 1).filter(hasFigure), ...ahead];
  return { slideIds: shown.flatMap(({ blockId }) => blockId ?? []), isMissing: shown.some(isOpen) };
}
