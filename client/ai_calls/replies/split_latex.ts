import { mergeGluedInlineLatex } from "./inline_latex.ts";

/**
 * Like other formulas, beside what can stand beside a word. Between blanks it has signs of its own, or a letter, no words and no
 * price before it: "5 $ or 6 $", "$ 5 a $ 6" and "5 $ = 4 €, 6 $" are prices, and "| $ | $ |" are cells of a table. None begins
 * with ")", as in "price ($), cost ($)".
 */
export const BETWEEN_DOLLARS =
  /(?<=^|[\s\p{P}>])\$(?:(?![\s)])(?:[^$\\\n]|\\.)+(?<=\S)|\s(?:(?<!\p{N}\s\$\s(?==))(?=[^$\n]*[\\^_=])|(?<!\p{N}\s\$\s)(?!\p{N}|[^$\n]*\p{L}{2})(?=[^$\n]*\p{L}))(?:[^$\\\n]|\\.)+\s)\$(?=$|[\s\p{P}\p{Script=Hangul}<])/gu;

const FORMULA = new RegExp(
  String.raw`(\\\$|\$\$(?:(?!\$\$)[\s\S])+\$\$|\\\((?:(?!\\[()])[\s\S])+\\\)|\\\[(?:(?!\\\[|\\\])[\s\S])+\\\]|${BETWEEN_DOLLARS.source})`,
  "u",
);

/** The text in pieces: every second one is a formula with the signs around it, or a dollar sign that is escaped. */
export function splitTextAndLatex(text: string): string[] {
  return text.split(FORMULA);
}

const BEGUN =
  /(?:\$\$[\s\S]*|\\\[[\s\S]*|\\\([^\n]*|(?<=^|[\s\p{P}>])\$(?![\d\s)])[^$\n]*|(?<=[\p{L}\d])\$[_^\\][^$\n]*|<\/?(?:[a-z][^<>\n]*)?)$/iu;

/** Of a text that grows: without a formula or tag that has only begun at its end. It would show as signs for a moment. */
export function withoutBegunEnd(text: string): string {
  // Code shows as it comes.
  if (text.split("```").length % 2 === 0) return text;
  // A sign at the very end may begin a formula as well as end one. That of an ion, as in "Ca$^{2+}$ and", must not seem to begin the next.
  const settled = mergeGluedInlineLatex(text.replace(/[$\\]+$/, ""));
  const end = splitTextAndLatex(settled).at(-1)!;
  return settled.slice(0, settled.length - end.length) + end.replace(BEGUN, "");
}
