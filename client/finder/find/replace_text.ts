import { findMatchesInRichText, type Match } from "#client/editor/line/find_matches.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";

export const replaceableMatches = (richText: RichText, query: string): Match[] =>
  findMatchesInRichText(richText, query, { isForReplacing: true });

/** Replaces every match, literally, in the format of its first letter. A cloze that lies in it whole takes in the new words. */
export function replaceText(richText: RichText, query: string, replacement: string): RichText {
  let result = richText;
  for (const { from, to } of replaceableMatches(richText, query).reverse()) {
    const [before, after] = [RichTextStore.substring(result, 0, from), RichTextStore.substring(result, to)];
    const replaced = RichTextStore.substring(result, from, to);
    const words = hasCapital(replaced) && isLowerCase(query + replacement) ? withCapital(replacement) : replacement;
    const kept = RichTextStore.clozeIdentifiersInText([...before, ...after]);
    const isLostCloze = (item: RichText[number]) =>
      RichTextStore.clozeIdentifiersInText([item]).some((id) => !kept.includes(id));
    const format = replaced.find(isLostCloze) ?? replaced[0];
    result = [...before, ...(replacement ? [RichTextStore.withText(format, words)] : []), ...after];
  }
  return RichTextStore.clean(result);
}

const isLowerCase = (text: string): boolean => text === text.toLowerCase();

/** Sentences begin with one: "grey" becomes "gray", and "Grey" "Gray". "DNA" is written in capitals itself. */
const hasCapital = (found: RichText): boolean => /^\P{L}*\p{Lu}(?!\p{Lu})/u.test(RichTextStore.toString(found));
const withCapital = (text: string): string => text.replace(/^[^\p{L}\p{N}]*\p{L}/u, (start) => start.toUpperCase());
