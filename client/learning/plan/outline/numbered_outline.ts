import {
  citationTextOf,
  extractPagesFromBulletLine,
  getHeaderLevel,
  getLearnPdfOutlineBulletText,
  isH1,
  isHeader,
  isPagesBulletLine,
  isPagesHeader,
  isSourceBulletLine,
  readBullet,
  readDashBullet,
  titleOfHeader,
} from "./outline_lines.ts";

/**
 * Outlines that a model wrote from a source: headings, and bullets below them. Others point into them by number. Two counts
 * are in use: prompts that cite count the bullets with a dash; the choice of what matters counts all that say something.
 * Neither counts lines that only name pages.
 */

/**
 * Some models list the pages below a heading "PAGES" of their own. As a line of the section above, they are counted by nobody: the
 * choice of what matters and the sections that are cut by it have to mean the same bullets.
 */
export function writePagesBlocksAsLines(outline: string): string {
  const written: string[] = [];
  let block: string[] | undefined;
  const closeBlock = () => {
    const pages = block?.join("; ").match(/\d+(?:\s*[-–—]\s*\d+)?/g);
    if (pages) written.push(`- PAGES ${pages.join(", ")}`);
    block = undefined;
  };
  for (const line of outline.split("\n")) {
    if (isHeader(line)) closeBlock();
    if (isPagesHeader(line)) block = [];
    else (block ?? written).push(line);
  }
  closeBlock();
  return written.join("\n");
}

export interface OutlineWithoutPages {
  outlineWithoutPages: string;
  rawH1Titles: string[];
  pageNumbersByRawH1Index: number[][];
}

/** Takes out the lines that name pages, and gives the pages to the heading above them. */
export function stripPagesBulletsFromOutline(outline: string): OutlineWithoutPages {
  const kept: string[] = [];
  const rawH1Titles: string[] = [];
  const pageNumbersByRawH1Index: number[][] = [];
  let isInPagesBlock = false;
  for (const line of outline.split("\n")) {
    if (isHeader(line)) {
      isInPagesBlock = isPagesHeader(line);
      if (isInPagesBlock) continue;
      if (isH1(line.trim())) {
        rawH1Titles.push(titleOfHeader(line));
        pageNumbersByRawH1Index.push([]);
      }
      kept.push(line);
      continue;
    }
    if (isInPagesBlock) continue;
    const { contentLine, pageNumbers, hasPages } = extractPagesFromBulletLine(line);
    if (!hasPages) {
      kept.push(line);
      continue;
    }
    const pages = pageNumbersByRawH1Index.at(-1);
    for (const page of pageNumbers) if (pages && !pages.includes(page)) pages.push(page);
    if (contentLine !== null) kept.push(contentLine);
  }
  return { outlineWithoutPages: kept.join("\n"), rawH1Titles, pageNumbersByRawH1Index };
}

const EXPLICIT_NUMBERS = /^\[\s*(\d+(?:\s*-\s*\d+)?(?:\s*,\s*\d+(?:\s*-\s*\d+)?)*)\s*\]/;
const MOST_OF_A_RANGE = 10_000;

const explicitNumbersOf = (line: string) =>
  isPagesBulletLine(line) ? undefined : EXPLICIT_NUMBERS.exec(readDashBullet(line)?.text.trim() ?? "")?.[1];

/** Of a bullet that begins with "[3, 5-7]". */
export function getLeadingOutlineBulletNumbers(line: string): number[] {
  const numbers = new Set<number>();
  for (const piece of explicitNumbersOf(line)?.split(",") ?? []) {
    const [from, to = from] = piece.split("-").map(Number) as [number, number?];
    if (from <= 0 || to - from >= MOST_OF_A_RANGE) continue;
    for (let number = from; number <= to; number++) numbers.add(number);
  }
  return [...numbers];
}

export const outlineHasExplicitLeadingBulletNumbers = (lines: readonly string[]): boolean =>
  lines.some((line) => explicitNumbersOf(line) !== undefined);

export function addSequentialBulletNumbersToOutline(outline: string): string {
  let count = 0;
  return mapLines(outline, (line) => {
    const bullet = readDashBullet(line);
    if (!bullet || isPagesBulletLine(line) || explicitNumbersOf(line) !== undefined) return line;
    return `${bullet.lead}[${++count}] ${bullet.text}`;
  });
}

