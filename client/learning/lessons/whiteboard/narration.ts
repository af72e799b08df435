import { dequal } from "dequal";
import type { WhiteboardAction, WhiteboardBeat } from "#client/records/lessons/whiteboard_script.ts";
import { escapeForRegExp } from "#client/runtime/values/texts.ts";

/*
 * When the tutor does what, by the words it says. Places count characters, of which one outside the basic plane, such as an emoji, is
 * one; the texts of all beats stand one behind the other, with nothing between them.
 */

export interface ScheduledWhiteboardAction {
  beatIndex: number;
  offset: number;
  action: WhiteboardAction;
  source: string;
}

/** How quickly the tutor speaks, and people read along where nothing is heard. */
export const SPOKEN_MS_PER_CHARACTER = 1000 / 15;

const lengthOf = (text: string) => [...text].length;

/** Finds the words of an anchor, or the longest part of them that the text has. Whole words first: "ion" is not meant in "concentration". */
export function findAnchorInNarration(text: string, anchor: string): { index: number; words: string } | undefined {
  const words = anchor.match(/[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu) ?? [];
  for (const isWhole of [true, false]) {
    for (let length = words.length; length > 0; length--) {
      for (let from = 0; from + length <= words.length; from++) {
        const part = words.slice(from, from + length);
        // One short word of several says nothing about the place.
        if (length === 1 && words.length > 1 && part[0].length < 4) continue;
        const sought = part.map(escapeForRegExp).join("[^\\p{L}\\p{N}]+");
        const pattern = isWhole ? `(?<![\\p{L}\\p{N}])${sought}(?![\\p{L}\\p{N}])` : sought;
        const found = new RegExp(pattern, "iu").exec(text);
        if (found) return { index: found.index, words: found[0] };
      }
    }
  }
}

/** After pointing at something the tutor takes its hand away with the sentence, unless it points elsewhere before. */
const LEAVES_AFTER = 40;
const POINTER_LEAVES: WhiteboardAction = { type: "point" };

export function scheduleBeatActions(
  { say, actions }: WhiteboardBeat,
  beatIndex: number,
  beatOffset: number,
): ScheduledWhiteboardAction[] {
  const scheduled = actions
    .map(({ action, at, source }) => {
      const place = findAnchorInNarration(say, at);
      return { beatIndex, offset: beatOffset + (place ? lengthOf(say.slice(0, place.index)) : 0), action, source };
    })
    .sort((a, b) => a.offset - b.offset);
  const characters = [...say];
  const last = Math.max(0, characters.length - 1);
  const withLeaves = scheduled.flatMap((entry, i) => {
    if (entry.action.type !== "point" || !entry.action.id) return [entry];
    const from = entry.offset - beatOffset + LEAVES_AFTER;
    const end = characters.findIndex((character, at) => at >= from && ".!?;".includes(character));
    const offset = beatOffset + (end < 0 ? last : end);
    const pointsAgain = scheduled.slice(i + 1).some((later) => later.action.type === "point" && later.offset <= offset);
    const leave = { beatIndex, offset, action: POINTER_LEAVES, source: "(the pointer leaves)" };
    return pointsAgain ? [entry] : [entry, leave];
  });
  const order = (entry: ScheduledWhiteboardAction) => (entry.action === POINTER_LEAVES ? 1 : 0);
  return withLeaves.sort((a, b) => a.offset - b.offset || order(a) - order(b));
}

export function scheduleActions(beats: readonly WhiteboardBeat[]): ScheduledWhiteboardAction[] {
  let offset = 0;
  return beats.flatMap((beat, i) => {
    const actions = scheduleBeatActions(beat, i, offset);
    offset += lengthOf(beat.say);
    return actions;
  });
}

/**
 * Scripts come after their slides. Who is listening already hears that to its end: only what goes on behind it comes along. Another script
 * begins before the first word, or where the student has asked for it.
 */
export function takeScript(
  present: readonly WhiteboardBeat[],
  latest: readonly WhiteboardBeat[],
  { hasBegun, isAskedFor }: { hasBegun: boolean; isAskedFor: boolean },
): "stay" | "go on" | "begin" {
  if (dequal(latest, present)) return "stay";
  if (!hasBegun) return "begin";
  if (latest.length > present.length && dequal(latest.slice(0, present.length), present)) return "go on";
  return isAskedFor ? "begin" : "stay";
}

const LONGEST_WINDOW = 6000;
const SHORTEST_BEFORE = 3000;

/** What the tutor is saying, for its model: "[NOW]" stands at the present place. */
export function narrationWindow(beats: readonly WhiteboardBeat[], spoken: number): string {
  if (beats.length === 0) return "";
  let offset = 0;
  let spaces = 0;
  for (const [i, { say }] of beats.entries()) {
    if (i > 0 && offset < spoken) spaces++;
    offset += lengthOf(say);
  }
  const all = [...beats.map(({ say }) => say).join(" ")];
  const place = spoken + spaces;
  const rest = all.slice(place);
  const from = Math.max(0, place - Math.max(SHORTEST_BEFORE, LONGEST_WINDOW - rest.length));
  const before = all.slice(from, place);
  const after = rest.slice(0, LONGEST_WINDOW - before.length);
  const cutBefore = from > 0 ? "…" : "";
  const cutAfter = after.length < rest.length ? "…" : "";
  return `${cutBefore}${before.join("").trimEnd()} [NOW] ${after.join("").trimStart()}${cutAfter}`.trim();
}

export interface NarrationPhrase {
  text: string;
  start: number;
  end: number;
}

const MATH_WITHIN = 59;
const SHORTEST_CLAUSE = 25;
const LONGEST_PHRASE = 70;
const TOO_SHORT = 15;
const LONGEST_JOINED = 85;
const closing = "[\"'”’)\\]]*$";
const endsSentence = (text: string) => new RegExp(`[.!?…。！？]${closing}`, "u").test(text);
const endsClause = (text: string) => new RegExp(`[,;:—–]${closing}`, "u").test(text);

/** Pieces of a line's length, for the words below the board. A formula stays whole. */
export function splitNarrationPhrases(text: string, startOffset = 0): NarrationPhrase[] {
  const phrases: NarrationPhrase[] = [];
  let current: NarrationPhrase | undefined;
  const end = () => {
    if (!current) return;
    const before = phrases.at(-1);
    const joined = before && `${before.text} ${current.text}`;
    const isJoined =
      joined && current.text.length < TOO_SHORT && !endsSentence(before.text) && joined.length <= LONGEST_JOINED;
    if (isJoined) Object.assign(before, { text: joined, end: current.end });
    else phrases.push(current);
    current = undefined;
  };
  const words = splitWords(text);
  for (const [i, word] of words.entries()) {
    const [start, wordEnd] = [word.start + startOffset, word.end + startOffset];
    current = current
      ? { text: `${current.text} ${word.text}`, start: current.start, end: wordEnd }
      : { text: word.text, start, end: wordEnd };
    const next = words[i + 1]?.text;
    const isFull = next !== undefined && current.text.length + 1 + next.length > LONGEST_PHRASE;
    const isClause = endsClause(word.text) && current.text.length >= SHORTEST_CLAUSE;
    if (endsSentence(word.text) || isClause || isFull) end();
  }
  end();
  return phrases;
}

function splitWords(text: string): NarrationPhrase[] {
  const characters = [...text];
  const words: NarrationPhrase[] = [];
  let start: number | undefined;
  let isMath = false;
  for (let i = 0; i <= characters.length; i++) {
    const character = characters[i];
    const isEnd = character === undefined || (!isMath && /\s/.test(character));
    if (isEnd) {
      if (start !== undefined) words.push({ text: characters.slice(start, i).join(""), start, end: i });
      start = undefined;
      continue;
    }
    start ??= i;
    if (character === "$") isMath = !isMath && characters.slice(i + 1, i + 1 + MATH_WITHIN).includes("$");
  }
  return words;
}
