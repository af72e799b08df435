import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { allWordsOf, wordsOf } from "../../plan/source_text/words.ts";
import type { PageItem } from "../page/page_items.ts";
import { fieldsOfCard } from "../slides/card_fields.ts";
import { getSlideCoverageSection, isTeaching } from "./lesson_flow.ts";

/** Pages that stand together in the recap of a section. */
export interface PageRun {
  pages: readonly number[];
  taught: boolean;
  /** Its pages show one thing growing. */
  build: boolean;
}

/** Taught pages stand alone, unless they build on each other; others of one kind are one run. */
export function groupCoveragePages(
  pages: readonly number[],
  taughtPages: ReadonlySet<number>,
  kindOf: (page: number) => string,
  buildGroups: readonly (readonly number[])[],
): PageRun[] {
  const runs: { pages: number[]; taught: boolean; build: boolean }[] = [];
  for (const page of pages) {
    const run = runs.at(-1);
    const before = run?.pages.at(-1);
    const taught = taughtPages.has(page);
    const isNext = before !== undefined && page === before + 1;
    if (run && isNext && buildGroups.some((group) => group.includes(before) && group.includes(page))) {
      run.pages.push(page);
      run.taught ||= taught;
      run.build = true;
    } else if (!run || taught || run.taught || run.build || !isNext || kindOf(before!) !== kindOf(page)) {
      runs.push({ pages: [page], taught, build: false });
    } else run.pages.push(page);
  }
  return runs;
}

/**
 * The pages that the recap of a part shows, of all that the lesson is about. A page that no part has taught belongs to the one before it,
 * so that each is to be seen once.
 */
export function pagesOfPart(
  part: number,
  pages: readonly number[],
  taughtByPart: ReadonlyMap<number, ReadonlySet<number>>,
): number[] {
  const taught = taughtByPart.get(part) ?? new Set();
  const all = [...new Set([...pages, ...taught])].sort((a, b) => a - b);
  const begins = [...taughtByPart].map(([each, own]) => ({ each, first: Math.min(...own) }));
  const inOrder = begins.sort((a, b) => a.first - b.first);
  return all.filter((page) => {
    if ([...taughtByPart.values()].some((own) => own.has(page))) return taught.has(page);
    return (inOrder.findLast(({ first }) => first <= page) ?? inOrder[0])?.each === part;
  });
}

/** By the parts of the lesson that teach from pages: which. */
export function taughtPagesByPart(slides: readonly LessonSlide[]): Map<number, Set<number>> {
  const found = new Map<number, Set<number>>();
  for (const slide of slides) {
    const part = getSlideCoverageSection(slide);
    if (part === undefined || !teachesFromPages.has(slide.kind) || !slide.sourcePageNumbers?.length) continue;
    found.set(part, new Set([...(found.get(part) ?? []), ...slide.sourcePageNumbers]));
  }
  return found;
}

export const teachesFromPages = new Set<LessonSlide["kind"]>([
  "background-knowledge",
  "inline-card",
  "image-occlusion",
]);

/** One point of a page, and the slides that have taught it. None: a gap. */
export interface CoveredItem extends PageItem {
  slideKeys: readonly string[];
}

/** So many of a point's words a slide must have said. */
const COVERS = 0.6;

/** By the words that they share: a model tells the pages of a slide, not the lines. */
export function coverPage(page: number, items: readonly PageItem[], slides: readonly LessonSlide[]): CoveredItem[] {
  const taught = slides
    .filter(({ kind, sourcePageNumbers = [] }) => kind !== "check" && sourcePageNumbers.includes(page))
    .map((slide) => ({ key: getLessonSlideKey(slide), words: allWordsOf(textOfSlide(slide)) }));
  return items.map((item) => {
    const sought = [...wordsOf(item.text)];
    const covers = ({ words }: (typeof taught)[number]) =>
      sought.length > 0 && sought.filter((word) => words.has(word)).length >= COVERS * sought.length;
    return { ...item, slideKeys: taught.filter(covers).map(({ key }) => key) };
  });
}

/** The place of the slide that has most words of a text. -1 where none has any. */
export function placeOfSlideAbout(text: string, slides: readonly LessonSlide[]): number {
  const sought = [...wordsOf(text)];
  const shared = slides.map((slide) => {
    const words = allWordsOf(textOfSlide(slide));
    return sought.filter((word) => words.has(word)).length;
  });
  const most = Math.max(0, ...shared);
  return most === 0 ? -1 : shared.indexOf(most);
}

/** Whether a text says much the same as one of the others. */
export function isAboutOneOf(text: string, others: readonly string[]): boolean {
  const sought = wordsOf(text);
  return others.some((other) => {
    const words = allWordsOf(other);
    const shared = [...sought].filter((word) => words.has(word)).length;
    return shared > 0 && 2 * shared >= Math.min(sought.size, wordsOf(other).size);
  });
}

/** Whether the student has left out the slide that teaches it. */
export function isTaughtBySkipped(
  text: string,
  slides: readonly LessonSlide[],
  skippedKeys: readonly string[],
): boolean {
  const teaching = slides.filter(isTeaching);
  const slide = teaching[placeOfSlideAbout(text, teaching)];
  return slide !== undefined && skippedKeys.includes(getLessonSlideKey(slide));
}

/** For each of the texts the slide that teaches it. */
export function slidesAbout(texts: readonly string[], slides: readonly LessonSlide[]): readonly LessonSlide[] {
  const teaching = slides.filter(isTeaching);
  const found = new Set(texts.map((text) => teaching[placeOfSlideAbout(text, teaching)]));
  return slides.filter((slide) => found.has(slide));
}

export function textOfSlide({ title, markdown, inlineCardData, occlusionFigure }: LessonSlide): string {
  const { prose, framing, after, structure } = inlineCardData ?? {};
  const items = structure?.items.flatMap(({ name, details }) => [name, details]) ?? [];
  const questions = fieldsOfCard(inlineCardData).flatMap(({ question, answer }) => [question, answer]);
  const labels = occlusionFigure?.labels.map(({ label }) => label) ?? [];
  return [title, markdown, prose, framing, after, ...items, ...questions, ...labels].join(" ");
}

/** Slides that were put into a PDF step by step: each page has all that the one before it had. */
export function buildGroupsOf(pages: readonly { page: number; items: readonly PageItem[] }[]): number[][] {
  const groups: number[][] = [];
  for (const [i, { page, items }] of pages.entries()) {
    const before = pages[i - 1];
    const isNext = before && before.page === page - 1 && before.items.length > 0 && items.length > before.items.length;
    if (isNext && before.items.every(({ text }, place) => items[place].text === text)) groups.at(-1)!.push(page);
    else groups.push([page]);
  }
  return groups.filter((group) => group.length > 1);
}

/** "3, 5–7" */
export function shortPageList(pages: readonly number[]): string {
  const runs: number[][] = [];
  for (const page of [...new Set(pages)].sort((a, b) => a - b)) {
    if (runs.at(-1)?.at(-1) === page - 1) runs.at(-1)!.push(page);
    else runs.push([page]);
  }
  return runs.map((run) => (run.length > 1 ? `${run[0]}–${run.at(-1)}` : String(run[0]))).join(", ");
}