/** What prompts receive that must cite bullets by number. */
export function buildNumberedOutlineForLinking(lines: readonly string[]): string {
  let count = 0;
  const numbered = lines.map((line) => {
    if (!readDashBullet(line)) return line.trim();
    const text = getLearnPdfOutlineBulletText(line);
    return text && !isPagesBulletLine(line) ? `${++count} ${text}` : "";
  });
  return numbered.filter((line) => line).join("\n");
}

/** Whether the choice of what matters counts the line. */
const isCounted = (line: string) =>
  getLearnPdfOutlineBulletText(line) !== null && !isPagesBulletLine(line) && !isSourceBulletLine(line);

export const countBulletsInOutline = (outline: string): number => outline.split("\n").filter(isCounted).length;

/** A text for each bullet that counts, with the lines that go on with it. */
export function extractBulletTextsForImportantInfoFilter(outline: string): string[] {
  const items: string[][] = [];
  let open: string[] | undefined;
  for (const line of outline.split("\n")) {
    if (!line.trim() || isHeader(line) || isSourceBulletLine(line)) open = undefined;
    else if (getLearnPdfOutlineBulletText(line) === null) open?.push(line.trim());
    else if (isPagesBulletLine(line)) open = undefined;
    else items.push((open = [getLearnPdfOutlineBulletText(line)!]));
  }
  return items.map((pieces) => pieces.join(" ").replace(/\s+/g, " ").trim());
}

/** Only the bullets of these numbers, with the headings above them. */
export const filterOutlineToImportantInfo = (outline: string, kept: ReadonlySet<number>): string =>
  filterOutline(outline, kept, false);

/** The same with the lines that name pages and sources of what is kept. */
export const filterOutlineToImportantInfoWithPages = (outline: string, kept: ReadonlySet<number>): string =>
  filterOutline(outline, kept, true);

function filterOutline(outline: string, kept: ReadonlySet<number>, withPages: boolean): string {
  const written: string[] = [];
  const headersByLevel = new Map<number, string>();
  let pagesLines: string[] = [];
  let count = 0;
  let isInKeptBullet = false;
  let hasKeptBullet = false;
  for (const line of outline.split("\n")) {
    if (isHeader(line)) {
      const level = getHeaderLevel(line.trim());
      for (const other of [...headersByLevel.keys()]) if (other >= level) headersByLevel.delete(other);
      headersByLevel.set(level, line.trim());
      if (level === 1) pagesLines = [];
      isInKeptBullet = hasKeptBullet = false;
    } else if (isCounted(line)) {
      isInKeptBullet = kept.has(++count);
      if (!isInKeptBullet) continue;
      const headers = [...headersByLevel].sort(([a], [b]) => a - b).map(([, header]) => header);
      written.push(...headers, ...pagesLines, line);
      headersByLevel.clear();
      pagesLines = [];
      hasKeptBullet = true;
    } else if (!line.trim()) {
      isInKeptBullet = false;
    } else if (isSourceBulletLine(line)) {
      if (withPages && hasKeptBullet) written.push(line);
      isInKeptBullet = false;
    } else if (isPagesBulletLine(line)) {
      if (withPages) (hasKeptBullet ? written : pagesLines).push(line);
      isInKeptBullet = false;
    } else if (isInKeptBullet) written.push(line);
  }
  return written.join("\n");
}

/** Headings of the first level become "# 1 - Title". */
export function numberH1SectionsInOutline(outline: string, firstNumber = 1): string {
  let next = firstNumber;
  return mapLines(outline, (line) => (isH1(line) ? `# ${next++} - ${titleOfHeader(line)}` : line));
}

export const deriveNumberedOutlineFromFilteredOutline = (outline: string, firstNumber = 1): string =>
  outline ? numberH1SectionsInOutline(outline, firstNumber) : "";

const NUMBERED_H1 = /^#\s+(\d+) - (.*)$/su;

export const extractH1TitlesFromNumberedOutline = (outline: string): string[] =>
  outline.split("\n").flatMap((line) => NUMBERED_H1.exec(line)?.[2]?.trim() ?? []);

export const extractHeadersFromOutlineText = (lines: readonly string[]): string[] =>
  lines.filter((line) => line.startsWith("#")).map(titleOfHeader);

