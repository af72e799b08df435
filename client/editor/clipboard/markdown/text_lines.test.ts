/*
 * Feeds Markdown-like text to `textToLineTree` and compares the tree of lines that comes back with
 * what is expected. Two large tables do most of the work: one compares whole trees, written as
 * outlines by `shown`, the other only the marks in a first line, written by `marked`, which
 * `shown` also uses for the texts of its lines. These strings leave out or flatten some things,
 * such as which ids are equal, what lies in nested objects and whose footnote is meant. The tests
 * below the tables therefore look at the fields themselves, or at what reading does besides its
 * result, like complaints on the console and work done.
 */
import { expect, test, vi } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import type { CopiedLine } from "../copied_lines.ts";
import { pieceOfPaste } from "../pasted_lines.ts";
import { blocksOf } from "./blocks.ts";
import { textToLineTree } from "./text_lines.ts";

/** Lines as an outline, with what they are in front and marks in braces. */
function shown(lines: readonly CopiedLine[], indent = ""): string {
  // Puts a line break before each line and two more spaces before each level of children, which is
  // why the expected outlines begin with a break. Breaks within a text get no indentation: in the
  // outline of the code block, `  b **c**` is still part of the line that begins with `if (a) {`,
  // not a child of it.
  return lines
    .map(({ key, value, kind, children }) => {
      // Only a missing side is dropped, not one without words. A divider has a key with nothing in
      // it, so its outline ends in a space after the brace, and a card with both sides gets the
      // bar: `Cell | unit`.
      const texts = [key, value].filter((text) => text !== undefined).map((text) => marked(text!));
      // A plain line must have no kind at all, since an object without fields would already show
      // as `{} `. Fields come in the order in which they were set, so that order is part of the
      // expectation. With the quotes gone, code in no known language shows as `{codeLanguage:}`.
      const what = kind ? `${JSON.stringify(kind).replaceAll('"', "")} ` : "";
      return `\n${indent}${what}${texts.join(" | ")}${shown(children, `${indent}  `)}`;
    })
    .join("");
}

/**
 * Strings stay as they are, and other items become their marks, a colon and their words in angle
 * brackets: `{ i: "m", text: "c", b: true }` gives `<b:c>`. The kind is written in front unless it
 * is "m", as in `<x :x^2>` for a formula.
 */
function marked(text: RichText): string {
  return text
    .map((item) => {
      if (typeof item === "string") return item;
      // Whatever is neither kind nor text counts as a mark, so a field that nobody expected also
      // makes a test fail. The rest is a new object, and changing it below leaves the item that
      // was read untouched.
      const { i, text: words, ...marks } = item as unknown as Record<string, unknown>;
      // Clozes get ids that a fixed expectation can't name, so each id shows as 1. The price is
      // that clozes of different cards look alike here; whether ids are equal is tested separately
      // below.
      if (typeof marks.cId === "string") marks.cId = 1;
      // The order of marks counts: `<b,l:a>` and `<l,b:a>` are different results. A value that is
      // an object would only show as `[object Object]`, so images with blocks or drawings are
      // compared as objects further down.
      const fields = Object.entries(marks).map(([name, value]) => (value === true ? name : `${name}=${value}`));
      return `<${i === "m" ? "" : `${i} `}${fields.join(",")}:${words ?? ""}>`;
    })
    .join("");
}

