/*
 * Pastes clipboard entries into an outline in a real browser and compares the lines that result
 * with a short notation. Each test first sets the outline with show() and places the caret by
 * mouse and keys, because paste() sends its event to whatever element has the focus. pasted() then
 * reads the notes back as one string, with the signs of a line in round brackets and the marks of
 * its words in angle ones. One page serves all the tests, so a test that changes the window or
 * reads the list of requests has to reset it itself.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openBuiltPage } from "./built_page.ts";
import { paste } from "./paste.ts";

let page: Page;
let opened: Awaited<ReturnType<typeof openBuiltPage>>;
const requests: string[] = [];
beforeAll(async () => {
  opened = await openBuiltPage("outline", { viewport: { width: 900, height: 700 } });
  page = opened.page;
  // Listens only once the page is open, so what was requested while it loaded is not in the list.
  page.on("request", (request) => requests.push(request.url()));
});
afterAll(() => opened?.close());

/** Waits for the lines, and gives them with what they are and how their words are marked. */
async function pasted(): Promise<string> {
  // Retried until the stored text is no longer empty. If something was stored before the paste,
  // this does not wait for the paste itself; callers in that position have to wait on their own.
  await expect.poll(() => page.evaluate(() => window.outlinePage.stored())).not.toBe("");
  // This function runs in the browser and can use nothing from the test's scope, so the whole
  // notation is built inside it and only the finished string comes back.
  return page.evaluate(async () => {
    await window.outlinePage.stored();
    const { notes } = window.outlinePage;
    // Goes down the tree depth first, two more blanks for each level. Every line begins with its
    // own line break, so the parts are joined with nothing between them, and each expected string
    // starts with "\n".
    const texts = (id: string, indent: string): string =>
      notes
        .shownChildren(id, "doc")
        .map((child) => {
          const { key, value } = notes.text(child);
          // These two are taken out so that they do not appear among the signs: the indentation
          // shows already which lines have children.
          const { hasChildren: _, isCollapsed: __, ...look } = notes.look(child, "doc");
          const signs = Object.entries(look).flatMap(([name, set]) =>
            set ? (set === true ? name : `${name}:${set}`) : [],
          );
          // The value, where there is one, follows the key behind " | ", so a card made from "Cell
          // :: unit" reads "Cell | unit".
          const text = [...key, ...(value ? [" | ", ...value] : [])].map((item) => {
            if (typeof item === "string") return item;
            const { i, text: words = "", ...marks } = item as unknown as Record<string, unknown>;
            return `<${[i === "m" ? [] : i, ...Object.entries(marks).map(([name, set]) => (set === true ? name : set))].flat().join(" ")}>${words}</>`;
          });
          return `\n${indent}${signs.length > 0 ? `(${signs.join(" ")}) ` : ""}${text.join("")}${texts(child, `${indent}  `)}`;
        })
        .join("");
    return texts("doc", "");
  });
}

/**
 * Clears the outline down to its title and presses Enter at the title's end, which leaves the
 * caret in a new line. The expected strings hold no empty line before the pasted ones, so the
 * paste has to take that line over rather than begin below it.
 */
async function pasteIntoEmptyLine(entries: Record<string, string>): Promise<string> {
  await page.evaluate(() => window.outlinePage.show("doc"));
  await page.locator("#title").click();
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await paste(page, entries);
  return pasted();
}

