import { textOfItem } from "#client/model/rich_text/elements.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";

/** To look at more takes long. */
const LONGEST = 10_000;

/** Programs that write Markdown guard some signs wherever they stand. */
const usualGuards = [
  // At the start of a line, where they would say what it is, and within the signs of a card.
  /^\s*\\(?:[-+*>#|`~=]|\[[ xX]?\]|\$\$)|(?<!\S)\d{1,3}\\[.)](?!\S)/,
  /\\[<>][<>\\]|[<>]\\[<>]|:\\:|;\\;/,
  // "snake\_case", "2\*3", "Great\!", "C\#"
  /[\p{L}\p{N}]\\_[\p{L}\p{N}]|\d\\\*\d|[\p{L}\p{N}]\\[!#](?![\p{L}\p{N}])/u,
  // "see \[1\]", "for \$5", but not "{print \$1}"
  /(?<![^\s(])\\\[[^\\[\]]{1,100}\\\](?![^\s.,:;!?)])|(?<![^\s(])\\\$\d[\d.,]{0,20}(?![^\s.,:;!?)-]|[^{}]{0,100}\})/,
  // "a \+ b", "\~5"
  /(?<!\S)\\[-+=~][\s\d]/,
];

/**
 * Whether the backslashes of a pasted row are some of its words, as in commands and paths: in Markdown, they would guard signs that say
 * something else without them. `read` reads a text as Markdown, or with its backslashes as words.
 */
export function areBackslashesWords(
  text: string,
  read: (text: string, keepsBackslashes: boolean) => RichText,
): boolean {
  if (!text.includes("\\") || text.length > LONGEST) return false;
  const isCode = (item: RichText[number]) => typeof item === "object" && RichTextMark.INLINE_CODE in item;
  const plainOf = (items: RichText) => items.map((item) => textOfItem(item) ?? "").join("");
  // Markdown has none before a letter. Two of them are one that is guarded.
  const withoutPairs = read(text.replaceAll("\\\\", " "), false).filter((item) => !isCode(item));
  if (/\\[\p{L}\p{N}]/u.test(plainOf(withoutPairs))) return true;
  if (usualGuards.some((guard) => guard.test(text))) return false;
  return plainOf(read(text, false)) === plainOf(read(text.replace(/\\([^\p{L}\p{N}\s])/gu, "$1"), true));
}