// Each row holds a title, the text and its outline. Depth comes from comparing lines, not from
// counting spaces: in the first row `c` stands six spaces in, yet is only one level below `b` with
// its two. Numbers leave the text when the line becomes a list item, and stay when they say
// something: `1. a` and `2. d` become items, while `2. c` after a block of code without a number
// keeps its 2, as no list is open there that it could go on with.
test.each([
  ["levels by any indentation", "a\n  b\n      c\n  d\ne", "\na\n  b\n    c\n  d\ne"],
  ["tabs, list signs and empty rows", "* a\n\n\t• b\r\n- c", "\na\n  b\nc"],
  ["a text that begins further right", "    a\n  b", "\na\nb"],
  ["a list belongs to the line before it", "Milk:\n- a\n- b\nAfter", "\nMilk:\n  a\n  b\nAfter"],
  [
    "a sum between bars, which is no row of a table",
    "a\n|x + y|\nb\n| c | d |\n| e | f |",
    "\na\n|x + y|\nb\nc | d\ne | f",
  ],
  ["what is sung again, which is none either", "|: Dona :|\n||: nobis :||", "\n|: Dona :|\n||: nobis :||"],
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
    "\n{codeLanguage:typescript} if (a) {\n  b **c**\n}\nd",
  ],
  [
    "nothing below what shows nothing there",
    "```\nx\n```\n- a\n---\n- b\n| c | d |\n- e",
    "\n{codeLanguage:} x\na\n{isDivider:true} \nb\nc | d\ne",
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
  [
    "the first answer behind the delimiter",
    "Q >>> a\n  b",
    "\n{cardDelimiter:>>} Q\n  {isCardItem:true} a\n  {isCardItem:true} b",
  ],
  [
    "a detail is no answer",
    "Q>>1.\n  a\n  b #[[Extra Card Detail]]",
    "\n{cardDelimiter:>>} Q\n  {isCardItem:true,isListItem:true} a\n  {powerupCodes:[x]} b",
  ],
  ["brackets of programs are no card", "map<a, list<b>> m", "\nmap<a, list<b>> m"],
  [
    "a heading keeps its last sign, a year its point",
    "# Learn C#\n1984. A year",
    "\n{headingLevel:1} Learn C#\n  1984. A year",
  ],
  [
    "another outliner, in which everything is an item",
    "- ## Head\n  collapsed:: true\n\t- DONE a #work #[[Two words]]\n\t- ```js\n\t  if (a)\n\t    b\n\t  ```\n- c",
    "\n{headingLevel:2} Head\n  {todo:done,tags:[{name:work},{name:Two words}]} a\n  {codeLanguage:javascript} if (a)\n  b\nc",
  ],
  [
    "code that begins and ends in the rows of its fences",
    "```a = 1\nb = 2```\n```c",
    "\n{codeLanguage:} a = 1\nb = 2\n```c",
  ],
  [
    "code that shows how code is written, also in a quote",
    "> ````md\n> ```\n> a\n> ```\n> ````\nb",
    "\n{codeLanguage:markdown} ```\na\n```\nb",
  ],
  [
    "callouts, with words in their own row or below",
    "> [!warning] Hot\n> a\n\n> [!NOTE]\n> b\n> c\n\n> [!X] 🧪 d\n> e",
    "\n{callout:⚠️} Hot\n  a\n{callout:ℹ️} b\n  c\n{callout:🧪} d\n  e",
  ],
  [
    "a callout within another one",
    "> [!note] a\n> b\n> > [!tip] c\n> > d\n>\n> e",
    "\n{callout:ℹ️} a\n  b\n  {callout:💡} c\n    d\n  e",
  ],
  [
    "a list behind a callout, and one that is in it",
    "> [!note] a\n> b\n\n- c\n- d\n\n- > [!tip] e\n  - f",
    "\n{callout:ℹ️} a\n  b\nc\nd\n{callout:💡} e\n  f",
  ],
  ["quotes within a list", "- > a\n  - > b\n- > c", "\n{isQuote:true} a\n  {isQuote:true} b\n{isQuote:true} c"],
  ["a list within a quote", "> a\n> - b\n>   - c", "\n{isQuote:true} a\n  {isQuote:true} b\n    {isQuote:true} c"],
  ["a box of other programs is no card", "::: warning\na\n:::", "\n::: warning\na\n:::"],
  [
    "signs without an end are text, and take nothing along",
    "- $$\n- x^2\n- ```\n  a\n  $$\n  ```\n- Q >> A\n- ```\n  b\n- c",
    "\n$$\nx^2\n{codeLanguage:} a\n$$\n{cardDelimiter:>>} Q | A\n{codeLanguage:} b\nc",
  ],
  [
    "formulas that begin and end in rows of their own words, and brackets",
    "- \\[\\begin{a}\n  b \\\\[2pt]\n  \\end{a}\\] >> c\n- \\[\\[d\\]\\]",
    "\n{cardDelimiter:>>} <x block:\\begin{a}\n  b \\\\[2pt]\n  \\end{a}> | c\n[[d]]",
  ],
  [
    "formulas that begin behind words",
    "So \\[\na\n\\]\nand $$b$$\n- c $$\\begin{d}\n  \\end{d}$$\n  e $$\n  f\n  $$\nBy \\begin{equation}\ng\n\\end{equation}\necho $$\nps $$\nkill $$\n\\[ \\begin{align} h \\end{align} \\]\nI \\[ \\begin{align}\nj\n\\end{align} \\]\nBetween \\begin{align} and \\end{align}",
    "\nSo\n<x block:a>\nand <x block:b>\n  c\n    <x block:\\begin{d}\n  \\end{d}>\n    e\n    <x block:f>\nBy\n<x block:\\begin{equation*}\ng\n\\end{equation*}>\necho $$\nps $$\nkill $$\n<x block:\\begin{align} h \\end{align}>\nI\n<x block:\\begin{align}\nj\n\\end{align}>\nBetween \\begin{align} and \\end{align}",
  ],
  [
    "equations of a script, which have numbers and labels there",
    "So\n\\begin{equation}\\label{eq:1}\na\n\\end{equation}\n- \\begin{multline*}b \\\\ c\\end{multline*} d\n\\begin{pmatrix}\n\\begin{align}\ne",
    "\nSo\n<x block:\\begin{equation*}\na\n\\end{equation*}>\n  <x block:\\begin{gather*}b \\\\ c\\end{gather*}> d\n\\begin{pmatrix}\n\\begin{align}\ne",
  ],
  [
    "code that is a to-do, or ends in an earlier row than other code",
    "- [x] ```js\n  a\n  ```\n- ```\n  b```\n- ```js\n  c\n  ```",
    "\n{codeLanguage:javascript,todo:done} a\n{codeLanguage:} b\n{codeLanguage:javascript} c",
  ],
  [
    "days and questions keep their numbers",
    "1. May: Labour Day\n3. October >> Unity\n\nPart 2\n7. **Explain** osmosis.\n8. ![](https://a.b/c.png)",
    "\n1. May: Labour Day\n{cardDelimiter:>>} 3. October | Unity\nPart 2\n  7. <b:Explain> osmosis.\n  8. <i url=https://a.b/c.png:>",
  ],
  [
    "a list counts up from 1, in each level, or has nothing but 1",
    "1. a\n   1) b\n   2) c\n2. d\nx\n1. e\n1. f",
    "\n{isListItem:true} a\n  {isListItem:true} b\n  {isListItem:true} c\n{isListItem:true} d\nx\n  {isListItem:true} e\n  {isListItem:true} f",
  ],
  [
    "what has no number ends a list",
    "1. a\n```\nb\n```\n2. c\n3. d",
    "\n{isListItem:true} a\n{codeLanguage:} b\n2. c\n3. d",
  ],
  [
    "code and formulas are items of a list, too",
    "1. ```\n   a\n   ```\n2. $$\n   b\n   $$\n3. c",
    "\n{codeLanguage:,isListItem:true} a\n{isListItem:true} <x block:b>\n{isListItem:true} c",
  ],
  [
    "plus and minus side by side say something",
    "+ quiet\n+ 3.5 %\n- heavy\n\nx\n- a\n  + b\n  + c",
    "\n+ quiet\n+ 3.5 %\n- heavy\nx\n  a\n    b\n    c",
  ],
  [
    "what says which answer is right, too, and not the next question below that",
    "1. Which?\nA) Cell\nB) Wall\nAnswer: B\nExplanation: it is.\nPlants\n2. Why?\nA) C\nB) D\n\nRichtig: a)\n3. Who?\nNote: a",
    "\n{isListItem:true} Which?\n  A) Cell\n  B) Wall\n  Answer: B\n  Explanation: it is.\nPlants\n  2. Why?\n    A) C\n    B) D\n    Richtig: a)\n  3. Who?\nNote: a",
  ],
  [
    "the answers of an exam stand below their questions",
    "1. Which?\na) Nucleus\n\nb) Ribosome\n2. Why?\n☐ A\n[x] B\n3. Who?\n(A) Ann\n(B) Ben\nJ. Smith\nc) other",
    "\n{isListItem:true} Which?\n  a) Nucleus\n  b) Ribosome\n{isListItem:true} Why?\n  {todo:open} A\n  {todo:done} B\n{isListItem:true} Who?\n  (A) Ann\n  (B) Ben\nJ. Smith\nc) other",
  ],
  [
    "the levels of a scheme, which stands at the left edge",
    "I. Act\n1. Objective\na) Thing\naa) Foreign\naaa) Owned\nbb) Movable\nb) Taking\n2. Subjective\n(a) Will\n(aa) Full\nII. Guilt",
    "\nI. Act\n  {isListItem:true} Objective\n    a) Thing\n      aa) Foreign\n        aaa) Owned\n      bb) Movable\n    b) Taking\n  {isListItem:true} Subjective\n    (a) Will\n      (aa) Full\nII. Guilt",
  ],
  [
    "what is written otherwise is no answer, and nothing stands below one that isn't there",
    "1. Which?\na) Cell\nb) Wall\nC. Result\n2. Who?\naa) Ann\n3. Why?\nA. So\nII. Next",
    "\n{isListItem:true} Which?\n  a) Cell\n  b) Wall\nC. Result\n  2. Who?\naa) Ann\n  3. Why?\n    A. So\nII. Next",
  ],
  ["a formula over several rows", "$$\na\n+ b\n$$\n$$\nc", "\n<x block:a\n+ b>\n$$\nc"],
])("%s", async (_, text, outline) => {
  // The whole outline is compared at once, so a line too many, a wrong level or an additional
  // field of a kind fails as surely as a wrong word.
  expect(shown(await textToLineTree(text))).toBe(outline);
});

