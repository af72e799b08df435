/*
 * Checks the helpers that pull structured data out of replies: tagged sections, citations, keyed
 * fields, JSON and runs of repeated text. Much of the input is cut off or malformed, because the
 * helpers must also cope with replies that are still growing.
 */
import { expect, test } from "vitest";
import { collapseRepeatedSubstrings } from "./collapse_repetition.ts";
import { fuzzyParseJSON, parsePartialJson } from "./partial_json.ts";
import {
  extractTaggedSections,
  parseCitationTags,
  parseKeyedFields,
  stripRememberAndConceptTags,
  stripRememberTags,
} from "./tagged_sections.ts";

// Keys come out in upper case, a later section replaces an earlier one of the same name, and an
// unclosed section keeps its text unless the option drops it.
test.each([
  ["<GRADE>RIGHT</GRADE> <text >a\nb</ text>", {}, { GRADE: "RIGHT", TEXT: "a\nb" }],
  ["<GRADE>WRONG</GRADE><GRADE>RIGHT</GRADE><TEXT>so f</TE", {}, { GRADE: "RIGHT", TEXT: "so f" }],
  ["<GRADE>RI", { removeAfterUnclosedTags: true }, {}],
  ["<GRADE>RIGHT</TEXT>", { allowAnyEndingTags: true }, { GRADE: "RIGHT" }],
])("the sections of %j, with %j, are %j", (text, options, sections) => {
  expect(extractTaggedSections(text, ["GRADE", "TEXT"], options)).toEqual(sections);
});

test.each([
  [
    'Learn <remember>x</remember> and <concept id="1">y</concept>.',
    "Learn x and y.",
    'Learn x and <concept id="1">y</concept>.',
  ],
  ["<remember>x", "x", "x"],
  ["<conceptual> </concept>\0 7\0", "<conceptual> \0 7\0", "<conceptual> \0 7\0"],
])("%j reads %j, and with its concepts %j", (text, plain, withConcepts) => {
  expect(stripRememberAndConceptTags(text)).toBe(plain);
  expect(stripRememberTags(text)).toBe(withConcepts);
});

test("citations are found with their places", () => {
  // The end index is exclusive: the tag starts at 1 and is 24 long, which gives 25. A citation
  // that is no number is left out.
  expect(parseCitationTags("A<citation> 3 </citation>B<citation>x</citation>")).toEqual([
    { citationId: 3, rawTag: "<citation> 3 </citation>", startIndex: 1, endIndex: 25 },
  ]);
});

const cards = '[{"question":"What is $\\\\frac{1}{2}$?\\n","n":1.5,"isGood":true},{"answer":"\\"A\\""}]';

test("of a list that grows there is always a list, and whole items stay", () => {
  const whole = JSON.parse(cards);
  for (let length = 1; length <= cards.length; length++) {
    const read = parsePartialJson(`Here:\n\`\`\`json\n${cards.slice(0, length)}`) as unknown[];
    expect(Array.isArray(read)).toBe(true);
    // The first item is compared only once a second exists, as until then it may be incomplete.
    if (read.length === 2) expect(read[0]).toEqual(whole[0]);
  }
  expect(parsePartialJson(`${cards}\n\`\`\`\nDone.`)).toEqual(whole);
});

// Inside dollar signs "\frac" stays a command, while "\t" after the closing one becomes a tab. An
// unreadable value is dropped with its key, and "__proto__" becomes an ordinary key.
test.each([
  ['{"a":"$\\frac{1}{2}$ and\\tb"}', { a: "$\\frac{1}{2}$ and\tb" }],
  ['{"a":"raw\nbreak","b":nonsense,"__proto__":{"x":1}}', { a: "raw\nbreak", ["__proto__"]: { x: 1 } }],
  ["Sorry, I cannot.", undefined],
])("%j is read as %j", (text, value) => {
  expect(parsePartialJson(text)).toEqual(value);
});

test("an object that lacks its ends is read, a list that does is not", () => {
  // Two braces are missing, so the third attempt succeeds. Added braces can never close a list, so
  // the last error is thrown.
  expect(fuzzyParseJSON('{"a": {"b": 1')).toEqual({ a: { b: 1 } });
  expect(() => fuzzyParseJSON("[1, 2")).toThrow();
});

// A run is cut only from the fifth copy on, so "aaaa" stays. Units that contain a digit are
// skipped.
test.each([
  ["hmmmmmmm", "hmmmm"],
  ["no no no no no no end", "no no no no end"],
  ["About 1000000 people, 0.000001 or 11111111", "About 1000000 people, 0.000001 or 11111111"],
  ["aaaa", "aaaa"],
])("%j is cleaned to %j", (text, cleaned) => {
  expect(collapseRepeatedSubstrings(text)).toBe(cleaned);
});

test("fields end where the next one begins, also while the last one grows", () => {
  const keys = ["CONCEPT", "QUESTION", "ANSWER"] as const;
  // "What:" is not among the keys, so it does not end the question.
  expect(parseKeyedFields("CONCEPT: Cell\nQUESTION: What: a wall? ANSWER: A mem", keys)).toEqual({
    CONCEPT: "Cell",
    QUESTION: "What: a wall?",
    ANSWER: "A mem",
  });
  expect(parseKeyedFields("NONE", keys)).toEqual({});
});
