/*
 * Runs whole texts through `withoutWraps` and compares what comes out, written as plain rows
 * again. Each case holds a name, the text given and the text expected, so a case whose last two
 * entries are equal says that nothing may be joined there. The cases depend on widths, so a change
 * to the words of a row can change which branch it tests.
 */
import { expect, test } from "vitest";
import { withoutWraps } from "./wrapped_rows.ts";

/**
 * Its 71 letters lie between `NARROWEST` and `WIDEST`, so a paragraph with it counts as wide
 * enough to be wrapped. With "in**" below, 71 + 1 + 4 is more than 71: the word had no room, and
 * the rows are joined. The "**" is left open on purpose of the pair: cases that add "**" at once
 * close it, or a later row with another "**" would be joined for that reason alone.
 */
const full = "We as members, contributors, and leaders pledge to make **participation";

// What a number means hangs on its surroundings. "3. October 1990" goes on with the sentence, as
// no entry 2 came before and no item follows; with "5. May" below, or behind "2. How?", it is an
// item, and a heading makes the count start anew. Short rows stay apart in a paragraph, but are
// joined in an entry: "- Milk and" has 10 letters, and 10 + 1 + 5 for "bread" is more than the
// widest row. The row of 60 signs without blanks needs room for only one more sign, and is joined
// without a blank.
test.each([
  ["a wrapped paragraph is one row", `${full}\nin** our\n\ncommunity`, `${full} in** our\n\ncommunity`],
  ["so is an entry of a list", "- Milk and\n  bread\n- tea", "- Milk and bread\n- tea"],
  ["and a quote", `> ${full}\n> in** it`, `> ${full} in** it`],
  ["a word that had room begins a line", `${full} in** it\nName: a\nAge: 3`, `${full} in** it Name: a\nAge: 3`],
  [
    "a text goes on where its sentence does",
    "Returns the next one after the place, if `forward` is\ntrue, or the one before it. It moves across pairs (when\nthey are joined by a sign) and marks.\nNothing else.",
    "Returns the next one after the place, if `forward` is true, or the one before it. It moves across pairs (when they are joined by a sign) and marks.\nNothing else.",
  ],
  [
    "a long address begins a row",
    "It is released under an\n[MIT license](https://a.b/c/d/e/f/g/h/i/j/k/license).",
    "It is released under an [MIT license](https://a.b/c/d/e/f/g/h/i/j/k/license).",
  ],
  [
    "links in rows of their own are a list",
    "[a](https://a.b/c)\n[b](https://a.b/d)",
    "[a](https://a.b/c)\n[b](https://a.b/d)",
  ],
  ["a list within a quote", "> - a\n>   - b\n>     c", "> - a\n>   - b c"],
  ["short rows are lines", "Dear Ann,\nthanks\nBen", "Dear Ann,\nthanks\nBen"],
  ["so are two sentences", `${full}** here.\nThe next`, `${full}** here.\nThe next`],
  ["a day within a sentence", `${full}** since\n3. October 1990`, `${full}** since 3. October 1990`],
  ["but not a list", `${full}** since\n3. October\n5. May`, `${full}** since\n3. October\n5. May`],
  ["nor its first item", `${full}** since\n1. October`, `${full}** since\n1. October`],
  [
    "nor a question behind the answer to the one before it, wherever that stands",
    `1. Why?\n\n   ${full}**\n2. How?\n\n${full}**\n3. When?`,
    `1. Why?\n\n   ${full}**\n2. How?\n\n${full}**\n3. When?`,
  ],
  ["a day below the heading that ends a list", `2. a\n# b\n${full}** on\n3. May`, `2. a\n# b\n${full}** on 3. May`],
  ["a link goes on", "See [the\nproposals](https://a.b) now", "See [the proposals](https://a.b) now"],
  ...[
    "2024-01-05 Met Anna in the park, where we spoke about the trip to Spain\n2024-01-06 Rain all day, so I read the book about cells that Tom had lent\n2024-01-07 Work, and then to the cinema with Ben, who had chosen a film",
    "**Q:** Which part of the cell makes most of the energy that it needs to\n**A:** The mitochondrion, which has a membrane of its own, and some DNA as\n**Q:** Which part holds the plan of the cell, and is copied before it can",
    "We met Anna in the park and spoke about the trip to Spain for an hour.\nIt rained all day, so I read the book about cells that Tom has lent me.\nWork took long, and then we went to the cinema to see a film with Ben.",
  ].map((rows) => ["a journal keeps its rows", rows, rows]),
  ...[
    "- Which part makes the energy?\n  a. The mitochondrion\n  b. The nucleus\n  c. The wall",
    `${full}** is\nA) the one that has a membrane of its own, and some DNA as well\nB) none of them`,
    "- Causes\n  i. Smoking\n  ii. Diet",
  ].map((rows) => ["answers to choose from keep their rows", rows, rows]),
  ["an abbreviation is no answer", `${full}** wie\nz. B. hier`, `${full}** wie z. B. hier`],
  ["hard breaks stay", `${full}**  \nb\\\nc`, `${full}**  \nb\nc`],
  [
    "what has a sign of its own stays",
    `${full}**\n- a\n${full}**\n# b\n${full}**\nc >> d\n${full}**\n| e |`,
    `${full}**\n- a\n${full}**\n# b\n${full}**\nc >> d\n${full}**\n| e |`,
  ],
  ["code stays as it is", `\`\`\`\n${full}\nin\\\n# b\n\`\`\``, `\`\`\`\n${full}\nin\\\n# b\n\`\`\``],
  ["code without fences gets them", "Install:\n\n    a *b*\n\n      c\n\nd", "Install:\n\n```\na *b*\n\n  c\n```\n\nd"],
  ["but not what stands further in within a list", "- a\n\n    b", "- a\n\n    b"],
  [
    "also where that begins with blanks",
    "  - a\n\n    b\n\n# c\n\n\t- d\n\ne\n\n    - f",
    "  - a\n\n    b\n\n# c\n\n\t- d\n\ne\n\n```\n- f\n```",
  ],
  ["underlined headings", "Title\n-----\ntext\n\nBig\n===", "## Title\ntext\n\n# Big"],
  ["rows without blanks between words", `${"漢字".repeat(30)}\n漢字`, "漢字".repeat(31)],
  [
    "named links and pictures",
    "[a *b*][x] [Y][] [![c][y]][x] `[x]` [z] [[x]] [Z a]\n\n[X]: https://a.b\n[y]: img/d.png 'Title'\n[z a]:\n    <f.md>\n    \"Title\"\n[unused]: e.md\n[x]: https://c.d",
    "[a *b*](https://a.b) [Y](img/d.png) [![c](img/d.png)](https://a.b) `[x]` [z] [[x]] [Z a](f.md)\n\n[unused]: e.md\n[x]: https://c.d",
  ],
])("%s", (_, text, rows) => {
  // Blocks of code come back as objects, not as rows, so they get fences here to be compared as
  // text. A language would not show up in this.
  const read = withoutWraps(text).map((block) =>
    typeof block === "string" ? block : `\`\`\`\n${block.line.key}\n\`\`\``,
  );
  // Joined by line breaks, blank rows count too, but not where one block ends and the next begins.
  expect(read.join("\n")).toBe(rows);
});