// The text itself serves as the title here. Many rows are about signs that must stay text. In
// `C:\bin\;D:\bin a :\: b`, the backslash before `;` stays because an `n` stands before it, and
// the one between two equal colons goes, which leaves `::` without making a card. Where marks
// overlap, the text is cut into pieces: `***a* b**` gives `a` with both marks and ` b` with the
// outer one alone.
test.each([
  ["a **b *c* d** `x*y*`", "a <b:b ><b,l:c><b: d> <q:x*y*>"],
  ["2 * 3 * 4, a_b_c, **, *a", "2 * 3 * 4, a_b_c, **, *a"],
  ["2*3*4*(a*b*c), *d*s", "2*3*4*(a*b*c), <l:d>s"],
  [
    "[t](https://a.b/c_(d)) [file](b.md) [x](javascript:alert(1))",
    "<linkUrl=https://a.b/c_(d):t> <refersTo=b.md,becomes=address:file> [x](javascript:alert(1))",
  ],
  ["see https://a.b/c, then", "see <linkUrl=https://a.b/c:https://a.b/c>, then"],
  [
    "\\[!\\[a]\\(https://a.b/c)]\\(https://a.b)",
    "[![a](<linkUrl=https://a.b/c:https://a.b/c>)](<linkUrl=https://a.b:https://a.b>)",
  ],
  [
    "[[Cell]] {{one **two**}} {{c1::x::hint}}",
    "<refersTo=Cell:Cell> <cId=1:one ><cId=1,b:two> <cId=1:x><clozeHint:hint>",
  ],
  ["(a,b) := {{a},{a,b}} {{x{2}}}", "(a,b) := {{a},{a,b}} <cId=1:x{2}>"],
  [`$x\${{c1::y}}`, "<x :x><cId=1:y>"],
  ["$x^2$ costs $5 and $6, $$y$$", "<x :x^2> costs $5 and $6, <x block:y>"],
  ["![a](https://a.b/c.png =20x10)", "<i url=https://a.b/c.png,title=a,width=20,height=10:>"],
  ["\\*a\\* ~~b~~ ^^c^^", "*a* <str:b> <highlight=3:c>"],
  ["C:\\bin\\;D:\\bin a :\\: b", "C:\\bin\\;D:\\bin a :: b"],
  ["***a*** *b **c** d* **e *f***", "<b,l:a> <l:b ><l,b:c><l: d> <b:e ><b,l:f>"],
  ["***a* b** ***a** b* **c", "<b,l:a><b: b> <l,b:a><l: b> **c"],
  ["```` ```tex ```` and `a``b` or `` ` ``", "<q:```tex> and <q:a``b> or <q:`>"],
  ["==a== x==y==z H<sub>2</sub>O", "<highlight=3:a> x==y==z H<sub:2>O"],
  ["((Cell)) f((x)) ((a) + (b)) $((y))$", "<refersTo=Cell:Cell> f((x)) ((a) + (b)) <x :((y))>"],
  ["[[a [[b]] c]] [[1, 2], [3, 4]] [[A|b]]", "<refersTo=a [[b]] c:a [[b]] c> [[1, 2], [3, 4]] <refersTo=A|b:A|b>"],
  ["I like #cats a lot #fff", "I like #cats a lot #fff"],
  ["H$_2$O", "H<x :_2>O"],
  ["$P = \\$5$ or $\\text{a \\$ b}$, $5 or \\$6 ($x$)", "<x :P = \\$5> or <x :\\text{a \\$ b}>, $5 or $6 (<x :x>)"],
  [
    "the $i$th value ($\\lambda_i$), $x$s ($\\mu$), 设$x$为$a + b$的",
    "the <x :i>th value (<x :\\lambda_i>), $x$s (<x :\\mu>), 设<x :x>为<x :a + b>的",
  ],
  ["$A$B, mv $f $f$ext, 价格$5到$10, \\[$5]–\\[$10]", "$A$B, mv $f $f$ext, 价格$5到$10, [$5]–[$10]"],
  ["12$/15$, 10$/mois ou 100$/an, 5$-10$", "12$/15$, 10$/mois ou 100$/an, 5$-10$"],
  ["5$到10$的, 100$左右，200$以上, $dir/$test.txt", "5$到10$的, 100$左右，200$以上, $dir/$test.txt"],
  ["price ($) and cost ($)", "price ($) and cost ($)"],
  ["2$\\pi$ 3$x$ 10$^{-3}$ 5$'$", "2<x :\\pi> 3<x :x> 10<x :^{-3}> 5<x :'>"],
  [`5$\\times$10$^{14}$ \${}^{3}$He`, "5<x :\\times>10<x :^{14}> <x :{}^{3}>He"],
  ["a double $$ is `$$` in code", "a double $$ is <q:$$> in code"],
  ["$PATH:$HOME \\[1\\] list[i](x)", "$PATH:$HOME [1] list[i](x)"],
  [`\${A}:\${B}`, `\${A}:\${B}`],
  ["\\[[a](https://b.c/d_e)\\]", "[<linkUrl=https://b.c/d_e:a>]"],
  ["\\<a>https://b.c/\\</a>", "<a><linkUrl=https://b.c/:https://b.c/></a>"],
  [
    "(see https://a.b/c_(d)) <https://e.f>",
    "(see <linkUrl=https://a.b/c_(d):https://a.b/c_(d)>) <linkUrl=https://e.f:https://e.f>",
  ],
  ["[t](https://a.b/?isKessaroURLMention=true)", "<u url=https://a.b/,title=t:>"],
  ["[![a|30](https://a.b/c.png)](https://a.b)", "<i url=https://a.b/c.png,title=a,width=30:> <linkUrl=https://a.b:a>"],
  [
    "[a `b`](https://a.b) [`x` y](d.md)",
    "<linkUrl=https://a.b:a ><linkUrl=https://a.b,q:b> <q,refersTo=d.md,becomes=address:x><refersTo=d.md,becomes=address: y>",
  ],
])("marks within a line: %s", async (text, shownText) => {
  // Each text is a single row, so its first line is all there is to look at. Its kind and value
  // aren't compared: a row about tags or cards belongs in the table above.
  const [line] = await textToLineTree(text);
  expect(marked(line.key)).toBe(shownText);
});

