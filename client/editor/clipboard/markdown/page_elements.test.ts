/*
 * Each case runs a text through the same path: it is split into rows, blocksOf gathers these,
 * withoutElements rewrites them, and the outcome is written back as one text to compare. Cases
 * that expect their own input guard what must stay, such as comparisons, formulas and code.
 */
import { expect, test } from "vitest";
import { blocksOf } from "./blocks.ts";
import { withoutElements } from "./page_elements.ts";

// A row holds the title that "%s" prints, the text given and the text expected. An expected text
// can't have two blank rows together, nor blanks at its ends, as the comparison removes them.
test.each([
  [
    "a row of linked pictures in the middle",
    '<p align="center">\n  <a href="https://a.b/?c=1&amp;d=2">\n    <img src="img/e f.png" alt="E" width="40"/>\n  </a>\n</p>\nf',
    "[![E|40](<img/e f.png>)](https://a.b/?c=1&d=2)\n\nf",
  ],
  [
    "a link around a heading and more",
    '<a href="b">\n<span><h1>A</h1></span>\n<hr>\n<p>c <b>d</b></p>\n</a>',
    "# [A](b)\n\n---\n\n[c <b>d</b>](b)",
  ],
  ["a heading, and what can be opened", "<h2>A</h2>\n<details><summary>B</summary></details>", "## A\n\nB"],
  [
    "a table, with or without names",
    "<table><tr><th>A\n<tr><td><p>b|c</p>\n<p>d</p></td></tr></table>\n\n<table><tr><td>e</td></tr></table>",
    "| A |\n| --- |\n| b\\|c<br>d |\n\n|  |\n| --- |\n| e |",
  ],
  ["lists", "<ul><li>a<ol><li>b</li></ol></li></ul>", "- a\n\n  - b"],
  ["text as it stands", "<pre>\n*a*\n\n    b\n</pre>", "```\n*a*\n\n    b\n```"],
  ["also with fences in it", "<pre><code>```\nA->>B\n```</code></pre>\nc", "```\n```\nA->>B\n```\n```\nc"],
  [
    "what compares, also in a formula",
    "If 0<a and b>0, n<p and p>2, $0<b>0$ H<sub>2</sub>O\n\n<p>c <details open>\nd",
    "If 0<a and b>0, n<p and p>2, $0<b>0$ H<sub>2</sub>O\n\nc\n\nd",
  ],
  ["in a list, only its own entry", "- a\n\n  <p>b\n  c</p>\n- d", "- a\n\n  b c\n\n- d"],
  [
    "letters by their names",
    "M&uuml;ller &Uuml;&yuml;&frac12; &bdquo;so&shy;&ldquo; &nosuch;",
    "Müller Üÿ½ „so“ &nosuch;",
  ],
  ["keys and signs by their names", "<kbd><b>A</b></kbd> &lt;b&gt; &copy; &#x41;", "`A` \\<b\\> © A"],
  [
    "what plays",
    '<iframe src="https://a.b" width="3"></iframe> <video src="c.mp4" controls/>',
    "<https://a.b> ![](c.mp4)",
  ],
  ["what was hidden is one line", "<!-- a\n- *b* -->", "\\<!-- a<br>- \\*b\\* --\\>"],
  [
    "no names in brackets, and no code",
    "cp <source> List<T> \\<p> `<p>x</p>`\n```\n<p>&lt;</p>\n```",
    "cp <source> List<T> \\<p> `<p>x</p>`\n```\n<p>&lt;</p>\n```",
  ],
])("%s", (_, text, rows) => {
  // Blocks that aren't strings pass through withoutElements untouched, so "&lt;" in a fence stays.
  // They get three backticks here whatever they hold, hence the doubled fences around "A->>B".
  const read = withoutElements(blocksOf(text.split("\n"), true)).map((block) =>
    typeof block === "string" ? block : `\`\`\`\n${block.line.key}\n\`\`\``,
  );
  // Neighbouring elements each bring their own breaks, so their number isn't tested, only that
  // there is a blank row. Single breaks count, as between rows of a table.
  expect(
    read
      .join("\n")
      .trim()
      .replace(/\n{2,}/g, "\n\n"),
  ).toBe(rows);
});
