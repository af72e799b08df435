/** What a bullet says about pages: "PAGES 3, 4-6 and 9", or "p. 12" behind one of the words. */
export interface PageReference {
  pageNumbers: number[];
  /** What else the text says. */
  content: string | undefined;
}

/** As a model writes them, also with a first letter from another alphabet. */
const words = "(?:PAGES|ПAGES|PAGINAS|PÁGINAS)";
const number = String.raw`(?:p{1,2}\.?\s*)?\d{1,7}`;
const range = String.raw`${number}(?:\s*[-–—]\s*${number})?`;
const listed = String.raw`${range}(?:\s*(?:,|;|&|\band\b|,\s*and\b)\s*${range})*`;
const reference = new RegExp(
  String.raw`[[(]?\s*(?<![\p{L}\p{N}])${words}(?![\p{L}\p{N}])\s*[:=]?\s*[[(]?\s*(${listed})(?![\p{L}\p{N}])\s*[\])]?`,
  "iu",
);
const MOST_OF_A_RANGE = 10_000;

export function readPageReference(text: string): PageReference | undefined {
  const match = reference.exec(text);
  if (!match) return undefined;
  const pageNumbers = pagesIn(match[1]!);
  if (pageNumbers.length === 0) return undefined;
  const rest = `${text.slice(0, match.index)} ${text.slice(match.index + match[0].length)}`;
  const isOnlyMarks = !/[\p{L}\p{N}]/u.test(rest.replace(/\band\b/gi, ""));
  return {
    pageNumbers,
    content: isOnlyMarks
      ? undefined
      : rest
          .replace(/\s+/g, " ")
          .replace(/ (?=[.,;:!?])/g, "")
          .trim(),
  };
}

function pagesIn(list: string): number[] {
  const pages = new Set<number>();
  for (const [, first, last] of list.matchAll(/(\d+)(?:\s*[-–—]\s*(?:p{1,2}\.?\s*)?(\d+))?/gi)) {
    const from = Number(first);
    const to = last === undefined ? from : Number(last);
    if (to - from >= MOST_OF_A_RANGE) continue;
    for (let page = from; page <= to; page++) if (page > 0) pages.add(page);
  }
  return [...pages];
}
