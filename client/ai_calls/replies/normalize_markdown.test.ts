/*
 * Pins down the exact text that comes out when model replies are normalized, step tags repaired,
 * glued formulas merged and half-written ends held back. Most cases are pairs of input and
 * expected output, run one by one with no shared state. Two tests work differently: one limits the
 * time spent on openers that are never closed, the other feeds a text in growing prefixes, as a
 * streamed reply would arrive.
 */
import { expect, test } from "vitest";
import { collapseLineBreaks, mergeGluedInlineLatex, protectLineStartInlineLatex } from "./inline_latex.ts";
import { normalizeAiMarkdown } from "./normalize_markdown.ts";
import { withoutBegunEnd } from "./split_latex.ts";
import { normalizeStepTags } from "./step_tags.ts";

// Many cases depend on the order of the steps. Code is encoded first, so "`x = $y$`" holds %24
// instead of dollar signs when formulas are sought. "[ a+b ]" has blanks at both ends and becomes
// a display formula, trimmed and encoded to a%2Bb. "[1, 2, 3]" has neither those blanks nor a sign
// such as "=" or "^", so it stays.
test.each([
  ["Energy is $E = mc^2$.", "Energy is <inline-latex>E%20%3D%20mc%5E2</inline-latex>."],
  ["It costs $5 and $10", "It costs $5 and $10"],
  ["De 5 $ à 10 $, $ x^2 $", "De 5 $ à 10 $, <inline-latex>x%5E2</inline-latex>"],
  ["5 $ = 4 €, 10 $ = 8 €; $ 5 a $ 6", "5 $ = 4 €, 10 $ = 8 €; $ 5 a $ 6"],
  ["| Cost | $ | $ |", "| Cost | $ | $ |"],
  ["| Price ($) | Cost ($) |", "| Price ($) | Cost ($) |"],
  ["the mass $ m $", "the mass <inline-latex>m</inline-latex>"],
  ["$x$은, $x$y", "<inline-latex>x</inline-latex>은, $x$y"],
  ["$$x^2$$", "\n\n```latex\nx%5E2\n```\n"],
  ["\\[x\\] and [$]y[/$]", "\n\n```latex\nx\n```\n and <inline-latex>y</inline-latex>"],
  ["[ a+b ]", "\n\n```latex\na%2Bb\n```\n"],
  ["[Your address]\n[1, 2, 3]\n[[My note]]", "[Your address]\n[1, 2, 3]\n[[My note]]"],
  ["\\(x\\)", "<inline-latex>x</inline-latex>"],
  ["<inline_latex>a*b</inline_latex>", "<inline-latex>a%2Ab</inline-latex>"],
  ["```\na = b\n", "```\na%20%3D%20b\n```"],
  ["  ```js\r\n  a\r\n  ```", "  ```js\n%20%20a\n  ```"],
  ["`x = $y$`", "`x%20%3D%20%24y%24`"],
  ["Press the ` key.\n\nThen press `Enter`", "Press the ` key.\n\nThen press `Enter`"],
  ["<code class='a'>1 &lt; 2</code>", "`1%20%3C%202`"],
  ["|a|b|\n\n\u200B\n|---|:---:|\n\n|1|2|\n\nend", "|a|b|\n|---|:---:|\n|1|2|\n\nend"],
  ["|a|\n\n\n|---|\n|1|\n\n|2|", "|a|\n|---|\n|1|\n|2|"],
  ["{?} {? capital} {?capital}", '<FillInBlank/> <FillInBlank hint="capital"/> {?capital}'],
  ['{? the "big" one}', '<FillInBlank hint="the &quot;big&quot; one"/>'],
  ["**x**  \ny", "**x**<br>\ny"],
  ["**Note** $x$", "**Note**&nbsp;<inline-latex>x</inline-latex>"],
  ["<B>bold</ b>", "<strong>bold</strong>"],
  ['<show_help topic="a">', '<show-help topic="a">'],
  ["-\u00A0item", "- item"],
  ["if a<b and c>d, use List<String> a", "if a&lt;b and c>d, use List&lt;String> a"],
  ['<td colspan="2">x</td><https://a.example>', '<td colspan="2">x</td><https://a.example>'],
])("%j becomes %j", (text, expected) => {
  expect(normalizeAiMarkdown(text)).toBe(expected);
});

