/** Words with less say little about what somebody talks of. */
const WORD = /\p{L}{4,}/gu;
/** In words that stand on one page alone. */
const COST_OF_NEXT_PAGE = 0.75;
const COST_OF_JUMP = 2.5;

/**
 * Which page of the slides was shown when each of these stretches was said, by the words that both have. Mostly a lecture stays on a
 * page or goes on to the next one. Nothing where too little speaks for any page.
 */
export function findShownPages(said: readonly string[], pages: readonly string[]): (number | undefined)[] {
  if (pages.length === 0) return said.map(() => undefined);
  const pagesByWord = new Map<string, number[]>();
  for (const [page, text] of pages.entries()) {
    for (const word of wordsOf(text)) pagesByWord.set(word, [...(pagesByWord.get(word) ?? []), page]);
  }
  /** From 1 for one that stands on a single page to 0 for one that stands on all. */
  const weightOf = (numPages: number) => (pages.length > 1 ? 1 - Math.log(numPages) / Math.log(pages.length) : 1);
  // Of the best way to each page so far: what speaks for it, and the page before, by stretch.
  let sums = pages.map(() => 0);
  const steps = said.map((text) => {
    const scores = pages.map(() => 0);
    for (const word of wordsOf(text)) {
      const found = pagesByWord.get(word) ?? [];
      for (const page of found) scores[page]! += weightOf(found.length);
    }
    const best = sums.indexOf(Math.max(...sums));
    const from = pages.map((_, page) => {
      const ways = [
        { page, sum: sums[page]! },
        { page: page - 1, sum: (sums[page - 1] ?? Number.NEGATIVE_INFINITY) - COST_OF_NEXT_PAGE },
        { page: best, sum: sums[best]! - COST_OF_JUMP },
      ];
      return ways.reduce((a, b) => (b.sum > a.sum ? b : a));
    });
    sums = from.map(({ sum }, page) => sum + scores[page]!);
    return { from, scores };
  });
  const way: number[] = [];
  let page = sums.indexOf(Math.max(...sums));
  for (const { from } of steps.toReversed()) {
    way.unshift(page);
    page = from[page]!.page;
  }
  let shown: number | undefined;
  return way.map((page, i) => {
    // Of a page that was only passed nobody has spoken.
    if (steps[i]!.scores[page]! > 0) shown = page;
    return shown;
  });
}

const wordsOf = (text: string): Set<string> => new Set(text.toLowerCase().match(WORD));
