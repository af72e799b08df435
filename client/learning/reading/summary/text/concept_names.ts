import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { escapeForRegExp } from "#client/runtime/values/texts.ts";

/* Which words of a summary are the concepts of its section. A concept is underlined where it is named first. */

/** Two names with the same key are one concept. */
export const normalizeConceptName = (name: string): string => name.trim().toLocaleLowerCase();

/** Each name once, as it was spelled first. */
export function distinctConceptNames(names: readonly string[]): string[] {
  const nameByKey = new Map<string, string>();
  for (const name of names) {
    const key = normalizeConceptName(name);
    if (key && !nameByKey.has(key)) nameByKey.set(key, name.trim());
  }
  return [...nameByKey.values()];
}

/** Gives each concept to the first block that names it. */
export function assignConceptNamesToSummaryBlocks(
  blocks: readonly { blockKey: string; blockMarkdown: string }[],
  conceptNames: readonly string[],
): Map<string, string[]> {
  const namesByBlock = new Map<string, string[]>();
  let remaining = distinctConceptNames(conceptNames);
  for (const { blockKey, blockMarkdown } of blocks) {
    const texts = plainTextsOf(blockMarkdown);
    const named = remaining.filter((name) => texts.some(({ text }) => text.search(nameIn(name)) >= 0));
    if (named.length === 0) continue;
    namesByBlock.set(blockKey, named);
    remaining = remaining.filter((name) => !named.includes(name));
  }
  return namesByBlock;
}

/** Puts an element around the first mention of each name. */
export function markConceptNames(markdown: string, names: readonly string[], element: string): string {
  const texts = plainTextsOf(markdown);
  const marks: { start: number; end: number }[] = [];
  // Of two names that begin alike the longer one is meant.
  for (const name of [...names].sort((a, b) => b.length - a.length)) {
    const mentions = texts.flatMap(({ text, start }) =>
      [...text.matchAll(nameIn(name))].map(({ 0: { length }, index }) => ({
        start: start + index,
        end: start + index + length,
      })),
    );
    const first = mentions.find(({ start, end }) => marks.every((other) => end <= other.start || start >= other.end));
    if (first) marks.push(first);
  }
  marks.sort((a, b) => b.start - a.start);
  return marks.reduce(
    (text, { start, end }) =>
      `${text.slice(0, start)}<${element}>${text.slice(start, end)}</${element}>${text.slice(end)}`,
    markdown,
  );
}

/** Headers, code, links, images and tags stay as they are. */
const NO_PLAIN_TEXT = /^[ \t]*#{1,6}[ \t].*$|```[\s\S]*?(?:```|$)|`[^`\n]+`|!?\[[^\]\n]*\]\([^)\n]*\)|<[^>\n]+>/gm;

function plainTextsOf(markdown: string): { text: string; start: number }[] {
  const texts: { text: string; start: number }[] = [];
  let start = 0;
  // Every second piece is a formula.
  for (const [i, piece] of splitTextAndLatex(markdown).entries()) {
    let from = 0;
    for (const { 0: other, index } of i % 2 === 0 ? piece.matchAll(NO_PLAIN_TEXT) : []) {
      texts.push({ text: piece.slice(from, index), start: start + from });
      from = index + other.length;
    }
    if (i % 2 === 0) texts.push({ text: piece.slice(from), start: start + from });
    start += piece.length;
  }
  return texts;
}

/** Of a script that puts blanks between its words. */
const LETTER = "(?!\\p{Script=Han}|\\p{Script=Hiragana}|\\p{Script=Katakana}|\\p{Script=Thai})[\\p{L}\\p{N}]";

/** Whole words, also in the plural: "concentration" names no ion. */
function nameIn(name: string): RegExp {
  return new RegExp(`(?<!${LETTER})${escapeForRegExp(name)}(?=(?:e?s)?(?!${LETTER}))`, "giu");
}
