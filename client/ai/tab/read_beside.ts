import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { sourceSummaries } from "../needs.ts";

/** A long PDF is read only once while it is open. */
let read: { sourceId: string; sentences: Promise<readonly string[]> } | undefined;

const LONGEST_WAIT_MS = 3000;
const LONGEST_PART = 20_000;

/** The source that somebody reads beside their notes: cards are mostly about it. Nothing while it is a private one. */
export function sourceBeside(): ZibObject | undefined {
  const source = Tracker.nonreactive(() => sourceSummaries().openSource())?.zib;
  return source && !isAnyPrivate([source]) ? source : undefined;
}

/** What it says about these words. Empty where it has no text, or takes too long to read. */
export async function textBeside(source: ZibObject, words: string): Promise<string> {
  if (read?.sourceId !== source._id) {
    const sentences = sourceSummaries().sentencesOf(source);
    const reading = { sourceId: source._id, sentences: sentences.then(({ sentencesByNumber }) => sentencesByNumber) };
    read = reading;
    // Somebody may be adding its text right now.
    reading.sentences.catch(() => {
      if (read === reading) read = undefined;
    });
  }
  const sentences = await orAfter(LONGEST_WAIT_MS, read.sentences).catch(() => undefined);
  return sentences ? partAbout(sentences, words) : "";
}

/** As much of a long text as goes along with a question, around the first sentence that has most of its words. */
export function partAbout(sentences: readonly string[], words: string, longest = LONGEST_PART): string {
  const wanted = new Set(wordsOf(words));
  const scores = sentences.map((sentence) => new Set(wordsOf(sentence).filter((word) => wanted.has(word))).size);
  const best = scores.reduce((best, score, i) => (score > scores[best]! ? i : best), 0);
  const text = sentences.join(" ");
  const place = sentences.slice(0, best).join(" ").length;
  const start = Math.max(0, Math.min(place - longest / 2, text.length - longest));
  return text.slice(start, start + longest);
}

/** Short ones are in every sentence. */
const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? [];
