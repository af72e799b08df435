import { textOfItem } from "#client/model/rich_text/elements.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";

/** To look at more takes long. */
const LONGEST = 10_000;

/** Programs that write Markdown guard some signs wherever they stand. */
const usualGuards = [
  // At the start of a line, where they would say what it is, and within the signs of a card.
  /^\s*\\(?:[-+*>#|`~=]|\[[ xX]?\]|\$\$)|(?<!\S)\d{1,3}\\[.)](?!\S)/,
  /\\[<>][<>\\]|[<>]\\[<>]|:\\:|;\\;/,
  // "snake\_case", "2\*3", "free\*", "Great\!", "C\#"
  /(?<!:)\\_|\d\\\*\d|\p{L}\\\*(?=[\s.,:;!?)]|$)|[\p{L}\p{N}]\\[!#](?![\p{L}\p{N}])/u,
  // "see \[1\]" or "\[1]", "for \$5", but not "{print \$1}"
  /(?<![^\s(])\\\[[^\\[\]]{1,100}\\?\](?![^\s.,:;!?)])|(?<![^\s(])\\\$\d[\d.,]{0,20}(?![^\s.,:;!?)-]|[^{}]{0,100}\})/,
  // "a \+ b", "\~5"
  /(?<!\S)\\[-+=~][\s\d]/,
  // "50\%", "Tom \& Jerry", "R\&D", but not in the row of a typeset table, which ends with two
  /^(?!.*\\\\\s*$).*?(?:\d\\%|(?<!\S)\\&(?!\S)|\p{Lu}\\&\p{Lu})/su,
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
  const plainOf = (items: RichText) => items.map((item) => textOfItem(item) ?? "").join("");
  // Markdown has none before a letter. Two of them are one that is guarded.
  const withoutPairs = read(text.replaceAll("\\\\", " "), false).filter((item) => !isCode(item));
  if (/\\[\p{L}\p{N}]/u.test(plainOf(withoutPairs))) return true;
  const guarded = read(text, false);
  if (guarded.some(isMarked) || usualGuards.some((guard) => guard.test(text))) return false;
  return plainOf(guarded) === plainOf(read(text.replace(/\\([^\p{L}\p{N}\s])/gu, "$1"), true));
}

const isCode = (item: RichTextItem) => typeof item === "object" && RichTextMark.INLINE_CODE in item;

/** Where words are bold or a link, the row is Markdown. An address may also stand in a command. */
const isMarked = (item: RichTextItem) =>
  typeof item === "object" && item.i === RichTextElementKind.TEXT && item[RichTextMark.INLINE_LINK_URL] !== item.text;
