/*
 * Splits a long source into chapters given as word ranges, with a model doing the reading and this
 * code checking its replies. A first prompt describes the chapter structure, and a second one
 * lists the entries, from the bookmarks if there are some, else from the text around the printed
 * contents. Entries are brought to ascending pages of the file before they become word offsets.
 * Translating the titles is a separate step that adds display titles beside the original ones.
 */
import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfChapter } from "#client/records/learning_source.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { PdfBookmark } from "../../needs.ts";
import { runLearningPrompt } from "./learning_prompt.ts";
import type { SourceWords } from "./source_words.ts";

/** Where the chapters of a long source begin: by its bookmarks, else by the table of contents that is printed in it. */

export interface ChapterSource {
  source: ZibObject;
  text: string;
  words: SourceWords;
  pageCount: number;
  bookmarks: readonly PdfBookmark[];
  producer?: string;
  /** How pages are numbered in print. */
  pageLabels?: readonly string[];
  dontReadCache?: boolean;
}

interface ChapterEntry {
  title: string;
  partTitle?: string;
  /**
   * A page of the file, counted from 1, while ContentsEntry holds the number in print.
   */
  startPage: number;
}

/**
 * Character offsets into the text, the end exclusive.
 */
interface Window {
  start: number;
  end: number;
}

const BEFORE_CONTENTS = 2000;
const AFTER_CONTENTS = 1000;
const SHORTEST_WINDOW = 20_000;

/** Chapters of which at least two have a text. */
export async function findChapters(given: ChapterSource): Promise<LearnPdfChapter[]> {
  // Empty without bookmarks, and that decides twice: the first prompt then gets no outline, and
  // the entries are read from the text.
  const outline = serializeBookmarks(given.bookmarks);
  const contents = findTableOfContents(given.text);
  const { source, dontReadCache } = given;
  const { output } = await runLearningPrompt(source, {
    promptName: "detect_chapters",
    promptVersion: 2,
    args: {
      ...(outline && { outline, outlineRootTitle: rootTitleOf(given.bookmarks) }),
      text: windowAround(given.text, contents, { most: 40_000, mostWithout: 40_000 }),
      pageCount: given.pageCount,
      producer: given.producer,
      title: sharedName(source),
    },
    dontReadCache,
  });
  const chapterStructure = parsePartialJson(output);
  // Only an object can guide the second prompt, so for anything else that prompt isn't run and the
  // source has no chapters.
  if (!chapterStructure || typeof chapterStructure !== "object" || Array.isArray(chapterStructure)) return [];
  if (outline) {
    const entries = await runLearningPrompt(source, {
      promptName: "extract_chapters",
      promptVersion: 2,
      args: { outline, chapterStructure },
      dontReadCache,
    });
    return toChapters(readBookmarkEntries(entries.output), given.words);
  }
  const entries = await runLearningPrompt(source, {
    promptName: "extract_chapters_from_text",
    promptVersion: 3,
    args: { text: windowAround(given.text, contents, { most: 80_000, mostWithout: 70_000 }), chapterStructure },
    dontReadCache,
  });
  return toChapters(withPages(readContentsEntries(entries.output), given), given.words);
}

/** The part of a long text in which its table of contents stands, else its beginning. */
export function windowAround(
  text: string,
  contents: Window | undefined,
  { most, mostWithout }: { most: number; mostWithout: number },
): string {
  if (!contents) return text.slice(0, mostWithout);
  const from = Math.max(0, contents.start - BEFORE_CONTENTS);
  // With contents from 5,000 to 9,000 and most at 40,000, the window starts at 3,000. Its end
  // would be 10,000, but the shortest window moves it to 23,000. Long contents are cut at from +
  // most.
  return text.slice(from, Math.min(from + most, Math.max(from + SHORTEST_WINDOW, contents.end + AFTER_CONTENTS)));
}

