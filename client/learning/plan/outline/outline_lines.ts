import { readPageReference } from "./page_reference.ts";

/** The kinds of lines in an outline that a model wrote from a source: one question each, the same for everybody who counts. */

/** An outline is numbered "# 3 - Title". Any other number at its start belongs to the title: "5-HT receptors", "1914 - 1918: The war". */
const NUMBERING = /^\d{1,3} - /;
const BULLET = /^(\s*(?:[-*•]\s+)+)(.*)$/su;
const DASH_BULLET = /^(\s*-\s+)(.*)$/su;
const HAS_CONTENT = /[\p{L}\p{N}]/u;
const PAGES_WORD = /(?:PAGES|ПAGES|PAGINAS|PÁGINAS)(?![\p{L}\p{N}])/iu;
const PAGES_HEADER = /^#+\s*(?:PAGES|PAGINAS|PÁGINAS)$/u;

export interface BulletLine {
  /** Indentation and markers. */
  lead: string;
  text: string;
}

/** How many "#" the line begins with. */
export const getHeaderLevel = (line: string): number => /^#*/.exec(line)![0].length;
export const isHeader = (line: string): boolean => line.trim().startsWith("#");
export const isH1 = (line: string): boolean => /^#\s/.test(line);
export const isPagesHeader = (line: string): boolean => PAGES_HEADER.test(line.trim());

/** A heading without its marks and the number that outlines give it. */
export const titleOfHeader = (line: string): string =>
  line
    .trim()
    .replace(/^#+\s*/, "")
    .replace(NUMBERING, "")
    .trim();

/** What makes two spellings of one heading the same wherever headings are looked up. */
export const normalizeHeaderKey = (header: string): string =>
  titleOfHeader(header.normalize("NFKC").replace(/[*_`]/g, "")).toLowerCase().replace(/\s+/g, " ");

export function readBullet(line: string): BulletLine | undefined {
  const match = BULLET.exec(line);
  return match ? { lead: match[1]!, text: match[2]!.trim() } : undefined;
}

/** Only these have a number in the outlines that prompts cite from. */
export function readDashBullet(line: string): BulletLine | undefined {
  const match = DASH_BULLET.exec(line);
  return match ? { lead: match[1]!, text: match[2]! } : undefined;
}

/** The text of a bullet that says something. */
export function getLearnPdfOutlineBulletText(line: string): string | null {
  const text = readBullet(line)?.text;
  return text && HAS_CONTENT.test(text) ? text : null;
}

/**
 * Whether the bullet only names the pages of what stands above it. In capitals the word is meant so whatever follows; else a
 * sentence such as "Pages are swapped to disk" is content.
 */
export function isPagesBulletLine(line: string): boolean {
  const text = getLearnPdfOutlineBulletText(line);
  if (!text) return false;
  if (/^PAGES(?![\p{L}\p{N}])/u.test(text)) return true;
  const reference = PAGES_WORD.test(text) ? readPageReference(text) : undefined;
  return !!reference && reference.content === undefined;
}

/** What a bullet says that has a number in prompts. All who count bullets have to agree on which these are. */
export const citedBulletTextOf = (line: string): string | undefined =>
  (readDashBullet(line) && !isPagesBulletLine(line) && getLearnPdfOutlineBulletText(line)) || undefined;

export interface PagesOfBullet {
  /** What stays of the line without its pages. */
  contentLine: string | null;
  pageNumbers: number[];
  hasPages: boolean;
}

export function extractPagesFromBulletLine(line: string): PagesOfBullet {
  const bullet = readBullet(line);
  if (!bullet) return { contentLine: null, pageNumbers: [], hasPages: false };
  const reference = PAGES_WORD.test(bullet.text) ? readPageReference(bullet.text) : undefined;
  if (isPagesBulletLine(line)) {
    return { contentLine: null, pageNumbers: reference?.pageNumbers ?? [], hasPages: true };
  }
  if (!reference) return { contentLine: line, pageNumbers: [], hasPages: false };
  return { contentLine: `${bullet.lead}${reference.content}`, pageNumbers: reference.pageNumbers, hasPages: true };
}

/** A line that lists the notes from which the lines above were written: "BULLETS 3, 7". Other sentences may begin so too. */
export function isSourceBulletLine(line: string): boolean {
  const text = citationTextOf(line);
  return /^BULLETS(?![\p{L}\p{N}])/u.test(text) || /^BULLETS?\s*:?\s*\[?[\d\s,;–-]+\]?$/i.test(text);
}

export const citationTextOf = (line: string): string => (readBullet(line)?.text ?? line).replace(/[*_`]/g, "").trim();
