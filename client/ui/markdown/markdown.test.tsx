/*
 * Renders texts to static HTML and compares the markup, first for SanitizedMarkdownView alone and
 * then for ReplyView, which prepares formulas, steps and tutor tags before it hands the text on.
 * Effects do not run in such a render, so what a component does after mounting, such as loading a
 * typesetter, does not show in the results.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import { ReplyView } from "./reply_view.tsx";
import { SanitizedMarkdownView } from "./sanitized_markdown_view.tsx";

/**
 * Without a contentSource the text counts as a model's. The back reference \1 takes off the
 * wrapper whichever tag it has, and the s flag lets the content span several lines.
 */
const show = (text: string, contentSource?: "authored") =>
  renderToStaticMarkup(<SanitizedMarkdownView contentSource={contentSource}>{text}</SanitizedMarkdownView>).replace(
    /^<(\w+) class="markdown">(.*)<\/\1>$/s,
    "$2",
  );
/**
 * Order counts, as strings are compared whole: the link in place of an image has target before
 * rel, a link of the text itself has rel first.
 */
const web = 'target="_blank" rel="noopener noreferrer"';

test.each([
  ["a<script>alert(1)</script>b", "ab"],
  ['<iframe src="https://a.example"></iframe>', ""],
  ["<blink>hi</blink>", "hi"],
  ["<foo/>", "&lt;foo&gt;"],
  [
    "[x](ftp:x) [y](/relative) [j](javascript:alert(1)) [z](mailto:a@a.example)",
    'x y j <a href="mailto:a@a.example" title="mailto:a@a.example" rel="noopener noreferrer">z</a>',
  ],
  [
    "![cell](https://evil.example/?q=1)",
    `<a href="https://evil.example/?q=1" title="https://evil.example/?q=1" ${web}>cell</a>`,
  ],
  ["![x](data:image/png;base64,AA) ![y](data:text/html,a)", '<img alt="x" src="data:image/png;base64,AA"/> y'],
  [
    '<table><tr><td colspan="2" class="x" id="root" onclick="y" style="background:url(https://a.example)">a</td></tr></table>',
    '<table><tr><td colSpan="2">a</td></tr></table>',
  ],
  ['<code class="language-sql">a</code>', '<code class="language-sql">a</code>'],
  ['<input type="text"><input type="checkbox" checked>', '<input type="checkbox" disabled="" readOnly="" checked=""/>'],
  [
    '<a href="https://a.example">out <a href="https://b.example">in</a></a>',
    '<a href="https://a.example" title="https://a.example" rel="noopener noreferrer" target="_blank">out in</a>',
  ],
  [
    "[![a](https://evil.example/a.png)](https://a.example)",
    '<a href="https://a.example" title="https://a.example" rel="noopener noreferrer" target="_blank">a</a>',
  ],
  ["# root", "<h1>root</h1>"],
  ["<pre><b>a</b></pre>", "<pre>&lt;b&gt;a&lt;/b&gt;</pre>"],
])("of %j the page gets %s", (text, html) => {
  // Equality shows what was dropped, too: an attribute left over by mistake would fail here.
  expect(show(text)).toBe(html);
});

// The same kind of address becomes a link in the table above, where the source is left out;
// "authored" skips the check of known images, though not the one for schemes.
test("a person's text may show images of the web", () => {
  expect(show("![cell](https://a.example/cell.png)", "authored")).toContain('src="https://a.example/cell.png"');
});

// A formula that opens a line, an item, a quote or a step has to stay in the running text and not
// become a block. Signs glued to a word take it in, so CO$_2$ becomes \text{CO}_2.
test.each([
  ["$V$ is the voltage", "<code>V</code> is the voltage"],
  [
    "a\n\n$V$ is the voltage\n$I$ is the current",
    "<p>a</p><p><code>V</code> is the voltage\n<code>I</code> is the current</p>",
  ],
  ["- $V$ is the voltage\n- $I$ too", "<ul><li><code>V</code> is the voltage</li><li><code>I</code> too</li></ul>"],
  [
    "1. $V$ is the voltage\n2. $I$ too",
    '<ol start="1"><li><code>V</code> is the voltage</li><li><code>I</code> too</li></ol>',
  ],
  ["> $V$ is the voltage", "<blockquote><p><code>V</code> is the voltage</p></blockquote>"],
  ["Then Ca$^{2+}$ and CO$_2$ react.", "Then <code>\\text{Ca}^{2+}</code> and <code>\\text{CO}_2</code> react."],
  ["<alt-steps><step>$V$ is it</step></alt-steps>", "<div><ol><li><code>V</code> is it</li></ol></div>"],
])("formulas stay in their line: %j", (reply, html) => {
  // With no typeset result, Formula falls back to a code element with its source, which is what
  // the expected strings contain.
  const shown = renderToStaticMarkup(<ReplyView>{reply}</ReplyView>);
  // Attributes go first: the outer div carries a class, and the last pattern finds it only once it
  // is bare.
  expect(
    shown.replace(/ (?:class|role|aria-label|dir)="[^"]*"|<\/?span[^>]*>/g, "").replace(/^<div>(.*)<\/div>$/s, "$1"),
  ).toBe(html);
});

test("a reply shows its code and formulas as they were written", () => {
  const reply = "`a*b`, $x_1*y_2$ and {? capital}\n\n```js\nif (a<b) c\n```\n\nif a<b and c>d";
  const html = renderToStaticMarkup(<ReplyView>{reply}</ReplyView>);
  for (const part of [
    "<code>a*b</code>",
    "<code>x_1*y_2</code>",
    'aria-label="capital"',
    "if (a&lt;b) c",
    "a&lt;b and c&gt;d",
  ]) {
    // Parts are enough here, since wrappers and the markup around them are not the point.
    expect(html).toContain(part);
  }
});

// Tags may be written with an underscore, a step may lack its end, and the address in a tutor
// image is percent-encoded. A web address nobody gave turns into a link with the word Image, while
// image data is shown.
test.each([
  [
    "<steps><step>First *wash*</step><step>Then cut</step></steps>",
    "<ol><li>First <em>wash</em></li><li>Then cut</li></ol>",
  ],
  ["Or: <alt_steps><step>Buy it</alt_steps>", "<ol><li>Buy it</li></ol>"],
  ['See <tutor_image url="https%3A%2F%2Fevil.example%2F%3Fq"/>', ">Image</a>"],
  ['See <tutor_diagram type="x"/>this', "See this"],
  ['<tutor_image url="data%3Aimage%2Fpng%3Bbase64%2CAA"/>', '<img src="data:image/png;base64,AA" alt="Image"/>'],
])("of %j a reply shows %s", (reply, html) => {
  expect(renderToStaticMarkup(<ReplyView>{reply}</ReplyView>)).toContain(html);
});
