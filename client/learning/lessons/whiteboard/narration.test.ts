/*
 * Checks the pure functions that tie the tutor's words to places: which script is taken, where an
 * anchor stands, when actions fall, what the model is told and how captions are cut. No clock or
 * voice is needed. The schedule tests build their beats by hand and mostly start them at offset
 * 100, so that a result which forgets the beat's own offset fails.
 */
import { describe, expect, test } from "vitest";
import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import type { WhiteboardBeat } from "#client/records/lessons/whiteboard_script.ts";
import {
  findAnchorInNarration,
  narrationWindow,
  scheduleActions,
  scheduleBeatActions,
  splitNarrationPhrases,
  takeScript,
} from "./narration.ts";

test.each([
  ["a, b", { hasBegun: true }, "stay"],
  ["a, b, c", { hasBegun: true }, "go on"],
  ["x, b, c", { hasBegun: true }, "stay"],
  ["x, b, c", { hasBegun: true, isAskedFor: true }, "begin"],
  ["x", { hasBegun: false }, "begin"],
])("Who has heard the beginning of “a, b” gets the script “%s” with %j: %s", (latest, state, expected) => {
  const beats = (text: string) => text.split(", ").map((say) => ({ say, actions: [] }));
  // The row's state is spread last, so one that leaves out `isAskedFor` counts as not asked for.
  expect(takeScript(beats("a, b"), beats(latest), { isAskedFor: false, ...state })).toBe(expected);
});

// “the cell” is not found as a pair and “the” is too short to count alone, so “cell” answers with
// 7. “核” has letters on both sides: only the second pass, without word borders, finds it.
test.each([
  ["Look at the Mitochondria here", "the mitochondria", 8],
  ["Here a cell divides", "the cell", 7],
  ["This one is not there", "is it", undefined],
  ["The concentration of the ion rises.", "ion", 25],
  ["細胞の核はDNAを持つ", "核", 3],
  ["a, b (c)", "b c", 3],
])("In %j the words %j stand at %s", (text, anchor, index) => {
  expect(findAnchorInNarration(text, anchor)?.index).toBe(index);
});

const beat = (say: string, ...actions: [type: string, at: string, id?: string][]) =>
  ({ say, actions: actions.map(([type, at, id]) => ({ action: { type, id }, at, source: "" })) }) as WhiteboardBeat;
const placesOf = (given: WhiteboardBeat) =>
  scheduleBeatActions(given, 0, 100).map(({ action, offset }) => [action.type, action.id, offset]);

describe("what the tutor does", () => {
  test("comes with its words, counted in whole characters", () => {
    const script = smallestLesson.videoScriptsBySlideId.b2.beats as unknown as WhiteboardBeat[];
    expect(scheduleActions(script).map(({ offset }) => offset)).toEqual([0, 12, 44]);
    // An emoji is one character here, though two places in a `String`, so DNA stands at 103 and
    // not at 105. An anchor that is not found falls back to the beat's beginning.
    expect(placesOf(beat("🧬🧬 DNA", ["write", "DNA"], ["figure", "nowhere to be found"]))).toEqual([
      ["figure", undefined, 100],
      ["write", undefined, 103],
    ]);
  });

  test("ends pointing with the sentence, unless it points elsewhere first", () => {
    const say = `0123456789 here ${"x".repeat(55)}. And there.`;
    // “here” stands at 11, so the sentence's end is sought from 51 on and found at 71.
    expect(placesOf(beat(say, ["point", "here", "a"]))).toEqual([
      ["point", "a", 111],
      ["point", undefined, 171],
    ]);
    // The second pointing, at 16, comes before the hand would leave at 71, so the first leave is
    // dropped.
    expect(placesOf(beat(say, ["point", "here", "a"], ["point", "x".repeat(55), "b"]))).toEqual([
      ["point", "a", 111],
      ["point", "b", 116],
      ["point", undefined, 171],
    ]);
  });
});

test("The tutor's model is told what was said, and where it is", () => {
  expect(narrationWindow([beat("One two."), beat("Three four.")], 8)).toBe("One two. [NOW] Three four.");
  // 13 spoken characters make place 14, since the space put between the beats is not counted as
  // spoken.
  expect(narrationWindow([beat("One two."), beat("Three four.")], 13)).toBe("One two. Three [NOW] four.");
  // 500 characters remain, so 5500 of the 6000 go to the part before; “…” moves the mark to 5501.
  const long = narrationWindow([beat("a".repeat(10_000)), beat("b".repeat(499))], 10_000);
  expect([long[0], long.indexOf(" [NOW] "), long.at(-1)]).toEqual(["…", 5501, "b"]);
  expect(narrationWindow([], 0)).toBe("");
});

// “then it ends” has 12 characters, fewer than 15, and joins the clause before it. The formula
// counts as one word: 64 + 1 + 11 is more than 70, so the line breaks in front of it.
test.each([
  ["One sentence. Another one is here.", ["One sentence.", "Another one is here."]],
  [
    "A clause that is long enough, and its end follows here",
    ["A clause that is long enough,", "and its end follows here"],
  ],
  ["A clause that is long enough, then it ends", ["A clause that is long enough, then it ends"]],
  ["It costs $5 more", ["It costs $5 more"]],
  [`${"word ".repeat(13)}$a + b = c$ end of it all`, [`${"word ".repeat(13).trim()}`, "$a + b = c$ end of it all"]],
])("%j is shown in pieces", (text, pieces) => {
  const phrases = splitNarrationPhrases(text, 10);
  expect(phrases.map((phrase) => phrase.text)).toEqual(pieces);
  // Places include the start offset of 10, which has to come off before they fit the text.
  expect([...text].slice(phrases[0].start - 10, phrases[0].end - 10).join("")).toBe(pieces[0]);
});
