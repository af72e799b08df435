const FORMULA =
  /(\\\$|\$\$(?:(?!\$\$)[\s\S])+\$\$|\\\((?:(?!\\[()])[\s\S])+\\\)|\\\[(?:(?!\\\[|\\\])[\s\S])+\\\]|(?<=^|[\s\p{P}>])\$(?:[^$\\\n]|\\.)+\$(?=$|[\s\p{P}\p{Script=Hangul}<]))/u;

/** The text in pieces: every second one is a formula with the signs around it, or a dollar sign that is escaped. */
export function splitTextAndLatex(text: string): string[] {
  return text.split(FORMULA);
}
