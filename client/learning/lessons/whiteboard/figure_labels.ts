const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
const isSignificant = (word: string) => word.length >= 3 || /\p{N}/u.test(word);
const SHORTEST_STEM = 5;

/** Whether a sentence speaks of a label of the figure: all of the label's words that say something must be in it. */
export function isLabelMentioned(label: string, sentence: string): boolean {
  const sought = wordsOf(label).filter(isSignificant);
  const said = wordsOf(sentence);
  return wordsOf(label).join(" ").length >= 3 && sought.length > 0 && sought.every((word) => said.some(isSame(word)));
}

/** Up to the ending: "contract" is in "contraction". */
const isSame = (a: string) => (b: string) => {
  if (a.replace(/s$/, "") === b.replace(/s$/, "")) return true;
  let common = 0;
  while (common < a.length && a[common] === b[common]) common++;
  return common >= SHORTEST_STEM && common >= Math.min(a.length, b.length) - 3;
};