/** Lines such as "Membranes ..... 98", several behind each other. */
function findTableOfContents(text: string): Window | undefined {
  const heading = /\b(?:table of contents|contents|inhalt(?:sverzeichnis)?|sommaire|índice|indice)\b/i.exec(
    text.slice(0, 200_000),
  );
  if (!heading) return undefined;
  // Looks for four or more dots, each with at most one space behind it, and then a number. The
  // last match within 60,000 characters of the heading ends the window.
  const entries = [...text.slice(heading.index, heading.index + 60_000).matchAll(/(?:\.\s?){4,}\s*\d+/g)];
  const last = entries.at(-1);
  // The match counts from the heading, so the heading's own offset is added. Without a match there
  // is no window, and windowAround takes the beginning of the text.
  return last && { start: heading.index, end: heading.index + last.index + last[0].length };
}

function entriesOf(output: string): Record<string, unknown>[] {
  const { entries } = (parsePartialJson(output) ?? {}) as { entries?: unknown };
  if (!Array.isArray(entries)) return [];
  // An entry without a title is dropped here, so the readers below can rely on one.
  return entries.filter((entry) => entry && typeof entry === "object" && textOf(entry.title));
}

const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const pageOf = (value: unknown) => (Number.isInteger(value) && (value as number) >= 1 ? (value as number) : undefined);

/** Their pages never go back. */
export function readBookmarkEntries(output: string): ChapterEntry[] {
  const read: ChapterEntry[] = [];
  for (const entry of entriesOf(output)) {
    const [title, startPage, last] = [textOf(entry.title), pageOf(entry.startPage), read.at(-1)];
    // Of the pages 3, 9, 7, 12 the 7 is dropped. Equal pages pass: two titles may start on one
    // page, and toChapters then leaves out the first, whose range is empty.
    if (!startPage || startPage < (last?.startPage ?? 0)) continue;
    if (last?.startPage === startPage && last.title === title) continue;
    read.push({ title, startPage, partTitle: textOf(entry.partTitle) || undefined });
  }
  return read;
}

export interface ContentsEntry {
  title: string;
  partTitle?: string;
  /** As it stands on the page. */
  printedStartPage?: number;
}

/**
 * Unlike a bookmark entry, one whose page is missing or goes back stays in the list without its
 * number, because withPages can still look for its title. Of 1, 15, 9, 30 the 9 is cleared, and 30
 * is compared with 15.
 */
export function readContentsEntries(output: string): ContentsEntry[] {
  let last = 0;
  return entriesOf(output).map((entry) => {
    const page = pageOf(entry.printedStartPage);
    const isKept = page !== undefined && page >= last;
    if (isKept) last = page;
    return {
      title: textOf(entry.title),
      partTitle: textOf(entry.partTitle) || undefined,
      printedStartPage: isKept ? page : undefined,
    };
  });
}

/**
 * Printed numbers and those of the file differ by the pages before the first chapter. The file may say by how much; else the
 * first chapter whose title stands at the top of a page does.
 */
function withPages(entries: readonly ContentsEntry[], { words, pageLabels }: ChapterSource): ChapterEntry[] {
  // Only the first 200 characters of a page count, so that a mention further down isn't taken for
  // the heading. Parts without a page count as 0 and never match.
  const pageWithTitle = ({ title }: ContentsEntry, from: number) =>
    words.parts.find(
      ({ page = 0, text }) => page > from && text.slice(0, 200).toLowerCase().includes(title.toLowerCase()),
    )?.page;
  const labelled = (printed: number) => {
    // Labels are in page order from index 0: if "1" stands at index 12, it is page 13 of the file.
    const index = pageLabels?.indexOf(String(printed)) ?? -1;
    return index < 0 ? undefined : index + 1;
  };
  let shift: number | undefined;
  for (const entry of entries) {
    // The search starts at the page with the printed number itself, so the shift can't be
    // negative. A chapter printed as page 1 and found on page 13 gives 12, and one printed as 40
    // then starts on page 52.
    const found = entry.printedStartPage === undefined ? undefined : pageWithTitle(entry, entry.printedStartPage - 1);
    if (found === undefined) continue;
    shift = found - entry.printedStartPage!;
    break;
  }
  let last = 0;
  return entries.flatMap((entry) => {
    const { title, partTitle, printedStartPage: printed } = entry;
    // A label of the file goes before the shift. An entry without a number is searched for behind
    // the last accepted start, and is dropped if its title isn't found.
    const startPage =
      printed === undefined ? pageWithTitle(entry, last) : (labelled(printed) ?? printed + (shift ?? 0));
    if (startPage === undefined || startPage < last) return [];
    last = startPage;
    return { title, partTitle, startPage };
  });
}