// With inlineMath the step for display formulas is skipped, and dollar signs left outside formulas
// become &#36;. With plainText no other step runs: the text between formulas is escaped sign by
// sign, so "*" turns into &#42;.
test.each([
  ["$$x^2$$ for $5", { inlineMath: true }, "<inline-latex>x%5E2</inline-latex> for &#36;5"],
  [
    "a*b costs $5, \\$6 and $x$",
    { plainText: true },
    "a&#42;b costs &#36;5, &#36;6 and <inline-latex>x</inline-latex>",
  ],
])("%j with %j becomes %j", (text, options, expected) => {
  expect(normalizeAiMarkdown(text, options)).toBe(expected);
});

// A pattern that searched to the end of the text from each of the 8000 openers would take
// quadratic time. Patterns that stop at the next opener avoid this; keep that when changing them.
test("text that opens what it never closes takes no longer for that", () => {
  for (const opened of [" $$x", "\\(x", "<code>", "[$]", "<b a=", "`\n\n", "|a|\n\n", "<inline-latex>"]) {
    const start = performance.now();
    normalizeAiMarkdown(opened.repeat(8000));
    expect(performance.now() - start, opened).toBeLessThan(1000);
  }
});

// An open step ends where the next begins, end tags without a start vanish, and fenced code is
// left alone. A step directly in alternative steps gets a list of its own.
test.each([
  ["<step>One<step>Two", "<steps><step>One</step><step>Two</step></steps>"],
  ["a</step>b</steps>c</alt-steps>", "abc"],
  ["```\n<step>\n```", "```\n<step>\n```"],
  ["<alt-steps><step >a<steps>b", "<alt_steps><steps><step>a</step></steps></alt_steps><steps>b</steps>"],
])("the steps %j become %j", (text, expected) => {
  expect(normalizeStepTags(text)).toBe(expected);
});

// In "H$_2$O, CO$_2$." the index takes "H" before it and "O" after it. "O, CO" is more than one
// word, so a second formula starts at "CO" and also takes the full stop. "a$b$c" stays, since "b"
// is neither an index nor a command.
test.each([
  ["a $x$ b", "a $x$ b"],
  ["H$_2$O, CO$_2$.", "$\\text{H}_2\\text{O}$, $\\text{CO}_2.$"],
  ["10$^{5}$m$^2$ long", "$10^{5}\\text{m}^2$ long"],
  ["5 $\\mu$m, 3$\\times$10", "5 $\\mu\\text{m}$, $3\\times10$"],
  ["a$b$c", "a$b$c"],
  ["`echo a$b_c$d`", "`echo a$b_c$d`"],
  ["It costs 5$ and x_1 is 6$ more", "It costs 5$ and x_1 is 6$ more"],
])("%j with its formulas as one is %j", (text, merged) => {
  expect(mergeGluedInlineLatex(text)).toBe(merged);
});

test("texts are made fit for one line, and formulas for its start", () => {
  expect(collapseLineBreaks("a  \n\n  b")).toBe("a b");
  // The invisible sign goes after the indentation, directly before the tag.
  expect(protectLineStartInlineLatex("a\n  <inline-latex>")).toBe("a\n  \u200B<inline-latex>");
});

test("while a text grows, formulas and tags come whole, and nothing else waits", () => {
  const text = "It is $x^{2}$ for $5, $$y$$ or \\(z\\) in <b>bold</b> if 3 < 4.";
  for (let length = 1; length <= text.length; length++) {
    const shown = withoutBegunEnd(text.slice(0, length));
    // Removes everything that is complete or an ordinary sign, so a "$", "<" or "\" that remains
    // would belong to something half-written.
    const left = shown.replace(/\$x\^\{2\}\$|\$\$y\$\$|\\\(z\\\)|<\/?b>|\$5| < /g, "");
    expect(left).not.toMatch(/[$<\\]/);
    // At most seven signs may be held back at any moment.
    expect(length - shown.length).toBeLessThan(8);
  }
  // In an open fence "<" is code, so it does not wait for its end.
  expect(withoutBegunEnd("```html\n<div cla")).toBe("```html\n<div cla");
  // Finished formulas are merged with their words, while the unfinished index is cut off together
  // with its dollar sign.
  expect(withoutBegunEnd("Then Ca$^{2+}$ and CO$_2")).toBe("Then $\\text{Ca}^{2+}$ and CO");
  expect(withoutBegunEnd("About 3$\\tim")).toBe("About 3");
});