test("clozes with one number are one card", async () => {
  const [{ key }] = await textToLineTree("{{c1::a}}{{c2::b}}{{c1::c}}{{d}}");
  const ids = key.map((item) => (item as { cId: string }).cId);
  // Replaces each id by the place where it first occurs, which shows equality without knowing the
  // ids. The third cloze shares number 1 with the first and gives 0 again. `{{d}}` has no number
  // and gets an id of its own, so it gives its own place, 3.
  expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 1, 0, 3]);
});

test("what images cover comes along, in the old form and the new; a broken one is an empty image", async () => {
  const state = { items: [{ id: "a" }] };
  const blocks = [{ x: 0.5 }];
  // JSON is full of brackets, braces and quotes, which would mean something to the address or to
  // the signs around it. Encoded, `[{"x":0.5}]` becomes `%5B%7B%22x%22%3A0.5%7D%5D`.
  const encoded = (value: unknown) => encodeURIComponent(JSON.stringify(value));
  // Keeps the expected complaint about the broken image out of the test output, and counts it for
  // the last expectation.
  const complaint = vi.spyOn(console, "error").mockImplementation(() => {});
  const lines = await textToLineTree(
    [
      `![](https://a.b/c.png?blocks=${encoded(blocks)}&width=20&height=10)`,
      `#[image-occlusion:${encoded({ url: "https://a.b/c.png", state, width: 20, height: 10, clozeOrder: ["a"] })}#]`,
      "#[image-occlusion:{#]",
    ].join("\n"),
  );
  // Both forms must come to the same image: the sizes are numbers although the address holds them
  // as text, and the address has lost its query.
  const image = { i: "i", url: "https://a.b/c.png", width: 20, height: 10 };
  expect(lines.map(({ key }) => key[0])).toEqual([
    { ...image, blocks },
    { ...image, drawing: state, clozeOrder: ["a"] },
    { i: "i", url: "", drawing: { items: [], bounds: { type: "fixed", width: 0, height: 0 } } },
  ]);
  // Exactly one complaint: the broken image is reported, and the two good ones pass in silence.
  expect(complaint).toHaveBeenCalledOnce();
});

