/** What ends with a full stop in the middle of a sentence. */
const shortForms = [
  "Mr|Mrs|Ms|Dr|Prof|St|vs|Fig|al|approx|Sec|Vol|Ch|[Pp]aras?|pp|[Cc]f",
  "Abs|Nr|Rn|Rz|Rdnr|Ziff|Buchst|Bd|Kap|Abb|Aufl|Az|Urt|Beschl|Rspr|st|[Vv]gl|[Gg]em|bzw|sog|ca|ggf|insb|ff",
  // "vom 2. Februar", "der 3. Senat", but not "I am 12."
  "(?:(?<!I )am|vom|im|der|dem|den|des|das|zum|bis|ab|seit) \\d{1,2}",
].join("|");
/**
 * One of these at the end, with the first sign of what follows: "No. 3", but not "No. It is", and "Art. 6", but not "Museum of Art. It
 * is". The "s" of "St Mary's." is no letter alone.
 */
const GOES_ON = new RegExp(`(?<![\\p{L}\\p{N}'’])(?:(?:${shortForms})\\.\\s*\\S|(?:Nos?|Arts?)\\.\\s*\\d)$`, "u");
/** The end of "vitamin C." and "by J.", with what stands right before it in "z. B." and "the U.S.". */
const LETTER_ALONE = /(?<![\p{L}\p{N}'’])(?<letterBefore>\p{L}\.\s*)?\p{L}\.\s*$/u;
/** "It was common", but not "A. Smith" and "In: Journal of Botany". */
const BEGINS_SENTENCE = new RegExp(
  `^(?:${[
    "A|An|And|As|At|But|For|He|Hence|How|I|If|In|It|Its|Let|She|Since|So|That|The|Then|There|These|They|This|Thus|To|We|When|You",
    "Aber|Das|Dann|Der|Die|Diese|Dieser|Dieses|Ein|Eine|Er|Es|Im|Sie|Und|Wenn|Wir",
  ].join("|")})(?![\\p{L}\\p{N}.:])`,
  "u",
);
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
    if (last && goesOn(text.slice(last.start, last.end), text.slice(range.start, range.end))) last.end = range.end;
    else whole.push(range);
  }
  return whole;
}

function goesOn(sentence: string, next: string): boolean {
  const letter = LETTER_ALONE.exec(sentence);
  // With nothing before it, the letter names an answer: "A. The nucleus".
  if (letter) return letter.index === 0 || !!letter.groups!.letterBefore || !BEGINS_SENTENCE.test(next);
  return GOES_ON.test(sentence + next[0]);
}
