import { splitMark } from "../controller/citations.ts";

const MOST_QUOTES = 12;
const PAGE_LINE = /^PAGE \d+:$/;

/**
 * The sentences that share most words with a query, in their order, each below the line of its page. No model is asked: the one that
 * searches tries other words by itself.
 */
export function findQuotes(text: string, queries: readonly string[]): string {
  const wanted = queries.map((query) => new Set(wordsOf(query))).filter(({ size }) => size > 0);
  const segments = new Intl.Segmenter(undefined, { granularity: "sentence" });
  let page = "";
  const sentences = text.split("\n").flatMap((line) => {
    if (PAGE_LINE.test(line)) {
      page = line;
      return [];
    }
    const ownPage = page;
    const { words: ofLine, mark } = splitMark(line);
    return [...segments.segment(ofLine)].map(({ segment }) => {
      const words = new Set(wordsOf(segment));
      const shares = wanted.map((query) => [...query].filter((word) => words.has(word)).length / query.size);
      return { sentence: segment.trim() + mark, page: ownPage, share: Math.max(0, ...shares) };
    });
  });
  const best = sentences
    .filter(({ share }) => share >= 0.5)
    .toSorted((a, b) => b.share - a.share)
    .slice(0, MOST_QUOTES);
  let shownPage = "";
  return sentences
    .filter((each) => best.includes(each))
    .flatMap(({ sentence, page }) => {
      const isNewPage = page !== shownPage;
      shownPage = page;
      return isNewPage ? [page, sentence] : [sentence];
    })
    .join("\n");
}

const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
