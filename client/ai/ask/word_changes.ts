import { type ChangeObject, diffArrays } from "diff";

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });
const wordsOf = (text: string): string[] => Array.from(segmenter.segment(text), ({ segment }) => segment);

/** Word by word in every script. `diffWords` knows Latin words only, and cuts all others into letters. */
export const wordChanges = (before: string, after: string): ChangeObject<string>[] =>
  diffArrays(wordsOf(before), wordsOf(after)).map((change) => ({ ...change, value: change.value.join("") }));