test("the blocks of a file can be read again", async () => {
  const blocks = blocksOf(["21. $$", "a", "$$", "    b"]);
  // The result is dropped on purpose. This first reading only matters for what it might do to
  // `blocks`: if it used them up or changed them, the second reading below would give another
  // outline.
  await textToLineTree(blocks);
  expect(shown(await textToLineTree(blocks))).toBe("\n21. <x block:a>\n  b");
});

test("a long list is one, also as our own files write it", async () => {
  // The numbers run from 1 to 99, and the last two of the 101 rows begin with `1.` again. This
  // fall from 99 to 1 must not end the list.
  const rows = Array.from({ length: 101 }, (_, i) => `${i < 99 ? i + 1 : 1}. a`);
  const read = await textToLineTree(rows.join("\n"));
  expect(read.every(({ kind }) => kind?.isListItem)).toBe(true);
});

test("a list that goes on takes off any number, but not days", async () => {
  // Without this option a list has to begin with 1, as the table of outlines shows. With it, `3.
  // a` is an item too. A number before a month still belongs to a date and stays, even when the
  // rows could be counted as a list.
  const read = async (text: string) => shown(await textToLineTree(text, { goesOnWithList: true }));
  expect(await read("3. a\n4. b")).toBe("\n{isListItem:true} a\n{isListItem:true} b");
  expect(await read("3. May\n5. June")).toBe("\n3. May\n5. June");
});