// Each row has a title, the HTML and the expected lines. Several turn on when a number is kept as
// words. A list that counts from one gives isListItem and no number. With start="2" behind a code
// block, the item becomes "2. b"; below a heading, start="21" and value="30" give "21. c" and "30.
// d". But a list with start="3" that opens the paste gives isListItem again, without its numbers.
// Items of an unordered list get no sign at all, as "inner" below "core" shows.
test.each([
  [
    "an article: sections below their headings, lists below what introduces them",
    "<h1>Cells</h1><p>They <b>live</b> <i>and</i>\n  work.</p><h2>Parts</h2><p>Two:</p><ol><li>wall</li><li>core<ul><li>inner</li></ul></li></ol><p>End</p>",
    "\n(headingLevel:1) Cells\n  They <b>live</> <l>and</> work.\n  (headingLevel:2) Parts\n    Two:\n      (isListItem) wall\n      (isListItem) core\n        inner\n    End",
  ],
  [
    "lists as a text program nests them, in a thin bold element",
    '<meta charset="utf-8"><b style="font-weight:normal;"><ul><li><p>a</p></li><ul><li><span style="font-weight:700">b</span></li></ul><li>c</li></ul></b>',
    "\na\n  <b>b</>\nc",
  ],
  [
    "lists that are paragraphs in truth",
    `<p class=MsoListParagraph style='mso-list:l0 level1 lfo1'><![if !supportLists]><span style='mso-list:Ignore'>·<span>  </span></span><![endif]>a</p><p style='mso-list:l0 level2 lfo1'>b</p>`,
    "\na\n  b",
  ],
  [
    "code: a block with its language, and a single line",
    '<pre><code class="language-js">if (a) {\n  b();\n}\n</code></pre><p>Call <code>b()</code></p><pre>one</pre>',
    "\n(isCode) if (a) {\n  b();\n}\nCall <q>b()</>\n<q>one</>",
  ],
  [
    "to-dos, quotes, dividers, tables",
    '<ul><li><input type="checkbox" checked> a</li><li>[ ] b</li></ul><blockquote>q</blockquote><hr><table><tr><th>x</th><th>y</th></tr><tr><td>1</td><td>2</td></tr></table>',
    "\n(todo:done) a\n(todo:open) b\n(isQuote) q\n(isDivider) \nx | y\n1 | 2",
  ],
  [
    "addresses, and none that runs a script",
    '<p>a<br>\n b <a href="https://a.b/c">c</a></p><p><a href="javascript:alert(1)">d</a></p>',
    "\na\nb <https://a.b/c>c</>\nd",
  ],
  [
    "cards that somebody has written down, and signs that are no Markdown here",
    "<p>Cell :: unit</p><p>2 * 3 * 4 **x**</p>",
    "\n(isConcept cardDirection:both) Cell | unit\n2 * 3 * 4 **x**",
  ],
  [
    "numbered paragraphs, and what a marker has left",
    `<p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>1.<span> </span></span><span style='background:yellow'>a</span></p><p style='mso-list:l0 level2 lfo1'><span style='mso-list:Ignore'>o</span><span style="background-color:#fdf6e3;color:red">b</span></p>`,
    "\n(isListItem) <3>a</>\n  b",
  ],
  [
    "items that say themselves how deep they stand and whether they are done",
    '<ul><li aria-level="1" aria-checked="true"><img src="data:image/png;base64,AA" aria-roledescription="checkbox"><p><s>a</s></p></li><li aria-level="2"><h3>b</h3></li><li data-checked="false">c</li></ul><details><summary>d</summary><p>e</p></details>',
    "\n(todo:done) a\n  (headingLevel:3) b\n(todo:open) c\nd\n  e",
  ],
  [
    "questions that unfold their answers, and other buttons",
    "<h2><button>Why?</button></h2><p>So.<button>Copy</button></p><h2>How?<button>Share</button></h2>",
    "\n(headingLevel:2) Why?\n  So.\n(headingLevel:2) How?",
  ],
  [
    "words that unfold their meaning",
    "<p>Most <button>ATP</button> of a cell.<button>Edit</button></p><p><button>Like</button> · 5 min</p>",
    "\nMost ATP of a cell.\n· 5 min",
  ],
  [
    "headings of a contract with their numbers, and lists without their signs",
    `<h1 style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>§ 1<span>  </span></span>Name</h1><p>a</p>
    <h1 style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>§ 2<span>  </span></span>Aim</h1>
    <p style='mso-list:l1 level2 lfo1'><span style='mso-list:Ignore'>2.1.<span>  </span></span>b</p>
    <p style='mso-list:l1 level3 lfo1'><span style='mso-list:Ignore'>(1)<span>  </span></span>c</p>
    <p style='mso-list:l1 level3 lfo1'><span style='mso-list:Ignore'>§<span>  </span></span>d</p>`,
    "\n(headingLevel:1) § 1 Name\n  a\n(headingLevel:1) § 2 Aim\n  2.1. b\n    (isListItem) c\n    d",
  ],
  [
    "slides, whose bullets are letters of another font",
    `<p style="margin-left:.25in;text-indent:-.25in"><span style="mso-special-format:bullet;font-family:Wingdings">n</span>a</p>
    <p style="margin-left:.5in;text-indent:-.25in"><span style="mso-special-format:bullet;font-family:Wingdings">l</span>b</p>`,
    "\na\n  b",
  ],
  [
    "steps with code between them, and questions that begin elsewhere",
    `<p>So:</p><ol><li>a</li></ol><pre>1\n2</pre><ol start="2"><li>b</li></ol><h2>Exam</h2><ol start="21"><li>c</li><li value="30">d</li></ol>
    <h2>List</h2><ol><li>e<p>f</p></li><li></li><li>g</li></ol><h2>Letters</h2><ol start="3" type="a"><li>h</li></ol>`,
    "\nSo:\n  (isListItem) a\n(isCode) 1\n2\n2. b\n(headingLevel:2) Exam\n  21. c\n  30. d\n(headingLevel:2) List\n  (isListItem) e\n    f\n  (isListItem) g\n(headingLevel:2) Letters\n  c. h",
  ],
  [
    "letters to which a text refers, unless the list here has the same",
    `<p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>a)</span>a</p><p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>b)</span>b</p>
    <p>c</p><ol><li>d<ol type="a"><li>e</li><li>f</li></ol></li></ol><p>g</p><ol><li style="list-style-type: upper-roman">h<ol><li>i</li></ol></li></ol>`,
    "\na) a\nb) b\nc\n  (isListItem) d\n    (isListItem) e\n    (isListItem) f\ng\n  I. h\n    (isListItem) i",
  ],
  [
    "numbers to which a text refers, where the list here has letters, and clauses that were copied from the third on",
    `<p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>(1)</span>a</p><p style='mso-list:l0 level2 lfo1'><span style='mso-list:Ignore'>1.</span>b</p>
    <p style='mso-list:l0 level2 lfo1'><span style='mso-list:Ignore'>2.</span>c as in No. 1</p><p>d</p><ol><li>e<ol><li>f</li></ol></li></ol><p>g</p>
    <p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>(3)</span>h</p><p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>(4)</span>i</p>`,
    "\n(isListItem) a\n  1. b\n  2. c as in No. 1\nd\n  (isListItem) e\n    (isListItem) f\ng\n  (3) h\n  (4) i",
  ],
  [
    "a list that was copied from its middle, and numbered paragraphs that a text parts",
    `<ol start="3"><li>a</li><li>b</li></ol><p>So:</p><p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>1.</span>c</p><p>d</p>
    <p style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>2.</span>e</p>`,
    "\n(isListItem) a\n(isListItem) b\nSo:\n  (isListItem) c\nd\n  2. e",
  ],
  [
    "a footnote that begins with a year, right behind its number",
    `<p>a<a class="sdfootnoteanc" href="#sdfootnote1sym"><sup>1</sup></a>.</p>
    <div id="sdfootnote1"><p><a class="sdfootnotesym" href="#sdfootnote1anc">1</a>1756, <i>b</i></p></div>`,
    "\na<sup>1</>.\n1 1756, <l>b</>",
  ],
  [
    "readings above Japanese words",
    "<p>a</p><p><ruby>食<rp>(</rp><rt>た</rt><rp>)</rp></ruby>べる</p>",
    "\na\n食<sup>た</>べる",
  ],
  [
    "a table with paragraphs in its cells, and one that is only a layout",
    "<table><tr><td><p>a</p><p>b</p></td><td><p>c</p></td></tr><tr><td></td><td></td></tr></table><table><tr><td><h2>d</h2></td><td>e</td></tr></table>",
    "\na b | c\n(headingLevel:2) d\n  e",
  ],
  [
    "typeset formulas, by their source",
    '<p>so <span class="katex"><span class="katex-mathml"><math><mi>x</mi><annotation encoding="application/x-tex">x^2</annotation></math></span><span class="katex-html">x2</span></span> and <span class="mwe-math-element"><img src="https://a.b/c.svg" alt="{\\displaystyle y}"></span></p><p><span data-mathml="&lt;math&gt;"><nobr aria-hidden="true">z</nobr><span><math><mi>z</mi></math></span></span></p>',
    "\nso <x>x^2</> and <x>y</>\n<x>z</>",
  ],
  [
    "code with an element for each row",
    '<div style="font-family: Menlo, monospace; white-space: pre"><div><span>a</span> {</div><br><div>  b</div></div>',
    "\n(isCode) a {\n\n  b",
  ],
  [
    "a mail without formatting, with its subject",
    '<h3>Roof</h3><pre wrap="">Dear Ann,\n\na) b &amp; c\n</pre>',
    "\n(headingLevel:3) Roof\n  Dear Ann,\n  a) b & c",
  ],
  [
    "code with numbered rows, and with a block for each row",
    `<table>${["a:", "\u00A0 b", "\n", "c"].map((row) => `<tr><td data-line-number="1"></td><td class="blob-code">${row}</td></tr>`).join("")}</table>
    <pre><span style="display: block">d</span><span style="display: block">e</span></pre>`,
    "\n(isCode) a:\n  b\n\nc\n(isCode) d\ne",
  ],
  [
    "code below a label",
    '<pre><div>js</div><div><button>Copy</button></div><code class="language-js">a {\n  b</code></pre>',
    "\n(isCode) a {\n  b",
  ],
  [
    "a formula in many groups",
    `<p><span class="katex"><math>${"<mrow>".repeat(40)}<mi>x</mi>${"</mrow>".repeat(40)}</math></span></p><p>c</p>`,
    "\n<x>x</>\nc",
  ],
  [
    "formulas of which the browser has copied no source",
    '<p><span class="katex"><math><semantics><mrow><mi>sin</mi><mo>\u2061</mo><mi>x</mi><mo>=</mo><mfrac><mn>1</mn><msup><mi>y</mi><mn>2</mn></msup></mfrac><munder><mi>lim</mi><mi>z</mi></munder><mrow><mo fence="true">{</mo><mtable><mtr><mtd><mi>a</mi></mtd><mtd><mtext>if b</mtext></mtd></mtr></mtable></mrow><mrow><mo>(</mo><mtable><mtr><mtd><mn>1</mn></mtd></mtr></mtable><mo>)</mo></mrow></mrow></semantics></math><span>sinx</span></span></p><p>c</p>',
    "\n<x>\\sin x=\\frac{1}{y^2}\\lim_z\\left\\{ \\begin{matrix} a & \\text{if b} \\end{matrix} \\right.\\left( \\begin{matrix} 1 \\end{matrix} \\right)</>\nc",
  ],
  [
    "functions with limits that are written as signs, and an equation with its number",
    '<p>a</p><table class="ltx_eqn_table"><tr><td></td><td><math><munder><mo>lim sup</mo><mi>n</mi></munder></math></td><td></td><td>(3)</td></tr></table>',
    "\na\n<x>\\limsup_n</> (3)",
  ],
  [
    "a law and a judgment, with their numbers before the words",
    "<dl><dt>7.</dt><dd><div>(Liability)<dl><dt>a)</dt><dd><div>(Life)<br>a clause;</div></dd><dt>(bb)</dt><dd>(Fault)</dd></dl></div></dd><dt>8. to 9.</dt><dd>(gone)</dd><dt></dt><dd>or</dd></dl><p>So:</p><dl><dt><a name=rd>12</a></dt><dd><p>The <b>court</b></p><p>holds</p></dd></dl>",
    "\n7. (Liability)\n  a) (Life)\n    a clause;\n  (bb) (Fault)\n8. to 9.\n  (gone)\n  or\nSo:\n12 The <b>court</>\n  holds",
  ],
  [
    "glossaries, and numbers without words of their own",
    "<dl><dt>cf.</dt><dd>compare</dd><dt>p.</dt><dd>page</dd></dl><p>-</p><dl><dt>1984</dt><dd>a novel</dd></dl><p>-</p><dl><dt>1.</dt><dd><ul><li>a</li><li>b</li></ul></dd><dt>2.</dt><dd></dd><dt>3.</dt><dd><dl><dt>i.</dt><dd><pre><code>c\nd</code></pre></dd></dl></dd></dl>",
    "\ncf.\n  compare\np.\n  page\n-\n1984\n  a novel\n-\n1.\n  a\n  b\n2.\n3.\n  i.\n    (isCode) c\nd",
  ],
  [
    "a form whose fields are named like its properties",
    '<p>a<img name="body"></p><form><input name="parentNode"><input name="style"><input name="nodeName">b</form>',
    "\na\nb",
  ],
])("HTML: %s", async (_, html, lines) => {
  // The plain text differs on purpose: if it were preferred to the HTML, "not this" would turn up
  // in the lines. The result is compared once, without another try.
  expect(await pasteIntoEmptyLine({ "text/html": html, "text/plain": "not this" })).toBe(lines);
});

