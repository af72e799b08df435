import type { TranscriptTurn } from "./recorded_words.ts";

/** A file of a recording. All of them play without gaps: the pauses between them have no place on the timeline. */
export interface TimelineFile {
  name: string;
  /** 0 while nobody knows it. */
  seconds: number;
  /** Milliseconds since the epoch. */
  startTime?: number;
}

/** In seconds. Closer to the end of a file, a place counts as the beginning of the next one. */
const NEXT_FILE_FROM = 0.001;
/** In seconds. A mark is the active one from a little before its time. */
const MARK_TOLERANCE = 0.1;

export const lengthOf = (files: readonly TimelineFile[]): number =>
  files.reduce((sum, { seconds }) => sum + seconds, 0);

/** When each file begins, in seconds. */
export function startsOf(files: readonly TimelineFile[]): number[] {
  let start = 0;
  return files.map(({ seconds }) => {
    start += seconds;
    return start - seconds;
  });
}

export function placeAt(files: readonly TimelineFile[], time: number): { index: number; offset: number } {
  const target = Math.min(Math.max(0, time), lengthOf(files));
  const starts = startsOf(files);
  const index = files.findIndex(({ seconds }, each) => starts[each]! + seconds - target > NEXT_FILE_FROM);
  if (index >= 0) return { index, offset: Math.max(0, target - starts[index]!) };
  return { index: files.length - 1, offset: files.at(-1)?.seconds ?? 0 };
}

/** Where in the recording one was at that time. Nothing in a pause, before it and after it. */
export function secondsAtUnixTime(
  files: readonly TimelineFile[],
  time: number,
  turns: readonly TranscriptTurn[] = [],
): number | undefined {
  const index = files.findLastIndex(({ startTime }) => startTime !== undefined && startTime <= time);
  const file = files[index];
  const offset = file && (time - file.startTime!) / 1000;
  const isInFile = offset !== undefined && offset <= file!.seconds;
  const knowsStarts = files.some(({ startTime }) => startTime !== undefined);
  if (turns.length === 0) return isInFile ? startsOf(files)[index]! + offset : undefined;
  // Words are timed more exactly than the start of a recorder.
  if (knowsStarts && !isInFile) return undefined;
  // Those of an earlier file say nothing: the pause behind it is not recorded.
  const begun = turns.filter(
    ({ unixTimestampOfStartOfTurn: start }) => start <= time && start >= (file?.startTime ?? Number.NEGATIVE_INFINITY),
  );
  const turn = begun.at(-1);
  if (!turn && isInFile) return startsOf(files)[index]! + offset;
  const firstWithWords = turns.find(({ words }) => words.length > 0);
  if (firstWithWords && time < firstWithWords.unixTimestampOfStartOfTurn) return undefined;
  if (!turn || turn.words.length === 0) return 0;
  const seconds = (turn.words[0]!.start + time - turn.unixTimestampOfStartOfTurn) / 1000;
  return seconds < 0 || seconds > lengthOf(files) ? undefined : seconds;
}

/** The latest of these times that has come. */
export function activeMark(times: readonly number[], now: number): number | undefined {
  const past = times.filter((time) => time <= now + MARK_TOLERANCE);
  return past.length > 0 ? Math.max(...past) : undefined;
}
