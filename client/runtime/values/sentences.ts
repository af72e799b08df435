/** Not the "s" of "St Mary's.": that is no letter alone. */
const ENDS_WITH_SHORT_FORM = /(?<![\p{L}\p{N}'’])(?:\p{L}|Mr|Mrs|Ms|Dr|Prof|St|vs|Fig|al|approx)\.\s*$/u;
const sentenceSegmenter = new Intl.Segmenter(undefined, { granularity: "sentence" });

interface Range {
  start: number;
  end: number;
}

/** By the rules of the language, for short texts as well as whole pages. */
export function getSentenceRanges(text: string): Range[] {
  return [...sentenceSegmenter.segment(text)].map(({ index, segment }) => ({
    start: index,
    end: index + segment.length,
  }));
}

/** The same for whoever takes a sentence with them: it doesn't end behind "Dr.", "U.S." or the first letter of a name. */
export function getWholeSentenceRanges(text: string): Range[] {
  const whole: Range[] = [];
  for (const range of getSentenceRanges(text)) {
    const last = whole.at(-1);
    if (last && ENDS_WITH_SHORT_FORM.test(text.slice(last.start, last.end))) last.end = range.end;
    else whole.push(range);
  }
  return whole;
}
