/*
 * Checks how plain text becomes a tree of lines and how marks within a line are read. `shown` and
 * `marked` turn the result into short strings, so that each case is an input beside its expected
 * picture. The last test bounds the time for long runs of opening signs.
 */
import { expect, test } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import type { CopiedLine } from "./copied_lines.ts";
import { textToLineTree } from "./text_lines.ts";

/** Lines as an outline, with what they are in front and marks in braces. */
function shown(lines: readonly CopiedLine[], indent = ""): string {
  // Every line starts with a line break, which is why the expected outlines do too. Children are
  // indented by two spaces per level, whatever the input used.
  return lines
    .map(({ key, value, kind, children }) => {
      const texts = [key, value].filter((text) => text !== undefined).map((text) => marked(text!));
      // Without its quotes the kind {"cardDelimiter":"::"} reads {cardDelimiter:::}, where the
      // first colon is the separator.
      const what = kind ? `${JSON.stringify(kind).replaceAll('"', "")} ` : "";
      return `\n${indent}${what}${texts.join(" | ")}${shown(children, `${indent}  `)}`;
    })
    .join("");
}

function marked(text: RichText): string {
  return text
    .map((item) => {
      if (typeof item === "string") return item;
      const { i, text: words, ...marks } = item as unknown as Record<string, unknown>;
      // Any string id becomes 1, so the expectations need not know the real one. They show that a
      // piece belongs to a cloze, not that two pieces share the same cloze.
      if (typeof marks.cId === "string") marks.cId = 1;
      const fields = Object.entries(marks).map(([name, value]) => (value === true ? name : `${name}=${value}`));
      // The type is named unless it is "m": bold words give `<b:two>`, a formula `<x :x^2>`. An
      // item without words ends in a bare colon.
      return `<${i === "m" ? "" : `${i} `}${fields.join(",")}:${words ?? ""}>`;
    })
    .join("");
}

// Depth follows the order of indentations, not their width: with 0, 2, 6 and 2 spaces, c is one
// level below b and d is beside b. A row further left than the first still stays at the top level.
// In the row with both `::` and `>>`, the `::` inside `std::vector` is passed over and the card is
// split at `>>`.
test.each([
  ["levels by any indentation", "a\n  b\n      c\n  d\ne", "\na\n  b\n    c\n  d\ne"],
  ["tabs, list signs and empty rows", "* a\n\n\t• b\r\n- c", "\na\n  b\nc"],
  ["a text that begins further right", "    a\n  b", "\na\nb"],
  ["a list belongs to the line before it", "Milk:\n- a\n- b\nAfter", "\nMilk:\n  a\n  b\nAfter"],
  [
    "sections below their headings",
    "# A\ntext\n## B\nx\n# C",
    "\n{headingLevel:1} A\n  text\n  {headingLevel:2} B\n    x\n{headingLevel:1} C",
  ],
  [
    "to-dos and numbers",
    "- [x] a\n- [ ] b\n1. c\n{{[[TODO]]}} d",
    "\n{todo:done} a\n{todo:open} b\n{isListItem:true} c\n{todo:open} d",
  ],
  [
    "a block of code stays one line",
    "```ts\nif (a) {\n  b **c**\n}\n```\nd",
    "\n{codeLanguage:ts} if (a) {\n  b **c**\n}\nd",
  ],
  [
    "quotes, dividers and tables",
    "> a\n---\n| b | c |\n|---|---|\n| d | e |",
    "\n{isQuote:true} a\n{isDivider:true} \nb | c\nd | e",
  ],
  [
    "cards, but not the signs of programs",
    "Cell :: unit\nstd::vector is >> fast\nx <> y",
    "\n{cardDelimiter:::} Cell | unit\n{cardDelimiter:>>} std::vector is | fast\n{cardDelimiter:<>} x | y",
  ],
  [
    "answers in the lines below",
    "Q >>>\n  a\n  b",
    "\n{cardDelimiter:>>} Q\n  {isCardItem:true} a\n  {isCardItem:true} b",
  ],
])("%s", async (_, text, outline) => {
  expect(shown(await textToLineTree(text))).toBe(outline);
});

// Besides marks that take effect, these cases hold signs that must stay words: stars between
// spaces, underscores inside a_b_c, prices, and links whose target is no web address.
test.each([
  ["a **b *c* d** `x*y*`", "a <b:b ><b,l:c><b: d> <q:x*y*>"],
  ["2 * 3 * 4, a_b_c, **, *a", "2 * 3 * 4, a_b_c, **, *a"],
  [
    "[t](https://a.b/c_(d)) [no](b.md) [x](javascript:alert(1))",
    "<linkUrl=https://a.b/c_(d):t> [no](b.md) [x](javascript:alert(1))",
  ],
  ["see https://a.b/c, then", "see <linkUrl=https://a.b/c:https://a.b/c>, then"],
  [
    "[[Cell]] {{one **two**}} {{c1::x::hint}}",
    "<refersTo=Cell:Cell> <cId=1:one ><cId=1,b:two> <cId=1:x><clozeHint:hint>",
  ],
  ["$x^2$ costs $5 and $6, $$y$$", "<x :x^2> costs $5 and $6, <x block:y>"],
  ["![a](https://a.b/c.png =20x10)", "<i url=https://a.b/c.png,title=a,width=20,height=10:>"],
  ["\\*a\\* ~~b~~ ^^c^^", "*a* <str:b> <highlight=3:c>"],
])("marks within a line: %s", async (text, shownText) => {
  const [line] = await textToLineTree(text);
  expect(marked(line.key)).toBe(shownText);
});

test("no text of signs takes long", async () => {
  const start = performance.now();
  // 20,000 repeats make up to 80,000 characters for `**~~`. None of these openings finds a proper
  // end, so a parser that searched the rest of the text again for each would exceed the two
  // seconds allowed for all eight.
  for (const sign of ["[[", "**", "`", "{{", "[](", "$", "**~~", "^^_"]) await textToLineTree(sign.repeat(20_000));
  expect(performance.now() - start).toBeLessThan(2000);
});