// The spans touch each other in the HTML, so by itself it would read "Salt0.5 g". The plain text
// tells where words part: "Salt 0.5 g" gets its blank, while "H2O" stays one word although it is
// split into spans too. In the second row the plain text has a line break at that place, which
// still becomes a blank, because the piece goes into a line that already has an "x".
test.each([
  ["lines", "\nSalt 0.5 g\nH2O", [], "\nSalt 0.5 g\nH2O"],
  ["a piece", "Salt\n0.5 g", ["x"], "\nxSalt 0.5 g"],
])("words that only their style has parted stay apart: %s", async (_, plain, keys, lines) => {
  const [row, other] = ["<div><span>Salt</span><span>0.5 g</span></div>", "<div><span>H</span><span>2</span>O</div>"];
  await page.evaluate(() => window.outlinePage.show("doc"));
  await page.locator("#title").click();
  for (const key of ["End", "Enter", ...keys]) await page.keyboard.press(key);
  await paste(page, { "text/html": keys.length > 0 ? row! : row! + other!, "text/plain": plain });
  // Polled as a whole, because the "x" typed beforehand may already be stored, and pasted() would
  // then return before the paste has arrived.
  await expect.poll(pasted).toBe(lines);
});

// Enter behind the second item opens a third one that is numbered by itself. The pasted "3." says
// the same number again and is dropped, so only "Explain osmosis" is left as its words.
test("an item that goes on with a numbered list has one number", async () => {
  await pasteIntoEmptyLine({ "text/plain": "1. a\n2. b" });
  await page.keyboard.press("Enter");
  await paste(page, { "text/plain": "3. Explain osmosis" });
  const items = "\n(isListItem) a\n(isListItem) b\n(isListItem) Explain osmosis";
  await expect.poll(pasted).toBe(items);
  await page.keyboard.press("Enter");
  // This would be the fourth item, so 24 is not its number but part of a date, and has to stay in
  // the text.
  await paste(page, { "text/plain": "24. December" });
  await expect.poll(pasted).toBe(`${items}\n(isListItem) 24. December`);
});

