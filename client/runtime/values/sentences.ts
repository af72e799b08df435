/** What ends with a full stop in the middle of a sentence. */
const shortForms = [
  "\\p{L}|Mr|Mrs|Ms|Dr|Prof|St|vs|Fig|al|approx|Sec|Vol|Ch|[Pp]aras?|pp|[Cc]f",
  "Abs|Nr|Rn|Rz|Rdnr|Ziff|Buchst|Bd|Kap|Abb|Aufl|Az|Urt|Beschl|Rspr|st|[Vv]gl|[Gg]em|bzw|sog|ca|ggf|insb|ff",
  // "vom 2. Februar", "der 3. Senat", but not "I am 12."
  "(?:(?<!I )am|vom|im|der|dem|den|des|das|zum|bis|ab|seit) \\d{1,2}",
].join("|");
/**
 * One of these at the end, with the first sign of what follows: "No. 3", but not "No. It is", and "Art. 6", but not "Museum of Art. It
 * is". The "s" of "St Mary's." is no letter alone.
 */
const GOES_ON = new RegExp(`(?<![\\p{L}\\p{N}'’])(?:(?:${shortForms})\\.\\s*\\S|(?:Nos?|Arts?)\\.\\s*\\d)$`, "u");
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

/** The same for whoever takes a sentence with them: it doesn't end behind "Dr.", "U.S.", "§ 5 Abs." or the first letter of a name. */
export function getWholeSentenceRanges(text: string): Range[] {
  const whole: Range[] = [];
  for (const range of getSentenceRanges(text)) {
    const last = whole.at(-1);
    if (last && GOES_ON.test(text.slice(last.start, last.end + 1))) last.end = range.end;
    else whole.push(range);
  }
  return whole;
}
