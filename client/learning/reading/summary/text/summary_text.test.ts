/*
 * Pins down, with literal strings in and exact results out, how the text of a summary is cut,
 * marked and cleaned. The helpers fall into four groups: places to stop at, names of concepts,
 * replies of models, and the markdown itself. They are called directly, without a page or a model,
 * and no test leaves state for another. Many inputs put two rules against each other, so an
 * expected value often shows which one wins.
 */
import { expect, test } from "vitest";
import {
  insertCheckUnderstandingMarkers,
  splitMarkdownAtCheckUnderstandingMarkers,
  withoutCheckUnderstandingMarkers,
} from "./check_understanding.ts";
import { assignConceptNamesToSummaryBlocks, markConceptNames } from "./concept_names.ts";
import {
  parseConceptMapping,
  parseKeyConcepts,
  parsePagesOfHeaders,
  parsePickedSentence,
  pickFocusedHeaders,
} from "./enrichment_replies.ts";
import {
  extractStandaloneImages,
  highlightSentence,
  isRefusal,
  narrowOutlineToTopics,
  plainTextOfSummary,
  spaceAfterFormulas,
  splitSummaryIntoHeaderSections,
  tidySummary,
} from "./summary_markdown.ts";

/**
 * Stands in for the key function that callers hand over. Keys in the results are therefore lower
 * case, as "cells" and "a", while titles come back as they were written.
 */
const keyOf = (title: string) => title.trim().toLowerCase();

test("a place to stop at becomes a line of its own, with all that it closes", () => {
  const { markdownLinesWithMarkers: lines, markerSectionTextById } = insertCheckUnderstandingMarkers([
    "# Cells",
    "They live.<Check_Understanding /> They divide.",
    "Slowly.<check_understanding/>",
  ]);
  // Ids count from 0 in the order of the tags, whatever case a tag is written in. The text of the
  // second marker starts behind the first one, not at the header again.
  const [first, second] = ["[[[CHECK_UNDERSTANDING_MARKER_0]]]", "[[[CHECK_UNDERSTANDING_MARKER_1]]]"];
  expect(lines).toEqual(["# Cells", "They live.", first, " They divide.", "Slowly.", second]);
  expect([...markerSectionTextById]).toEqual([
    ["check-understanding-0", "# Cells\nThey live."],
    ["check-understanding-1", "They divide.\nSlowly."],
  ]);
  // Only the marker itself is taken out. The line breaks on both sides stay with the neighbouring
  // pieces, and no empty piece follows a marker at the very end.
  expect(splitMarkdownAtCheckUnderstandingMarkers(lines.join("\n"))).toEqual([
    { type: "markdown", markdown: "# Cells\nThey live.\n" },
    { type: "check_understanding", markerId: "check-understanding-0" },
    { type: "markdown", markdown: "\n They divide.\nSlowly.\n" },
    { type: "check_understanding", markerId: "check-understanding-1" },
  ]);
  expect(withoutCheckUnderstandingMarkers("a<check_understanding/>b")).toBe("ab");
});

// The first two are saved by a word they share with the outline, such as "nucleus". The list
// shares none, since "round" is not in the outline, and passes only because its bullet is tested
// before the words.
test.each<[string, string, boolean]>([
  ["two paragraphs without a heading", "The nucleus holds the DNA.\n\nIts membrane has pores.", false],
  ["the same in Japanese", "細胞核はDNAを保持する。", false],
  ["a list", "- It is round", false],
  ["an excuse", "I'm sorry, but I can't help with that request.", true],
  ["nothing yet", " ", false],
])("a model has refused to write: %s", (_, text, expected) => {
  expect(isRefusal(text, "# Nucleus\n- The nucleus stores DNA\n- 細胞核にはDNAがある。")).toBe(expected);
});