test("a table stays one for who can show it, and rows without a head are lines", async () => {
  const text = "a\n| b | **c** |\n|:--|--:|\n| d \\| e | |\n- f\n| g | h |";
  const [a, table, f, row] = await textToLineTree(text, { hasTables: true });
  // `- f` ends the table. The row after it has bars but no row of dashes below it, so it becomes a
  // plain line that loses its outer bars and keeps the inner one.
  expect([a, f, row].map((line) => line!.key)).toEqual([["a"], ["f"], ["g | h"]]);
  // The row of dashes only says that the row above it is the head, and is no row itself. A bar
  // behind a backslash doesn't part cells, so `d \| e` is one cell, and the cell without words is
  // still there as an empty list, which keeps the columns in line.
  expect(table!.kind!.table).toEqual([
    { isHeader: true, cells: [["b"], [{ i: "m", text: "c", b: true }]] },
    { isHeader: false, cells: [["d | e"], []] },
  ]);
});

test("formulas and code keep their bars in a table, but prices stand in cells of their own", async () => {
  // In the head, the bars around `x` lie within a formula, so there are two cells and not four. In
  // the last row the stretch from the first `$` to the second also holds a bar, but these are
  // prices, and the bar has to part them.
  const text = "|$|x|$|b|\n|-|-|\n|$\\sqrt{|y|}$|`c|d`|\n|5$|6$|";
  const [table] = await textToLineTree(text, { hasTables: true });
  // Wrapping and flattening gives `marked` a list whether a cell is a single text or a list of
  // items.
  expect(table!.kind!.table!.map(({ cells }) => cells.map((cell) => marked([cell].flat())))).toEqual([
    ["<x :|x|>", "b"],
    ["<x :\\sqrt{|y|}>", "<q:c|d>"],
    ["5$", "6$"],
  ]);
});

