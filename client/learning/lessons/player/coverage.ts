import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getSlideCoverageSection } from "./lesson_flow.ts";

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

/** Sections of the lesson that teach from pages. */
export function sectionsToRecap(slides: readonly LessonSlide[]): number[] {
  const taught = slides.filter(({ sourcePageNumbers = [] }) => sourcePageNumbers.length > 0);
  return [...new Set(taught.flatMap((slide) => getSlideCoverageSection(slide) ?? []))];
}
