import {
  type CueNumber,
  endOfSentence,
  type SentenceNumber,
  sentenceLike,
  sentenceOfCue,
  type VideoText,
} from "./sentences.ts";

interface VideoBullet {
  text: string;
  /** Where it is said, if the outline says so. */
  sentence?: SentenceNumber;
}

/** A part of a video, as its outline has it. */
export interface VideoSection {
  title: string;
  bullets: readonly VideoBullet[];
  smallestSentenceNumberInSection: SentenceNumber;
  biggestSentenceNumberInSection: SentenceNumber;
}

const CITATION = /\s*\[([\d\s,;–-]+)\]/g;

/** From an outline with headers and bullets, which cite cues. Each section reaches to the next one, so that none of the video is left out. */
export function readVideoOutline(outline: string, text: VideoText): VideoSection[] {
  const found: { title: string; bullets: VideoBullet[]; first?: SentenceNumber }[] = [];
  for (const line of outline.split("\n")) {
    const [, title] = /^#{1,6}\s+(.*)$/.exec(line) ?? [];
    const [, bullet] = /^\s*[-*]\s+(.*)$/.exec(line) ?? [];
    if (title) found.push({ title: title.replace(CITATION, "").trim(), bullets: [] });
    const section = found.at(-1);
    if (!section) continue;
    const sentence = findCited(line, text);
    if (bullet)
      section.bullets.push({ text: bullet.replace(CITATION, "").trim(), ...(sentence !== undefined && { sentence }) });
    if (sentence !== undefined) section.first = Math.min(section.first ?? sentence, sentence) as SentenceNumber;
  }
  const sections = found
    .filter(({ first }) => first !== undefined)
    .map((section) => ({ ...section, start: section.first! }))
    .sort((a, b) => a.start - b.start);
  return sections.map(({ title, bullets, start }, i) => {
    const end = Math.max(start, (sections[i + 1]?.start ?? text.sentences.length) - 1);
    return {
      ...{ title, bullets },
      smallestSentenceNumberInSection: (i === 0 ? 0 : start) as SentenceNumber,
      biggestSentenceNumberInSection: end as SentenceNumber,
    };
  });
}

/** The first sentence that a line cites. Where a model has made up the numbers, the one that says most of the line. */
function findCited(line: string, text: VideoText): SentenceNumber | undefined {
  const numbers = [...line.matchAll(CITATION)].flatMap(([, cited]) => cited!.match(/\d+/g)!.map(Number));
  if (numbers.length === 0) return undefined;
  const found = numbers.flatMap((number) => sentenceOfCue(text, (number - 1) as CueNumber) ?? []);
  return found.length > 0 ? (Math.min(...found) as SentenceNumber) : sentenceLike(text, line);
}

export type AutoPauseFrequency = "frequently" | "occasionally" | "rarely" | "never";

export interface PauseControls {
  afterNCards: number;
  minDurationSecondsSinceLastPause: number;
}

export const pauseControls: Readonly<Record<AutoPauseFrequency, PauseControls>> = {
  frequently: { afterNCards: 4, minDurationSecondsSinceLastPause: 60 },
  occasionally: { afterNCards: 8, minDurationSecondsSinceLastPause: 180 },
  rarely: { afterNCards: 16, minDurationSecondsSinceLastPause: 480 },
  never: { afterNCards: Number.POSITIVE_INFINITY, minDurationSecondsSinceLastPause: 0 },
};

/** What is watched between two pauses. */
export interface SectionRange {
  sections: readonly VideoSection[];
}

const CARDS_PER_BULLET = 2;

export function computeAllSectionRanges(
  sections: readonly VideoSection[],
  text: VideoText,
  { afterNCards, minDurationSecondsSinceLastPause }: PauseControls,
): SectionRange[] {
  const ranges: SectionRange[] = [];
  let open: VideoSection[] = [];
  let cards = 0;
  let lastPause = 0;
  for (const section of sections) {
    open.push(section);
    cards += CARDS_PER_BULLET * section.bullets.length;
    const end = endOfSentence(text, section.biggestSentenceNumberInSection);
    const isDue = cards >= afterNCards && end - lastPause >= minDurationSecondsSinceLastPause;
    if (!isDue && section !== sections.at(-1)) continue;
    ranges.push({ sections: open });
    open = [];
    cards = 0;
    lastPause = end;
  }
  return ranges;
}

/** Something that happens when the video comes to a time. */
export interface TimestampTrigger {
  timestamp: number;
  /** Whoever jumps to a place so shortly before it wants to see what is there. */
  requiredSecondsBuffer?: number;
  action(): void;
}

/** Its index, or -1. */
export const findReachedTrigger = (
  triggers: readonly TimestampTrigger[],
  played: { seconds: number; duration: number; lastFired: number; lastSeekedTo: number },
): number =>
  triggers.findIndex(({ timestamp, requiredSecondsBuffer = 3 }, i) => {
    const isReached = Math.min(timestamp, played.duration) <= played.seconds;
    return isReached && i > played.lastFired && timestamp - played.lastSeekedTo > requiredSecondsBuffer;
  });