test("a concept belongs to the first block that names it as a word", () => {
  // Block "a" has the name only in a header, in code and in a formula, and none of these count.
  // "Ion" therefore goes to "b", and "ion" is dropped as the same name in another case. "膜" is
  // found inside a longer run, as Chinese has no blanks between words.
  const blocks = [
    { blockKey: "a", blockMarkdown: "# Ion\nThe concentration of `ion` in $ion_1$" },
    { blockKey: "b", blockMarkdown: "Ions and the ion pump" },
    { blockKey: "c", blockMarkdown: "细胞膜 and ion" },
  ];
  const named = assignConceptNamesToSummaryBlocks(blocks, ["Ion", "ion", "ion pump", "膜", "ATP"]);
  expect([...named]).toEqual([
    ["b", ["Ion", "ion pump"]],
    ["c", ["膜"]],
  ]);
});

// The longer name takes "ion pump" whole, so "ion" is marked at its next place, inside "ions".
// Link texts and formulas are passed over, and the text keeps its own case.
test.each([
  [["ion", "ion pump"], "The ion pump moves ions", "The <c>ion pump</c> moves <c>ion</c>s"],
  [["C++ (new)"], "In [C++ (new)](x), c++ (new)!", "In [C++ (new)](x), <c>c++ (new)</c>!"],
  [["x"], "**x** and $x^2$", "**<c>x</c>** and $x^2$"],
])("%j are marked where they stand first in %j", (names, text, marked) => {
  expect(markConceptNames(text, names, "c")).toBe(marked);
});

test("concepts of the outline are read in any form of list, and once", () => {
  // "- osmosis" repeats the first concept in another case, so the first spelling stays. Mapped
  // names likewise come back as the two lists spell them, not as the reply does.
  const concepts = parseKeyConcepts("1. CONCEPT: Osmosis\n- osmosis\n* concept: Cell wall\nNONE\n");
  expect(concepts).toEqual(["Osmosis", "Cell wall"]);
  const notes = ["osmosis (water)", "Wall"];
  const map = (output: string) => Object.fromEntries(parseConceptMapping(output, concepts, notes));
  expect(map("MAP\tOUTLINE: Osmosis\tNOTE: Osmosis (water)")).toEqual({ Osmosis: "osmosis (water)" });
  expect(map("- OUTLINE=cell wall => wall\nOsmosis -> none")).toEqual({ "Cell wall": "Wall" });
  // Both names are in the lists, yet the pair is not taken: known names alone do not make a match.
  expect(map("OUTLINE: Osmosis => wall")).toEqual({});
});

test("pages are read by header, and lines of another form are passed over", () => {
  // The range 3-4 is spread out, the second 12 dropped and the rest sorted. "Walls" must not pick
  // up the 7 from the line below, and "none" leaves no entry at all.
  const output = "HEADER Cells PAGES 12, 3-4, 12\nHEADER Walls\nHere are the PAGES 7\nHEADER  Empty PAGES none";
  expect([...parsePagesOfHeaders(output, keyOf)]).toEqual([["cells", [3, 4, 12]]]);
});

test("parts for the chosen topics are those named, else all that list something, else all", () => {
  const sections = splitSummaryIntoHeaderSections(["# A", "- one", "# B", "words", "# C", "1. two"]);
  // "B" is named too, but has only plain words below it and is left out. The last case shows it
  // returned when no section given lists anything.
  expect(pickFocusedHeaders("c\nB\nc", sections, keyOf)).toEqual(["C"]);
  expect(pickFocusedHeaders("", sections, keyOf)).toEqual(["A", "C"]);
  expect(pickFocusedHeaders("", sections.slice(1, 2), keyOf)).toEqual(["B"]);
});

// Only what stands between the tags counts, in either case of the tag. Quotation marks and line
// breaks around the sentence go, and NONE means that there is no sentence.
test.each([
  ["Well: <sentence>\n“It leaks.”\n</sentence>", "It leaks."],
  ["<SENTENCE>NONE</SENTENCE>", undefined],
  ["It leaks.", undefined],
])("the sentence picked by %j is %j", (output, sentence) => {
  expect(parsePickedSentence(output)).toBe(sentence);
});

