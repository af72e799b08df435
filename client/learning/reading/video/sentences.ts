import { allWordsOf, wordsOf } from "../../plan/source_text/words.ts";

/*
 * A video has two countings: cues, as its subtitles show them, and the sentences that a model has made of them. They are never the same
 * numbers, so each has a type of its own, and only `VideoText` leads from one to the other.
 */

/** From 0. */
export type CueNumber = number & { readonly counts: "cues" };
/** From 0. */
export type SentenceNumber = number & { readonly counts: "sentences" };

export interface VideoCue {
  /** In seconds. */
  start: number;
  /** Where the next one begins. */
  end: number;
  text: string;
}

export interface VideoSentence {
  text: string;
  endCue: CueNumber;
}

export interface VideoText {
  cues: readonly VideoCue[];
  sentences: readonly VideoSentence[];
}

/** A cue ends with the beginning of the next, whatever its own end says. */
export const makeCues = (transcript: readonly VideoCue[]): VideoCue[] =>
  transcript.map(({ start, end, text }, i) => ({ start, text, end: transcript[i + 1]?.start ?? end }));

/** From a text with a sentence a line, each below the number of the cue in which it ends: "[3] Cells have a membrane." */
export function readNumberedSentences(numbered: string, cueCount: number): VideoSentence[] {
  return numbered.split("\n").flatMap((line) => {
    const [, number, text = ""] = /^\s*\[(\d+)\]\s*(.*?)\s*$/.exec(line) ?? [];
    if (!number || !text) return [];
    const endCue = Math.min(Math.max(Number(number), 1), cueCount) - 1;
    return { text, endCue: endCue as CueNumber };
  });
}

/** As models get it. What they cite are cues. */
export const routingText = ({ sentences }: Pick<VideoText, "sentences">): string =>
  sentences.map(({ text, endCue }) => `[${endCue + 1}] ${text}`).join("\n");

export const startOfSentence = ({ cues, sentences }: VideoText, number: SentenceNumber): number => {
  const before = sentences[number - 1];
  return before ? (cues[before.endCue]?.end ?? 0) : 0;
};

export const endOfSentence = ({ cues, sentences }: VideoText, number: SentenceNumber): number =>
  cues[sentences[number]?.endCue ?? -1]?.end ?? 0;

/** The one that is being said. */
export function sentenceAt(text: VideoText, second: number): SentenceNumber {
  const found = text.sentences.findIndex((_, i) => second < endOfSentence(text, i as SentenceNumber));
  return (found < 0 ? text.sentences.length - 1 : found) as SentenceNumber;
}

/** The sentence in which a cue stands. Nothing where the video has no such cue. */
export function sentenceOfCue({ sentences }: VideoText, cue: CueNumber): SentenceNumber | undefined {
  const found = cue < 0 ? -1 : sentences.findIndex(({ endCue }) => endCue >= cue);
  return found < 0 ? undefined : (found as SentenceNumber);
}

/** The sentence that shares most words with a text. Nothing where none does. */
export function sentenceLike({ sentences }: VideoText, text: string): SentenceNumber | undefined {
  const sought = [...wordsOf(text)];
  const shared = sentences.map((each) => {
    const words = allWordsOf(each.text);
    return sought.filter((word) => words.has(word)).length;
  });
  const most = Math.max(0, ...shared);
  return most > 0 ? (shared.indexOf(most) as SentenceNumber) : undefined;
}