test("a tag in a table is one of its words, since a cell can have none", async () => {
  const [table] = await textToLineTree("| Task | When |\n|---|---|\n| milk #shop | #[[This week]] |", {
    hasTables: true,
  });
  // Row 0 is the head, so this is the row of the milk. In a line outside a table `#[[Two words]]`
  // would leave the text and become a tag; here its `#` stays as a word, and the name behind it
  // becomes a reference.
  expect(table!.kind!.table![1]!.cells).toEqual([
    ["milk #shop"],
    ["#", { i: "m", text: "This week", refersTo: "This week" }],
  ]);
  const pasted = { text: "milk #shop %[1](fresh)", html: "", entries: {} };
  // The same holds for what is pasted into a cell. The note can't stand below it either, so its
  // words follow in the text behind `[^1]: `, and the kind remains without tags or footnotes.
  expect(await pieceOfPaste(pasted, { isCell: true })).toEqual({ key: ["milk #shop ", "[^1]: ", "fresh"], kind: {} });
});

test("a table may have no bars at its sides", async () => {
  const read = await textToLineTree("Title\n---\nName | Age\n---|---\nAnn | 3\n\nTom | 4", { hasTables: true });
  // Tables are shown by the words of their cells, other lines by their key. The empty list is the
  // divider: `---` below `Title` has no bar and makes no head of it. The empty row ends the table,
  // so `Tom | 4` is a line of its own although it looks like a further row.
  expect(read.map(({ key, kind }) => kind?.table?.map(({ cells }) => cells.flat()) ?? key)).toEqual([
    ["Title"],
    [],
    [
      ["Name", "Age"],
      ["Ann", "3"],
    ],
    ["Tom | 4"],
  ]);
});

test("a list right below a table is none of its rows", async () => {
  const read = await textToLineTree("| a | b |\n|---|---|\n| 1 | 2 |\n3 | 4\n- c | d\n## e | f", { hasTables: true });
  // A table is shown by its number of rows, other lines by their key. The 3 counts the head and
  // both rows of numbers, also the one without outer bars. A list sign or a heading sign ends the
  // table even when bars follow it.
  expect(read.map(({ key, kind }) => kind?.table?.length ?? key)).toEqual([3, ["c | d"], ["e | f"]]);
});

test("no text of signs takes long", async () => {
  // Work, not time: a busy machine changes nothing.
  const start = process.cpuUsage();
  // Signs that open something, or may do so, and hardly find their end. If each of 20,000 openings
  // searched the rest of the text anew, the work would grow with the square of the length.
  for (const sign of [
    "[[",
    "**",
    "`",
    "{{",
    "[](",
    "$",
    "**~~",
    "^^_",
    "((",
    "* ",
    " #a",
    "<b>",
    "- ",
    "| ",
    "=",
    "```\n",
  ]) {
    // The closing signs stand only at the very end, so a search has to go through the whole text
    // to find one. After `[[` 20,000 times, `]]` comes at place 40,001; `Reading.find` remembers
    // that place and answers later searches from before it without going through the text again.
    await textToLineTree(`${sign.repeat(20_000)}x]]))}}`);
  }
  // `cpuUsage(start)` gives the difference since `start` in microseconds, hence the division. The
  // 4 seconds are for all the signs together, not for each.
  expect(process.cpuUsage(start).user / 1e6).toBeLessThan(4);
});

test("where two texts have become one, no footnote is lost", async () => {
  const [first, other] = await textToLineTree("a[^1]\n\n[^1]: b\n\n[^1]: c");
  // The first of two definitions with one name becomes the footnote of the line that refers to it.
  expect(first!.kind!.footnotes![0]!.key).toEqual(["[^1]: ", "b"]);
  // The second definition stays in the text as a line. Only its last piece is compared, which is
  // enough to show that its words are still there.
  expect(other!.key.at(-1)).toBe(": c");
});

test("a footnote is one note, wherever it is named, and in code a text", async () => {
  const text = "- ```\n  [^1]: a\n  ```\n- b[^1] `[^1]`\n- d[^1]\n\n[^1]: c";
  const [code, first, second] = await textToLineTree(text);
  const [footnote] = first!.kind!.footnotes!;
  // The id isn't known beforehand, so it is taken from the footnote of the first line. Finding it
  // in both lines below proves that they refer to one note and not to two copies.
  const reference = { i: "q", _id: footnote!.id, pin: true };
  // The row in the block of code looks like a definition and comes first, but must stay code.
  // Otherwise the note would say `a` instead of `c`.
  expect([code!.key, footnote!.key]).toEqual([["[^1]: a"], ["[^1]: ", "c"]]);
  expect([first!.key, second!.key]).toEqual([
    ["b", reference, " ", { i: "m", text: "[^1]", q: true }],
    ["d", reference],
  ]);
});
