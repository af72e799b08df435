import { Env } from "#libs/shared/env.ts";

/** For a title that stands inside a sentence, where no style can cut it. */
export function truncateTitle(title: string): string {
  const limit = Env.mobile.isPhoneOrTablet ? 18 : 40;
  const characters = [...title];
  return characters.length <= limit ? title : `${characters.slice(0, limit).join("").trimEnd()}…`;
}

/** The whole text where the separator is not in it. */
export function textBeforeLast(text: string, separator: string): string {
  const at = text.lastIndexOf(separator);
  return at < 0 ? text : text.slice(0, at);
}

export function replaceLast(text: string, part: string, replacement: string): string {
  const at = text.lastIndexOf(part);
  return at < 0 ? text : text.slice(0, at) + replacement + text.slice(at + part.length);
}

/** For an expression that looks for the text as it stands. */
export const escapeForRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

interface TextPart {
  from: number;
  to: number;
}

/** Short words, such as "to" and "en", are also the ends of others. */
const partedWord = /(?<=[\p{L}\p{M}])-\s(?!(?:and|or|und|oder|sowie|bzw|och|eller|og)(?!\p{L}))/gu;
const name = /\p{Lu}\p{Ll}/uy;

/**
 * Where words were parted at the ends of printed lines: the signs that go when they are joined. "Jean-Antoine" keeps its hyphen, and "pre-
 * and postoperative" both signs.
 */
export const partedWords = (text: string): TextPart[] =>
  Array.from(text.matchAll(partedWord), ({ index }) => {
    name.lastIndex = index + 2;
    return { from: name.test(text) ? index + 1 : index, to: index + 2 };
  });

/** The parts come in their order. */
export function withoutParts(text: string, parts: readonly TextPart[]): string {
  const ends = [0, ...parts.map(({ to }) => to)];
  return ends.map((end, at) => text.slice(end, parts[at]?.from)).join("");
}

/** For comparing. The small "İ" has a dot of its own, and files from a Mac have accents that are letters of their own. */
export const inSmallLetters = (text: string): string => text.toLowerCase().normalize("NFC").replaceAll("i\u0307", "i");