/**
 * A chapter ends where the next entry begins, the last one at the end of the words. Ends are set
 * before empty ranges are filtered out and indexes after, so the indexes run from 0 without holes.
 * A single chapter would divide nothing, so it counts as none.
 */
function toChapters(entries: readonly ChapterEntry[], words: SourceWords): LearnPdfChapter[] {
  const chapters = entries
    .map((entry, index) => ({
      title: entry.title,
      partTitle: entry.partTitle,
      startWordOffset: words.startOfPage(entry.startPage),
      endWordOffset: entries[index + 1] ? words.startOfPage(entries[index + 1]!.startPage) : words.count,
    }))
    .filter(({ startWordOffset, endWordOffset }) => endWordOffset > startWordOffset);
  return chapters.length < 2 ? [] : chapters.map((chapter, chapterIndex) => ({ ...chapter, chapterIndex }));
}

function serializeBookmarks(bookmarks: readonly PdfBookmark[], depth = 0): string {
  // Each level is indented by two more spaces, as in "  - Membranes (page 98)", which keeps the
  // nesting readable in plain text.
  return bookmarks
    .flatMap(({ title, page, entries }) => [
      `${"  ".repeat(depth)}- ${title}${page === undefined ? "" : ` (page ${page})`}`,
      ...(entries.length > 0 ? [serializeBookmarks(entries, depth + 1)] : []),
    ])
    .join("\n");
}

/** Some files have everything below one entry. */
function rootTitleOf(bookmarks: readonly PdfBookmark[]): string | undefined {
  const titles: string[] = [];
  // Goes down as long as a level has a single entry with others below it, and stops at the first
  // level that branches or has no children.
  for (let level = bookmarks; level.length === 1 && level[0]!.entries.length > 0; level = level[0]!.entries) {
    titles.push(level[0]!.title);
  }
  return titles.join(" > ") || undefined;
}

/** In the language of the person, where that is another one. Without an answer they stay as they are. */
export async function localizeChapterTitles(
  source: ZibObject,
  chapters: readonly LearnPdfChapter[],
  detectedLanguage: string | undefined,
): Promise<readonly LearnPdfChapter[]> {
  const wanted = Tracker.nonreactive(getAiGenerationLanguage);
  // Each title is sent once, however many chapters share a part. Blank ones are removed before
  // numbering, since the numbers in the reply are indexes into this list.
  const titles = [...new Set(chapters.flatMap(({ partTitle, title }) => [partTitle ?? "", title]))].filter(Boolean);
  if (titles.length === 0 || !wanted || wanted === detectedLanguage) return chapters;
  try {
    const { output } = await runLearningPrompt(source, {
      promptName: "localize_chapter_titles",
      promptVersion: 2,
      args: {
        titles: titles.map((title, index) => `${index}\t${title}`).join("\n"),
        target_language: AiLanguages.find(({ iso }) => iso === wanted)?.name ?? wanted,
      },
    });
    // A line "2", tab, "Membranes" belongs to the third title sent. Lines of another form are
    // ignored.
    const localized = new Map(
      [...output.matchAll(/^(\d+)\t(.+)$/gm)].map(([, index, title]) => [titles[Number(index)], title!.trim()]),
    );
    if (localized.size < titles.length) {
      reportErrorToSentry(
        "localize_chapter_titles output was missing titles; keeping the originals for those chapters",
        {
          extra: { expectedCount: titles.length, foundCount: localized.size },
        },
      );
    }
    // The original titles stay untouched. A title missing from the reply gets an undefined display
    // title.
    return chapters.map((chapter) => ({
      ...chapter,
      displayTitle: localized.get(chapter.title),
      partDisplayTitle: localized.get(chapter.partTitle ?? ""),
    }));
  } catch {
    // Translation is optional, so a failed call doesn't cost the chapters already found.
    return chapters;
  }
}
