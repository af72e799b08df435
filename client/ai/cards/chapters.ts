import { translate } from "#client/runtime/translate.ts";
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
  const toSection = ({ title, pages, children = [] }: Chapter): CardSection => {
    const text = () => pages.map((page) => texts[page - 1] ?? "").join("\n");
    if (pages.length <= MOST_PAGES) return { title, text: text() };
    const parts = children.length > 1 ? children : blocksOf(pages);
    return { title, text: "", children: withText(parts.map(toSection)) };
  };
  const all = texts.map((_, i) => i + 1);
  return withText((chapters.length > 0 ? chapters : blocksOf(all)).map(toSection));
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
