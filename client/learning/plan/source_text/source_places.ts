import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { formatRecordingClock } from "#client/runtime/values/clock_text.ts";
import { ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import type { SpokenLine } from "../../needs.ts";

/*
 * Recordings, videos and articles have no pages. Their texts are cut into places with numbers, which stand in prompts as pages do: what a
 * model cites can then be heard or read in the source itself.
 */

export interface PageText {
  /** From 1. */
  page: number;
  text: string;
}

const { AudioRecording, Link, Video } = BuiltInPowerupCode;
const LETTERS_OF_PLACE = 800;

/** A place for each minute, so that its number tells when it begins. Silent ones are left out. */
export function placesOfSpeech(lines: readonly SpokenLine[]): PageText[] {
  const byMinute = new Map<number, string[]>();
  for (const { seconds, text } of lines) {
    const page = Math.floor((seconds * 1000) / ONE_MINUTE_MS) + 1;
    byMinute.set(page, [...(byMinute.get(page) ?? []), text]);
  }
  return [...byMinute].map(([page, texts]) => ({ page, text: texts.join("\n") })).sort((a, b) => a.page - b.page);
}

export const startOfSpokenPlace = (page: number): number => (page - 1) * ONE_MINUTE_MS;

/** When a sentence is said. It may go over several lines. */
export function momentOfSentence(lines: readonly SpokenLine[], sentence: string): number | undefined {
  const sought = lettersOf(sentence);
  let before = 0;
  const ends = lines.map(({ text }) => (before += lettersOf(text).length));
  const start = lines
    .map(({ text }) => lettersOf(text))
    .join("")
    .indexOf(sought);
  return sought === "" || start < 0 ? undefined : lines[ends.findIndex((end) => end > start)]!.seconds;
}

const lettersOf = (text: string) => text.replace(/\s/g, "");

/** Whole paragraphs, until there are enough of them. */
export function placesOfArticle(text: string): PageText[] {
  const places: PageText[] = [];
  for (const paragraph of text.split("\n")) {
    const last = places.at(-1);
    if (last && last.text.length < LETTERS_OF_PLACE) last.text += `\n${paragraph}`;
    else places.push({ page: places.length + 1, text: paragraph });
  }
  return places;
}

export const isSpoken = (source: ZibObject): boolean => source.hasPowerup(AudioRecording) || source.hasPowerup(Video);

/** "04:00" for a recording. Nothing for a source with pages, or with neither. */
export function nameOfPlace(source: ZibObject, page: number): string | undefined {
  if (isSpoken(source)) return formatRecordingClock(startOfSpokenPlace(page) / 1000);
  return source.hasPowerup(Link) ? translate("Part {{page, number}}", { page }) : undefined;
}
