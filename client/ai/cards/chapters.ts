import { translate } from "#client/runtime/translate.ts";
import { escapeForRegExp } from "#client/runtime/values/texts.ts";
import type { CardSection } from "./card_run.ts";

/** A part of a text that has pages. */
export interface Chapter {
  title: string;
  /** From 1. */
  pages: readonly number[];
  children?: readonly Chapter[];
}

/** An entry of a table of contents. */
export interface ContentsEntry {
  title: string;
  page?: number;
  entries: readonly ContentsEntry[];
}

/** More at once, and a model forgets the middle. */
const MOST_PAGES = 8;

/** Parts of which people choose some. Each that has no further parts gets its cards in one go. */
export function sectionsOfPages(texts: readonly string[], chapters: readonly Chapter[]): CardSection[] {
  const partsOf = ({ pages, children = [] }: Chapter): readonly Chapter[] => {
    if (pages.length <= MOST_PAGES) return [];
    return children.length > 1 ? children : blocksOf(pages);
  };
  const all = texts.map((_, i) => i + 1);
  const whole = chapters.length > 0 ? chapters : blocksOf(all);
  const smallest: Part[] = [];
  /** `around`: the titles of the chapters that begin here, too. */
  const collect = (chapter: Chapter, around: readonly string[] = []): void => {
    const titles = [...around, chapter.title];
    const parts = partsOf(chapter);
    for (const [i, part] of parts.entries()) collect(part, i === 0 ? titles : []);
    if (parts.length === 0) smallest.push({ chapter, titles });
  };
  for (const chapter of whole) collect(chapter);
  const written = textsOfParts(texts, smallest);
  const toSection = (chapter: Chapter): CardSection => {
    const parts = partsOf(chapter);
    const { title } = chapter;
    return parts.length === 0
      ? { title, text: written.get(nameOf(chapter)) ?? "" }
      : { title, text: "", children: withText(parts.map(toSection)) };
  };
  return withText(whole.map(toSection));
}

interface Part {
  chapter: Chapter;
  titles: readonly string[];
}

const nameOf = ({ title, pages }: Chapter) => JSON.stringify([title, pages]);

/** Many a chapter begins in the middle of a page: what stands above its title belongs to the one before it. */
function textsOfParts(texts: readonly string[], parts: readonly Part[]): Map<string, string> {
  const cuts = parts.map(({ chapter, titles }, i) => {
    const [first = 0] = chapter.pages;
    const isNext = parts[i - 1]?.chapter.pages.at(-1) === first - 1;
    return isNext ? placeOfTitle(texts[first - 1] ?? "", titles) : 0;
  });
  return new Map(
    parts.map(({ chapter }, i) => {
      const pages = chapter.pages.map((page) => texts[page - 1] ?? "");
      pages[0] = pages[0]?.slice(cuts[i]) ?? "";
      const next = parts[i + 1]?.chapter.pages[0] ?? 0;
      const end = cuts[i + 1] ? [texts[next - 1]!.slice(0, cuts[i + 1]).trimEnd()] : [];
      return [nameOf(chapter), [...pages, ...end].join("\n")];
    }),
  );
}

/**
 * Where the first of the titles stands by itself: behind the end of a sentence or of a line, and with a new one behind it. The texts of pages
 * have no lines, and words that were parted there are joined.
 */
function placeOfTitle(text: string, titles: readonly string[]): number {
  const places = titles
    .flatMap((title) => title.split(" · "))
    .flatMap((title) => {
      const words = title.replace(/^[\s\d.]+/, "").match(/[^\s-]+/g);
      if (!words) return [];
      const written = words.map(escapeForRegExp).join("[\\s-]*");
      const found = text.matchAll(
        new RegExp(`(?<=^|\\n|[.!?…:)\\]"”»。！？]\\s+)(?:[\\d.]+\\s+)?${written}(?=\\s|$)`, "gi"),
      );
      const own = [...found].find(({ 0: all, index }) => !/^\s*\p{Ll}/u.test(text.slice(index + all.length)));
      return own ? own.index : [];
    });
  return places.length > 0 ? Math.min(...places) : 0;
}

/** Together with the pages that none of them has: by the others, or in blocks. In the order of their pages. */
export function withOtherPages(
  chapters: readonly Chapter[],
  others: readonly Chapter[],
  pageCount: number,
): readonly Chapter[] {
  const known = new Set(chapters.flatMap(({ pages }) => pages));
  const restOf = (all: readonly Chapter[]): Chapter[] =>
    all
      .map(({ title, pages, children = [] }) => ({
        ...{ title, pages: pages.filter((page) => !known.has(page)) },
        children: restOf(children),
      }))
      .filter(({ pages }) => pages.length > 0);
  const runs: number[][] = [];
  for (let page = 1; page <= pageCount; page++) {
    if (known.has(page)) continue;
    if (runs.at(-1)?.at(-1) === page - 1) runs.at(-1)!.push(page);
    else runs.push([page]);
  }
  const rest = others.length > 0 ? restOf(others) : runs.flatMap(blocksOf);
  return [...chapters, ...rest].sort((one, other) => one.pages[0]! - other.pages[0]!);
}

const withText = (sections: readonly CardSection[]): CardSection[] =>
  sections.filter(({ text, children }) => text.trim() !== "" || children?.length);

function blocksOf(pages: readonly number[]): Chapter[] {
  const blocks = Array.from({ length: Math.ceil(pages.length / MOST_PAGES) }, (_, i) =>
    pages.slice(i * MOST_PAGES, (i + 1) * MOST_PAGES),
  );
  return blocks.map((block) => {
    const [first, last] = [block[0]!, block.at(-1)!];
    const title =
      first === last
        ? translate("Page {{pageNumber, number}}", { pageNumber: first })
        : translate("Pages {{first, number}} to {{last, number}}", { first, last });
    return { title, pages: block };
  });
}

/** Each chapter goes on to the page before the next one. What stands before the first is one too. */
export function chaptersOfContents(contents: readonly ContentsEntry[], pageCount: number): Chapter[] {
  // Often the name of the book holds all chapters together.
  const [only, ...others] = contents;
  if (only && others.length === 0 && only.entries.length > 0) return chaptersOfContents(only.entries, pageCount);
  return chaptersBetween(contents, 1, pageCount);
}

function chaptersBetween(contents: readonly ContentsEntry[], first: number, last: number): Chapter[] {
  const begun: { titles: string[]; page: number; entries: ContentsEntry[] }[] = [];
  for (const { title, page: own, entries } of contents) {
    const page = own ?? entries.find((entry) => entry.page)?.page;
    const before = begun.at(-1);
    // Entries that lead nowhere or back, such as those to an index, have no pages of their own.
    if (!page || page > last || page < (before?.page ?? first)) continue;
    if (before?.page === page) {
      before.titles.push(title);
      before.entries.push(...entries);
    } else begun.push({ titles: [title], page, entries: [...entries] });
  }
  if (begun.length > 0 && begun[0]!.page > first) {
    begun.unshift({ titles: [translate("(Introduction)")], page: first, entries: [] });
  }
  return begun.map(({ titles, page, entries }, i) => {
    const end = (begun[i + 1]?.page ?? last + 1) - 1;
    const pages = Array.from({ length: end - page + 1 }, (_, n) => page + n);
    return { title: titles.join(" · "), pages, children: chaptersBetween(entries, page, end) };
  });
}
