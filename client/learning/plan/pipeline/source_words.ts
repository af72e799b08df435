/**
 * The words of a source, counted from its beginning: plans say by that count how far they go. Marks of pages are no words.
 * Languages without blanks between words count two signs as one.
 */
const WITHOUT_BLANKS = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}`;
const WORD = new RegExp(String.raw`[${WITHOUT_BLANKS}]{1,2}|[^\s${WITHOUT_BLANKS}]+`, "gu");

const countLearnPdfWords = (text: string): number => text.match(WORD)?.length ?? 0;

interface Part {
  /** Nothing in a source without pages, which has a part for each paragraph. */
  page?: number;
  text: string;
  start: number;
  end: number;
}

export class SourceWords {
  readonly parts: readonly Part[];
  readonly count: number;

  /** With a line "PAGE 3:" above each page, where there are any. Or its paragraphs, which may have several rows. */
  constructor(source: string | readonly string[]) {
    const pages = typeof source === "string" ? source.split(/^PAGE (\d+):\s*$/m) : [];
    const isPaged = pages.length > 1;
    const texts = isPaged
      ? pages.flatMap((content, i) =>
          i > 0 && i % 2 === 0 ? [{ page: Number(pages[i - 1]), text: content.trim() }] : [],
        )
      : (typeof source === "string" ? source.split(/\n+/) : source).map((paragraph) => ({
          page: undefined,
          text: paragraph.trim(),
        }));
    let count = 0;
    this.parts = texts
      .filter((part) => part.text)
      .map((part) => ({ ...part, start: count, end: (count += countLearnPdfWords(part.text)) }));
    this.count = count;
  }

  /** As prompts read it, with the marks of its pages. */
  textBetween(from: number, to: number): string {
    const pieces = this.parts.flatMap((part) => {
      if (part.end <= from || part.start >= to) return [];
      const text = cut(part.text, from - part.start, to - part.start);
      return part.page === undefined ? text : `PAGE ${part.page}:\n\n${text}`;
    });
    return pieces.join(this.parts[0]?.page === undefined ? "\n" : "\n\n");
  }

  pagesBetween(from: number, to: number): number[] {
    return this.parts.flatMap(({ page, start, end }) => (page !== undefined && end > from && start < to ? [page] : []));
  }

  /** Where a piece of so many words ends: behind a page, unless one page alone is longer. */
  endOfPiece(from: number, mostWords: number, limit = this.count): number {
    const most = Math.min(from + mostWords, limit);
    if (most >= limit) return limit;
    const end = this.parts.findLast((part) => part.end <= most)?.end ?? 0;
    return end > from ? end : most;
  }

  /** Of the page or paragraph in which the word stands. */
  endOfPart(word: number): number {
    return this.parts.find(({ end }) => end >= word)?.end ?? this.count;
  }

  /** The first page that is not before it. */
  startOfPage(page: number): number {
    return this.parts.find((part) => (part.page ?? 0) >= page)?.start ?? this.count;
  }
}

function cut(text: string, from: number, to: number): string {
  const words = [...text.matchAll(WORD)];
  const start = from <= 0 ? 0 : (words[from]?.index ?? text.length);
  const end = to >= words.length ? text.length : words[to]!.index;
  return text.slice(start, end).trim();
}
