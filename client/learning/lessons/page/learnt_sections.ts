import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { coursesOfSources } from "../../needs.ts";
import { type LessonSource, loadSections } from "../run/lesson_source.ts";
import type { KnownSection } from "./lesson_topics.ts";

/** A section that the student has learnt before this lesson. */
export interface LearntSection extends KnownSection {
  source: LessonSource;
  /** Where it stands, as seen from the section of the lesson. */
  place: "earlier" | "later" | "other source";
}

/** In this source, and in the other files of its course. Private ones tell nothing about others. */
export async function findLearntSections(source: LessonSource): Promise<LearntSection[]> {
  const { section, sections, zib } = source;
  const files = Tracker.nonreactive(() => coursesOfSources().courseOf(zib)?.files ?? []);
  const others = await Promise.all(
    files
      .filter((file) => file._id !== zib._id && !isAnyPrivate([file]))
      .map(async (file) => {
        const found = await loadSections(file).catch((error) => {
          failures().report(error, "Reading what was learnt elsewhere failed");
          return [];
        });
        return found.map((each) => ({ zib: file, section: each, sections: found }));
      }),
  );
  return [...sections.map((each) => ({ zib, section: each, sections })), ...others.flat()]
    .filter((each) => each.section !== section && each.section.progress.hasLearned)
    .map((each) => {
      const { outlineText, sectionId, title } = each.section;
      const isBefore = sections.indexOf(each.section) < sections.indexOf(section);
      const place = each.zib !== zib ? "other source" : isBefore ? "earlier" : "later";
      return { sectionId, title, outlineText, source: each, place };
    });
}