test("nothing in a pasted page runs or is fetched", async () => {
  // Emptied in place, since the listener goes on adding to this same array.
  requests.length = 0;
  // Four ways to run a script, each with its own number in hasRun, so that the value tells which
  // one got through. The image has an address of its own to show up among the requests, and the
  // style would hide the whole page if it were applied.
  const html = `<p>a<script>window.hasRun = 1</script><img src="http://localhost/tracked.png" width="1" height="1" onerror="window.hasRun = 2">
    <svg onload="window.hasRun = 3"></svg><iframe srcdoc="<script>parent.hasRun = 4</script>"></iframe><style>* { display: none }</style></p><p>b</p>`;
  expect(await pasteIntoEmptyLine({ "text/html": html })).toBe("\na\nb");
  // Something that must not happen cannot be polled for, so scripts and requests that start late
  // get a moment to show themselves.
  await page.waitForTimeout(200);
  expect([await page.evaluate(() => "hasRun" in window), requests]).toEqual([false, []]);
});

// Here the line has text already, and the keys choose where the paste goes. The "!" typed
// afterwards shows where the caret ended and which marks it carries on: behind a bold "b" it
// becomes bold too, but behind "<i>a</i> " it stands after the blank and is not italic. In the
// middle of a line " - a :: *b*" keeps its dash and its colons as text, since they mean something
// only at a line's start, while the stars still mark "b". Behind ">>" the pasted lines become
// items of the card.
test.each<[name: string, keys: string[], entries: Record<string, string>, lines: string]>([
  [
    "a piece of a page, with its marks",
    ["Home"],
    { "text/html": "<span>a <b>b</b></span>", "text/plain": "a b" },
    "\na <b>b!</>one two",
  ],
  ["a word with its space", ["Home"], { "text/html": "<i>a</i> ", "text/plain": "a " }, "\n<l>a</> !one two"],
  [
    "signs that mean something at the start of a line only",
    ["End"],
    { "text/plain": " - a :: *b*\n" },
    "\none two - a :: <l>b!</>",
  ],
  ["an address", ["End"], { "text/uri-list": "https://a.b/c" }, "\none two<https://a.b/c>https://a.b/c</>!"],
  ["lines in place of the selected text", ["End", "Shift+Home"], { "text/plain": "a\nb" }, "\na\nb!"],
  [
    "lines behind the delimiter of a card",
    ["End", ">", ">"],
    { "text/plain": "- a\n- b" },
    "\none two\n  (isCardItem) a\n  (isCardItem) b!",
  ],
  [
    "paragraphs behind the delimiter and the blank that people type there",
    ["End", ">", ">", " "],
    { "text/plain": "a\n\nb" },
    "\none two\n  (isCardItem) a\n  (isCardItem) b!",
  ],
  ["a sign alone", ["End", "Shift+Home"], { "text/plain": ">" }, "\n>!"],
  [
    "a program",
    ["End"],
    { "text/plain": "# a\n  b", "text/html": "<div>no</div>", "vscode-editor-data": '{"mode":"python"}' },
    "\none two\n(isCode) # a\n  b!",
  ],
  [
    "a program whose rows go on below",
    ["End", "Enter"],
    { "text/plain": "a:\n  - b", "text/html": '<pre class="box wrap">a:\n  - b</pre>' },
    "\none two\n(isCode) a:\n  - b!",
  ],
  [
    "letters of a list that was copied from its middle",
    ["End", "Enter"],
    { "text/plain": "b\nc", "text/html": '<ol type="a"><li>b</li><li>c</li></ol>' },
    "\none two\n(isListItem) b\n(isListItem) c!",
  ],
  [
    "a formatted answer to a mail without formatting",
    ["End", "Enter"],
    {
      "text/plain": "a\n> b",
      "text/html": '<p><b>a</b></p><blockquote type="cite"><pre wrap="">b</pre></blockquote>',
    },
    "\none two\n<b>a</>\n(isQuote) b!",
  ],
  [
    "a mail without formatting",
    ["End", "Enter"],
    { "text/plain": "a:\n- b\n> c", "text/html": '<pre wrap="">a:\n- b\n&gt; c</pre>' },
    "\none two\na:\n  b\n(isQuote) c!",
  ],
])("pasted into a line with text: %s", async (_, keys, entries, lines) => {
  await page.evaluate(() => window.outlinePage.show("doc\n  one two"));
  await page.locator(".outline-text", { hasText: "one two" }).click();
  for (const key of keys) await page.keyboard.press(key);
  const shown = () => page.locator(".outline-text").allTextContents();
  const before = await shown();
  await paste(page, entries);
  // The outline was not empty before, so pasted() alone could return the old lines. Waiting until
  // the shown texts differ also keeps the "!" from being typed ahead of the paste.
  await expect.poll(shown).not.toEqual(before);
  await page.keyboard.type("!");
  expect(await pasted()).toBe(lines);
});