/** The lines of each section by the number of its heading, which stands first, without the number. */
export function buildH1SectionMap(numberedOutline: string): Map<number, string[]> {
  const sections = new Map<number, string[]>();
  let current: string[] | undefined;
  for (const line of numberedOutline.split("\n")) {
    const [, number, title] = NUMBERED_H1.exec(line) ?? [];
    if (number) sections.set(Number(number), (current = [`# ${title!.trim()}`]));
    else current?.push(line);
  }
  return sections;
}

const NUMBERS = String.raw`\d+(?:[\s,]+\d+)*`;
const MARKS = "[*_]{0,3}";
const BULLETS_ANNOTATION = new RegExp(
  String.raw`\s[-–—]\s*[*_${"`"}]{0,3}BULLETS[*_${"`"}]{0,3}\s*:?\s*\[?\s*(${NUMBERS}(?:\s*-\s*\d+)?)\s*\]?[*_${"`"}]{0,3}\s*$`,
  "i",
);
const BRACKET_ANNOTATION = new RegExp(String.raw`\s${MARKS}\[\s*(${NUMBERS})\s*\]${MARKS}\s*$`);

/** Which notes each section was written from. `zibIdsByBulletNumber` names those of the source text. */
export function buildH1SourceZibIdsMap(
  numberedOutline: string,
  zibIdsByBulletNumber: ReadonlyMap<number, readonly string[]>,
): Map<number, string[]> {
  const idsByH1 = new Map<number, string[]>();
  let current: string[] | undefined;
  for (const line of numberedOutline.split("\n")) {
    const h1 = NUMBERED_H1.exec(line)?.[1];
    if (h1) idsByH1.set(Number(h1), (current = []));
    for (const number of current ? citedNumbers(line) : []) {
      for (const id of zibIdsByBulletNumber.get(number) ?? []) if (!current!.includes(id)) current!.push(id);
    }
  }
  return idsByH1;
}

function citedNumbers(line: string): Set<number> {
  const text = readBullet(line)?.text ?? line.trim();
  const citation = isSourceBulletLine(line)
    ? citationTextOf(line)
    : (BULLETS_ANNOTATION.exec(text)?.[1] ?? BRACKET_ANNOTATION.exec(text)?.[1]);
  return new Set((citation?.match(/\d+/g) ?? []).map(Number).filter((number) => number > 0));
}

/** After some sections were left out: the pages of the others, by their new numbers. */
export function mapPageNumbersToFilteredH1Sections(
  rawH1Titles: readonly string[],
  pageNumbersByRawH1Index: readonly (readonly number[])[],
  filteredH1Titles: readonly string[],
  firstNumber = 1,
): Map<number, number[]> {
  let from = 0;
  return new Map(
    filteredH1Titles.map((title, index) => {
      const found = rawH1Titles.indexOf(title, from);
      if (found >= 0) from = found + 1;
      return [firstNumber + index, [...(pageNumbersByRawH1Index[found] ?? [])]];
    }),
  );
}

const stripLearnPdfSourceBulletNumberBulletsFromOutline = (outline: string): string =>
  outline
    .split("\n")
    .filter((line) => !isSourceBulletLine(line))
    .join("\n");

export const stripLearnPdfSourceBulletNumberAnnotationsFromOutline = (outline: string): string =>
  mapLines(stripLearnPdfSourceBulletNumberBulletsFromOutline(outline), (line) =>
    line.replace(BRACKET_ANNOTATION, "").replace(BULLETS_ANNOTATION, ""),
  );

/** For a text with page marks that was cut into pieces: on which pages each piece stands. */
export function getLearnPdfChunkPageNumbers(fullText: string, chunks: readonly string[]): number[][] {
  const marks = [...fullText.matchAll(/^PAGE (\d+):/gm)].map((match) => ({
    page: Number(match[1]),
    start: match.index,
    end: match.index + match[0].length,
  }));
  let position = 0;
  let carried: number | undefined;
  return chunks.map((chunk) => {
    const start = Math.max(position, fullText.indexOf(chunk, position));
    position = start + chunk.length;
    // A mark that was cut in two belongs to the piece with its end.
    const own = marks.filter(({ end }) => end > start && end <= position);
    const pages = own.map(({ page }) => page);
    if (carried !== undefined && !(own[0] && own[0].start <= start)) pages.unshift(carried);
    carried = pages.at(-1) ?? carried;
    return pages;
  });
}

const mapLines = (text: string, change: (line: string) => string): string => text.split("\n").map(change).join("\n");
