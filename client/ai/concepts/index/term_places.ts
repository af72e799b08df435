import { removeDiacritics } from "#client/runtime/values/remove_diacritics.ts";
import { escapeForRegExp } from "#client/runtime/values/texts.ts";

/**
 * Where a name stands in a text as whole words, whatever its case and accents. The places are those of the text as it is: without its
 * accents it may have another length.
 */
export function findWordMatches(text: string, name: string): { start: number; end: number }[] {
  const wanted = fold(name.trim());
  if (!wanted) return [];
  let folded = "";
  const places: number[] = [];
  let at = 0;
  for (const sign of text) {
    const plain = fold(sign);
    for (let i = 0; i < plain.length; i++) places.push(at);
    // An accent of its own belongs to the letter before it.
    folded += plain;
    at += sign.length;
  }
  places.push(text.length);
  const literal = escapeForRegExp(wanted);
  // Many scripts write words without anything between them.
  const isAscii = /^[ -~]*$/.test(wanted);
  const pattern = new RegExp(isAscii ? `(?<!\\w)${literal}(?!\\w)` : literal, "g");
  return [...folded.matchAll(pattern)].map(({ index }) => ({
    start: places[index]!,
    end: places[index + wanted.length]!,
  }));
}

const fold = (text: string) => removeDiacritics(text.toLowerCase());
