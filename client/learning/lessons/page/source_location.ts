/*
 * Finds where a lesson section stands in a source without pages, words that place as a label and
 * takes the student there. locateSection chooses by the kind of source: timestamps matched against
 * the outline, headings, or the bullets of notes. It returns plain data, whose kind then decides
 * what the label says and how the jump is made.
 */
import { ofSourceKind } from "#client/model/documents/sources.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { SourceKind } from "#client/records/source_kinds.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { sourceOnScreen, sourceReading } from "../../needs.ts";
import { getLearnPdfOutlineBulletText } from "../../plan/outline/outline_lines.ts";
import { getFileTextForSourceFile } from "../../plan/source_text/source_text.ts";
import { allWordsOf, wordsOf } from "../../plan/source_text/words.ts";
import type { LessonSource } from "../run/lesson_source.ts";

/** Where a section stands in a source that has no pages. */
export type LessonSourceLocation =
  | { kind: "time"; startMs: number; endMs: number }
  | { kind: "heading"; heading: string; lastHeading?: string }
  | { kind: "notes"; firstBullet: string; bulletCount: number; zibId: string };

type Places = "pages" | "times" | "headings" | "notes";
/**
 * As a Record over SourceKind, this fails to compile when a new kind has no entry.
 */
const placesByKind: Readonly<Record<SourceKind, Places>> = {
  pdf: "pages",
  recording: "times",
  video: "times",
  link: "headings",
  sharedArticle: "notes",
  sharedOutline: "notes",
};

/** Nothing for a PDF, or when the place can't be told. */
export async function locateSection({ zib, section }: LessonSource): Promise<LessonSourceLocation | undefined> {
  const places = ofSourceKind(zib, placesByKind);
  if (places === "pages") return undefined;
  if (places === "times") {
    // findTimes knows moments only by their timestamps; in a text without them it finds nothing.
    const options = { htmlMode: "readable", includePageNumbers: false, includeAudioTimestamps: true } as const;
    return findTimes(await getFileTextForSourceFile(zib, options), section.outlineText);
  }
  const bullets = section.outlineText.flatMap((line) => getLearnPdfOutlineBulletText(line) ?? []);
  const [heading = section.title] = section.headers;
  if (places === "headings") {
    // Left out when it equals the first heading, so that a label never runs from a heading to
    // itself.
    const lastHeading = section.headers.at(-1);
    return { kind: "heading", heading, ...(lastHeading && lastHeading !== heading && { lastHeading }) };
  }
  // The jump leads to the first of the section's own zibs, or to the source itself when none is
  // listed.
  const [zibId = zib._id] = section.sourceZibIds ?? [];
  return bullets.length > 0
    ? { kind: "notes", firstBullet: bullets[0], bulletCount: bullets.length, zibId }
    : undefined;
}

/**
 * A line whose best moment shares fewer words is passed over, so one that yields a single word is
 * never placed.
 */
const LEAST_SHARED = 2;

/** When a recording speaks of an outline, by the moments that share most words with its lines. */
export function findTimes(transcript: string, outline: readonly string[]): LessonSourceLocation | undefined {
  // Each moment runs from its timestamp to the next one or the end of the text. Hours may be
  // missing: "[00:01:10]" and "1:10" both give 70,000 ms.
  const moments = [
    ...transcript.matchAll(/\[?\b(?:(\d{1,2}):)?(\d{1,2}):(\d{2})\b\]?([^[]*?)(?=\[?\b\d{1,2}:\d{2}|$)/gs),
  ].map(([, hours = "0", minutes, seconds, text]) => ({
    at: ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000,
    words: allWordsOf(text),
  }));
  const found = outline.flatMap((line) => {
    const sought = [...wordsOf(line)];
    const shared = moments.map(({ words }) => sought.filter((word) => words.has(word)).length);
    const most = Math.max(0, ...shared);
    // Of moments that share equally many words, the earliest counts.
    return most >= LEAST_SHARED ? [shared.indexOf(most)] : [];
  });
  if (found.length === 0) return undefined;
  const last = Math.max(...found);
  // The end is the start of the moment after the last match. If no moment follows, it is the start
  // of the match itself, so start and end can be equal.
  return {
    kind: "time",
    startMs: moments[Math.min(...found)].at,
    endMs: moments[last + 1]?.at ?? moments[last].at,
  };
}

export function getSourceLocationLabel(location: LessonSourceLocation): string {
  switch (location.kind) {
    case "time": {
      // Cut to whole seconds before they are compared, so that times within the same second show
      // as one and not as a range.
      const [start, end] = [location.startMs, location.endMs].map((ms) => minutesAndSeconds(Math.floor(ms / 1000)));
      return start === end ? start : `${start}–${end}`;
    }
    case "heading":
      return location.lastHeading ? `${location.heading} – ${location.lastHeading}` : location.heading;
    case "notes": {
      const { firstBullet, bulletCount: count } = location;
      return count > 1 ? translate("{{firstBullet}} · {{count, number}} bullets", { firstBullet, count }) : firstBullet;
    }
  }
}

/** Shows the place in the source itself. */
export async function jumpToSourceLocation({ zib }: LessonSource, location: LessonSourceLocation): Promise<void> {
  // A failed jump is reported and not thrown, so callers can't tell it from one that worked.
  try {
    if (location.kind === "time") {
      const { playFrom } = sourceReading();
      if (playFrom) await playFrom(zib, location.startMs);
      else await zib.zoomIntoZib();
    } else if (location.kind === "heading") {
      // Opened first, since the sentence is then sought on screen. Only the first heading is
      // shown, even where the label names two.
      await zib.zoomIntoZib();
      await sourceOnScreen().showSentence(zib, location.heading);
    } else await (await getZibCollection(zib.owner).findOneAsync(location.zibId))?.goToZib();
  } catch (error) {
    failures().report(error, "Source location jump failed");
  }
}