// The title arrives while somebody is already typing. Both rows check that it replaces the words
// of the link without moving the caret, whether that is still in the same line or in the next one.
test.each([
  ["a line that is written on", "x", "\none two<https://a.b/c>A – B</>xy"],
  ["a line that was left", "Enter", "\none two<https://a.b/c>A – B</>\ny"],
])("a pasted address gives way to the title of its page, in %s", async (_, key, lines) => {
  await page.evaluate(() => window.outlinePage.show("doc\n  one two"));
  await page.locator(".outline-text", { hasText: "one two" }).click();
  await page.keyboard.press("End");
  await page.evaluate(() => {
    // Stands in for the shell: the promise stays open, and its resolving function is put on the
    // window as answer, so the test decides when the title comes.
    const invoke = () => new Promise((answer) => Object.assign(window, { answer }));
    Object.assign(window, { kessaroShell: { invoke } });
  });
  await paste(page, { "text/plain": "https://a.b/c" });
  // answer exists only once the page has called invoke, so from here on the key below falls
  // between the question and its answer.
  await page.waitForFunction(() => (window as { answer?: unknown }).answer !== undefined);
  await page.keyboard.press(key);
  // The title comes with blanks around it, a line break and a character reference, and has to end
  // up as "A – B".
  await page.evaluate(() => (window as unknown as { answer(title: string): void }).answer(" A &#8211;\n B"));
  await page.locator(".outline-text", { hasText: "A – B" }).waitFor();
  // Pressed only after the title is shown. It must land behind the "x" typed before, giving "xy",
  // or in the new line that Enter has opened.
  await page.keyboard.press("y");
  await page.evaluate(() => void Object.assign(window, { kessaroShell: undefined, answer: undefined }));
  expect(await pasted()).toBe(lines);
});