// "Does it leak?" is not in the text, so the second try drops the end sign and finds it at 0. " ?!
// " shrinks to an empty string on that try, which must not count as found at 0.
test.each([
  ["The slope is $f'(x)$. Good.", "The slope is $f'(x)$.", "<mark>The slope is $f'(x)$.</mark> Good."],
  ["Does it leak, and why", "Does it leak?", "<mark>Does it leak</mark>, and why"],
  ["Cells", "Walls.", "Cells"],
  ["Cells", " ?! ", "Cells"],
])("in %j the sentence %j is marked as it stands", (text, sentence, marked) => {
  expect(highlightSentence(text, sentence)).toBe(marked);
});

// Without a backslash, "_" or "^" between the signs, "$x$" may be money and stays. Display
// formulas are matched first and given back unchanged, so that their inner "$" cannot open an
// inline one.
test.each([
  ["$x_1$is", "$x_1$ is"],
  ["$x$is and $5", "$x$is and $5"],
  ["$$x_1$$is $$\ny_2\n$$a", "$$x_1$$is $$\ny_2\n$$a"],
])("a word right behind a formula: %j", (text, spaced) => {
  expect(spaceAfterFormulas(text)).toBe(spaced);
});

test("a summary is tidied once and for all, and parted at its headers", () => {
  // Line ends are unified before the fence is sought, since its pattern expects "\n". The header B
  // gains a blank line above it, and the four breaks below it shrink to two.
  const tidy = tidySummary("```markdown\r\n# A\r\none\r\n## B\r\n\r\n\r\n\r\ntwo\r\n```");
  expect(tidy).toBe("# A\none\n\n## B\n\ntwo");
  expect(tidySummary(tidy)).toBe(tidy);
  // "# code" stands in a fence and starts no section, and "# A #" loses its closing sign. "before"
  // gets an empty title and is never focused.
  const sections = splitSummaryIntoHeaderSections(
    ["before", "# A #", "```", "# code", "```", "## B"],
    (t) => t === "B",
  );
  expect(
    sections.map(({ headerTitle, startLineIndex, isFocused }) => [headerTitle, startLineIndex, isFocused]),
  ).toEqual([
    ["", 0, false],
    ["A", 1, false],
    ["B", 5, true],
  ]);
  expect(splitSummaryIntoHeaderSections(["only", "words"])).toEqual([]);
});

test("the outline of chosen topics has what stands below their headers", () => {
  // Choosing "B" keeps level 2 and deeper, so "### C" stays. "## D" is level 2 again, is asked
  // anew and ends the part. The chosen header itself is kept.
  const lines = ["# A", "- one", "## B", "- two", "### C", "- three", "## D", "- four"];
  expect(narrowOutlineToTopics(lines, (title) => title === "B")).toEqual(lines.slice(2, 6));
  expect(narrowOutlineToTopics(lines, () => false)).toEqual(lines);
});

test("images that may be shown go beside their part, and others stay where they are", () => {
  // Only the first image is both alone on its line and allowed. The second has an allowed address
  // but stands within a sentence, and the third is refused. The quoted "X" does not become part of
  // the address.
  const lines = [
    "# A",
    '![x](https://a.example/x.png "X")',
    "in ![y](https://a.example) words",
    "![z](https://evil.example)",
  ];
  const isShown = (url: string) => url.startsWith("https://a.example");
  const { lines: kept, imageUrlsByHeader } = extractStandaloneImages(lines, isShown, keyOf);
  expect(kept).toEqual([lines[0], lines[2], lines[3]]);
  expect([...imageUrlsByHeader]).toEqual([["a", ["https://a.example/x.png"]]]);
});

test("as plain text a summary keeps its words and formulas", () => {
  // Formulas are split off first, so the asterisks in "$a*b*c$" survive. Those in "2 * 3 * 4" stay
  // because emphasis needs a sign other than a blank right behind the asterisk.
  expect(plainTextOfSummary("## Why\n- **It** is *so*: $a*b*c$ and [here](x)\n2 * 3 * 4")).toBe(
    "Why\n• It is so: $a*b*c$ and here\n2 * 3 * 4",
  );
});
