/*
 * Checks what the formatters write for lines, tables and whole documents. Text, HTML, OPML and
 * Word output is compared with expected strings or fragments. Markdown is mostly written and then
 * read back with `textToLineTree`, so a change to its escaping has to fit the import as well. The
 * lines are built by hand as `ExportedLine` values, without a knowledge base behind them.
 */
import { expect, test } from "vitest";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { readFrontMatter } from "../markdown/markdown_file.ts";
import { docxFormatter } from "./docx_formatter.ts";
import {
  type ExportedLine,
  htmlFormatter,
  markdownFormatter,
  opmlFormatter,
  type TreeFormatter,
  textFormatter,
} from "./tree_formatters.ts";

const options = { knowledgeBaseId: "a/1" };

/** A title, B with C below it, then D. */
function format(formatter: TreeFormatter, [c, d]: RichText[] = [["C"], ["D"]], isPortal = false): string {
  // Formatters may begin at different depths, so lines are placed relative to `startDepth`. The
  // tree is written from the inside out: C is finished first and handed to B as the text below it.
  const { startDepth } = formatter;
  const line = (text: RichText, depth: number, below = "", portal = false) =>
    formatter.formatText({ text, isPortal: portal }, depth, below, options);
  const b = line(["B"], startDepth, line(c!, startDepth + 1), isPortal);
  return formatter.formatBody(b + line(d!, startDepth), ["A & co"], options);
}

test("text: one line for each, four blanks for each level", () => {
  expect(format(textFormatter)).toBe("B\n    C\nD\n");
  // The frame takes the place of B's own text, while C keeps its indentation below it.
  expect(format(textFormatter, undefined, true)).toMatch(/^-{21} Portal -{21}\n {4}C\n/);
});

test("every format says what is done and counts lists, texts with letters as on screen, and rows of a line stay in its place", () => {
  // Number 2 at list depth 2 is a letter on screen, so text writes "B." and HTML asks for
  // `upper-alpha`. OPML keeps the figure "2.".
  const line = { text: ["a\nb"], kind: { todo: "done" }, number: 2, listDepth: 2, isPortal: false } as const;
  const written = [textFormatter, htmlFormatter, opmlFormatter].map((each) => each.formatText(line, 1, "", options));
  // `trim` removes the indentation of depth 1 at both ends, but the second row keeps its own. In
  // OPML the break has to be `&#10;`, because XML parsers turn a raw line break in an attribute
  // into a blank.
  expect(written.map((text) => text.trim())).toEqual([
    "B. [x] a\n    b",
    '<li value="2" style="list-style:upper-alpha">[x] a<br>b</li>',
    '<outline text="2. [x] a&#10;b"/>',
  ]);
});

test("HTML shows headings, quotes, numbers and sizes of pictures", () => {
  const picture = { i: "i", url: "https://x.yz/a.png", percent: 50 } as const;
  // The two numbered lines differ in depth: without `listDepth` the number is decimal, at depth 2
  // it is a letter.
  const lines: Omit<ExportedLine, "isPortal">[] = [
    { text: ["a"], kind: { headingLevel: 2 } },
    { text: ["a"], kind: { isQuote: true, todo: "open" } },
    { text: [], kind: { isDivider: true } },
    { text: [picture], number: 3 },
    { text: ["a"], number: 2, listDepth: 2 },
    { text: ["a"], kind: { hasNoBullet: true } },
  ];
  const written = lines.map((line) => htmlFormatter.formatText({ ...line, isPortal: false }, 0, "", options));
  expect(written.join("")).toBe(
    `<li><h2>a</h2></li>
<li><blockquote>[ ] a</blockquote></li>
<li><hr></li>
<li value="3" style="list-style:decimal"><img src="https://x.yz/a.png" alt="" style="width:50%;max-width:100%"></li>
<li value="2" style="list-style:upper-alpha">a</li>
<li style="list-style-type:none">a</li>
`,
  );
});

test("an empty line is a gap without a bullet, unless something stands in it or below it", () => {
  // Each case holds the line, what is written below it, and whether a bullet is expected. Text
  // below or an open task is enough to keep the bullet.
  const lines: [Omit<ExportedLine, "text" | "isPortal">, string, boolean][] = [
    [{}, "", false],
    [{}, "C", true],
    [{ kind: { todo: "open" } }, "", true],
  ];
  for (const [line, below, hasBullet] of lines) {
    const write = (formatter: TreeFormatter) =>
      formatter.formatText({ ...line, text: [], isPortal: false }, 0, below, options);
    // `w:numPr` is what makes a Word paragraph part of a list, so without it there is no bullet.
    expect(write(docxFormatter).includes("<w:numPr>")).toBe(hasBullet);
    // A browser gives it no height without the break.
    expect(write(htmlFormatter).includes('<li style="list-style-type:none"><br></li>')).toBe(!hasBullet);
  }
});

test("HTML: nested lists, and a frame around a portal", () => {
  const page = format(htmlFormatter);
  // The blanks count: the nested list stands inside the `li` of B, which closes after it.
  expect(page).toContain(
    "        <li>B\n            <ul>\n                <li>C</li>\n            </ul>\n        </li>\n        <li>D</li>",
  );
  expect(page).toContain("A &#38; co");
  expect(format(htmlFormatter, undefined, true)).toContain('<div class="Portal">\n            <ul>');
});

test("OPML keeps breaks, and drops what XML forbids", () => {
  // A vertical tab and half of a surrogate pair are not allowed in XML, even as escapes, so both
  // vanish and "a", "b" and the blank close up. The line break and the quotes are allowed, but
  // must be escaped inside an attribute.
  const outline = format(opmlFormatter, [["a\u000Bb \uD800\n<\"'"], ["D"]]);
  expect(outline).toContain('<outline text="ab &#10;&lt;&quot;&apos;"/>');
  expect(outline).toContain("A &amp; co");
});

test("Markdown is a list that the import reads back", () => {
  const formula = { i: "m", text: "C", b: true } as const;
  // A raw line break would end the item, so it becomes `<br>`. The title turns into the heading,
  // and four blanks put C below B.
  expect(format(markdownFormatter, [[formula, "\nmore"], ["D"]])).toBe("# A & co\n\n- B\n    - **C**<br>more\n- D\n");
});

test("a table comes back as one, and stays readable where there are none", async () => {
  const bold = { i: "m", text: "b", b: true } as const;
  // The second row holds what could break a table apart: a bar inside a cell, and a line break.
  const rows: RichText[][] = [
    [["x"], ["y"]],
    [
      ["a | ", bold],
      ["c", "\n", "d"],
    ],
  ];
  const markdown = markdownFormatter.formatTable(rows, 0, options);
  // The list items around the table show that it begins and ends where it should. `slice(1)` drops
  // "before", so `line` is the table.
  const [line] = await textToLineTree(`- before\n${markdown}- after`, { hasTables: true }).then((lines) =>
    lines.slice(1),
  );
  // The bar stays within its cell, and the three pieces around the break come back as one text,
  // "c\nd".
  expect(line!.kind!.table!.map(({ cells }) => cells)).toEqual([
    [["x"], ["y"]],
    [["a | ", bold], ["c\nd"]],
  ]);
  // A row of empty cells is left out. Depth 1 gives four blanks, and the break inside a cell
  // becomes one blank so that each row keeps to one line.
  expect(textFormatter.formatTable([[[], []], ...rows], 1, options)).toBe("    x | y\n    a | b | c d\n");
  // The first row becomes the header cells.
  expect(htmlFormatter.formatTable(rows, 1, options)).toContain("<tr><th>x</th><th>y</th></tr>");
});

// A bare bar would end the table cell, so bars in formulas become `\vert`, and `\|` becomes
// `\Vert`. A blank follows before a letter, or `\vert x` would be read as one command. In `\\|b|`
// the two backslashes are a line break, so the bar after them is a single one. Column definitions
// and `\text` can't take the command, so there the bar is escaped with a backslash.
test.each([
  [String.raw`\ln|x| + \|y\|`, String.raw`\ln\vert x\vert + \Vert y\Vert`],
  [String.raw`a \\|b|`, String.raw`a \\\vert b\vert`],
  [
    String.raw`\left|\begin{array}{c|c} 1 & |2| \end{array}\right|`,
    String.raw`\left\vert\begin{array}{c\|c} 1 & \vert2\vert \end{array}\right\vert`,
  ],
  [String.raw`P(\text{rain | \textbf{a} | b}) |`, String.raw`P(\text{rain \| \textbf{a} \| b}) \vert`],
])("in tables, other programs read the bars of %s as they were", (formula, written) => {
  const table = markdownFormatter.formatTable([[["x"]], [[{ i: "x", text: formula }]]], 0, options);
  expect(table).toContain(`| $${written}$ |`);
});

test("callouts come back with their signs", async () => {
  const icons = ["", "💡", "🧪"];
  const written = icons.map((callout) =>
    markdownFormatter.formatText({ text: ["a"], isPortal: false, kind: { callout } }, 0, "", options),
  );
  // The light bulb has a callout type of its own in Markdown. The other icons are checked by
  // reading them back.
  expect(written[1]).toBe("- > [!TIP] a\n");
  expect((await textToLineTree(written.join(""))).map(({ kind }) => kind?.callout)).toEqual(icons);
});

test("Markdown hides nothing from other programs", () => {
  // Signs are escaped where Markdown would act on them: "<div>" is, "1 < 2" is not. One half of a
  // pair is enough, so the "]" and the second "$" stay bare.
  const text = ["<div> is a tag, 1 < 2, f[a](b), <!-- &copy; R&D, 2*3*4=24, $PATH:$HOME, a ` sign"];
  expect(markdownFormatter.formatText({ text, isPortal: false }, 0, "", options)).toBe(
    "- \\<div> is a tag, 1 < 2, f\\[a](b), \\<!-- \\&copy; R&D, 2\\*3\\*4=24, \\$PATH:$HOME, a \\` sign\n",
  );
  // A star or plus followed by a blank starts a list only at the beginning of a line, so ", +
  // 1949" in the middle stays as it is.
  expect(format(markdownFormatter, [["* 1871, + 1949"], ["+ 1949"]])).toContain("- \\* 1871, + 1949\n- \\+ 1949\n");
  const code = [{ i: "m", text: "a\n\tb", code: true }] as const;
  const line = { text: code, isPortal: false, kind: { codeLanguage: "" } };
  // Three blanks after the hyphen put the fence at column four, in line with the four blanks
  // before each row of code. The tab belongs to the code and stays.
  expect(markdownFormatter.formatText(line, 0, "", options)).toBe("-   ```\n    a\n    \tb\n    ```\n");
  // In TeX an unescaped percent sign hides the rest of its row. The formula is put on one line, so
  // such remarks must go, or they would swallow what follows. `\%` is a real sign and stays, but
  // in `\\%` the backslashes are a line break and the percent sign starts a remark.
  const remark = { i: "x", text: "5\\% a % all\n+ b \\\\% c\n+ d" } as const;
  expect(markdownFormatter.formatText({ text: [remark], isPortal: false }, 0, "", options)).toBe(
    "- $5\\% a + b \\\\ + d$\n",
  );
  // Stars don't close bold text when punctuation stands before them and a letter follows directly,
  // as after "注：". Tags are used there, while "猫" ends in a letter and can take stars.
  const beside = [marked("注：", bold), "彼は", marked("猫", bold), "と", marked("（犬）", { l: true }), "だ"];
  expect(markdownFormatter.formatText({ text: beside, isPortal: false }, 0, "", options)).toBe(
    "- <b>注：</b>彼は**猫**と<i>（犬）</i>だ\n",
  );
  // Inside the cloze the stars stand next to colons instead of letters, so they work even around
  // brackets. The hint follows the cloze as its last part.
  const hinted = ["彼は", marked("（猫）", { ...bold, cId: "c" }), marked("動物", { clozeHint: true }), "だ"];
  expect(markdownFormatter.formatText({ text: hinted, isPortal: false }, 0, "", options)).toBe(
    "- 彼は{{c1::**（猫）**::動物}}だ\n",
  );
  // A cell can't hold a card, so the separator between its sides is written as a hyphen.
  const table = markdownFormatter.formatTable([[["x"]], [["aorta", { i: "s" }, "largest artery"]]], 0, options);
  expect(table).toContain("| aorta - largest artery |");
});

test.each([
  "def __init__(self): *args",
  "`a` and $b$, {{c}} or ==d==",
  "[a](b), [[c]], ((d)) #e",
  "C:\\*.* <br> <b>x</b>",
  "a\n\n# b\n- c",
  "|a|b|",
  "---",
  "--",
  "--|",
  "a<b>:: c",
  "```",
  "[x]",
  "a >> b >>> c",
  "Cell :: unit ;; (a <> b) << c",
  "\\(x\\)",
  "TODO ☐",
  "* 3.2.1871",
])("Markdown leaves the signs of a text as they are: %j", async (text) => {
  // The second line shows whether the first one swallows what follows, as an open fence would.
  const written = [text, "after"].map((each) =>
    markdownFormatter.formatText({ text: [each], isPortal: false }, 0, "", options),
  );
  const read = await textToLineTree(written.join(""), { MarkdownDialect: "OBSIDIAN", hasTables: true });
  // Expecting neither a `kind` nor children proves that no sign was taken for a task, a card, a
  // table or a list.
  expect(read).toEqual([text, "after"].map((each) => ({ key: [each], children: [] })));
});

/**
 * `bold` and `marked` are also used in tests further up, which works because those bodies run
 * after the whole module has loaded. The lists given to `test.each` are evaluated at once, so
 * those that use them must stay below.
 */
const bold = { b: true } as const;
const marked = (text: string, marks: object) => ({ i: "m", text, ...marks }) as const;
const formula = (text: string) => ({ i: "x", text }) as const;
test.each<RichText>([
  ["H", marked("2", { sub: true }), "O, x", marked("2", { sup: true }), " ", marked("under", { u: true })],
  ["the ", formula("n"), "th ", { ...formula("{{c1::x^2}}"), latexClozes: ["c1"] }, " of it"],
  ["5", formula("-x"), " for 12$/15$"],
  [marked("注：", bold), "彼は", marked("「猫」", { b: true, l: true }), "だ"],
  ["5*3 ", marked("C:\\dir\\", bold), " un", marked("believ", { l: true }), "able*"],
  [
    marked("red", { color: 1, b: true }),
    " ",
    marked("on blue", { highlight: 6, color: "teal" }),
    marked("mark", { highlight: 3 }),
  ],
  [marked("Search (", bold), marked("Ctrl", { ...bold, q: true }), marked(")", bold), " it"],
  [marked("**args", { ...bold, q: true }), " ", marked("[1]", { linkUrl: "https://a.b" })],
  [marked("a`b", { q: true }), "\n", marked("c", { q: true }), marked("d", bold), marked("e", { l: true })],
])("Markdown keeps marks beside signs and words: %j", async (...text) => {
  // `test.each` spreads an array into arguments, and the rest parameter gathers the items into one
  // rich text again.
  const written = markdownFormatter.formatText({ text, isPortal: false }, 0, "", options);
  const [line, ...others] = await textToLineTree(written, { MarkdownDialect: "OBSIDIAN" });
  // No other lines may appear, so a break between two pieces of code has to stay within the line.
  expect([line, others]).toEqual([{ key: text, children: [] }, []]);
});

test("Markdown says how large a picture is and what it covers, and keeps signs beside it", async () => {
  const picture = { i: "i", url: "%LOCAL_FILE%a.png", title: "Cell", width: 1400, percent: 50 } as const;
  // The label has a blank and brackets on purpose: written raw into the address, they would end it
  // early.
  const blocks = [{ cId: "c", x: 0.1, y: 0.2, width: 0.3, height: 0.4, label: "wall (outer)" }];
  const text = ["a ", { ...picture, blocks }, " b"] as const;
  const written = markdownFormatter.formatText({ text, isPortal: false }, 0, "", options);
  expect(written).toMatch(/^- a !\[Cell\|350\]\(%LOCAL_FILE%a\.png#blocks=\S+\) b\n$/);
  // The placeholder is swapped for a web address before reading. The blocks come back out of the
  // part after `#`, which is gone from `url`, and the written 350 returns as `width` without a
  // `percent`.
  const [line] = await textToLineTree(written.replace("%LOCAL_FILE%", "https://x.yz/"));
  expect(line!.key).toEqual(["a ", { i: "i", url: "https://x.yz/a.png", title: "Cell", width: 350, blocks }, " b"]);
});

// Each back begins with or contains something that could be read as part of a card's delimiter or
// as another sign, also when it is code.
test.each(["=", ";", "A)", ">5", "a >> b", marked("=", { q: true }), marked(">5", { q: true })])(
  "Markdown keeps the back of a card: %j",
  async (back) => {
    // The separator item marks where the front ends. After reading it is gone, and the sides stand
    // in `key` and `value`.
    const line = { text: ["If a<b", { i: "s" }, back] as const, kind: { cardDelimiter: ">>" }, isPortal: false };
    const [read] = await textToLineTree(markdownFormatter.formatText(line, 0, "", options));
    expect(read).toEqual({ key: ["If a<b"], value: [back], kind: line.kind, children: [] });
  },
);

test("Markdown keeps what belongs to one cloze, and its hint", async () => {
  const cloze = (text: string, cId: string, marks = {}) => ({ i: "m", text, cId, ...marks }) as const;
  const hint = { i: "m", text: "a fluid", clozeHint: true } as const;
  const text = [
    cloze("blood", "x"),
    hint,
    " in ",
    cloze("two ", "y"),
    cloze("ways", "y", { b: true }),
    cloze("!", "z"),
  ];
  // Clozes are numbered in the order in which their ids appear: "x" is c1 and "y" is c2. Both
  // pieces of "y" carry c2, which keeps them one cloze although only the second is bold. The last
  // one is written without a number.
  const written = "{{c1::blood::a fluid}} in {{c2::two}} {{c2::**ways**}}{{!}}";
  expect(format(markdownFormatter, [text, ["D"]])).toContain(written);
  const [line] = await textToLineTree(`- ${written}`, { MarkdownDialect: "OBSIDIAN" });
  // The hint has no `cId` and gives `false`, which counts in the set. Three clozes and that
  // `false` make 4, so a "y" that fell apart into two ids would give 5.
  const clozes = line!.key.filter((item) => typeof item === "object").map((item) => "cId" in item && item.cId);
  expect([new Set(clozes).size, line!.key[1]]).toEqual([4, hint]);
});

test("Markdown says what a line is, and a text that looks like a sign stays a text", async () => {
  const code = { i: "m", text: "if (a)\n  b", code: true, language: "javascript" } as const;
  const sides: RichText = ["Front", { i: "s" }, "back"];
  const tags = [{ name: "Two words" }];
  const lines: Omit<ExportedLine, "isPortal">[] = [
    { text: [code], kind: { codeLanguage: "javascript" } },
    { text: ["a"], kind: { isQuote: true, todo: "done" } },
    { text: [], kind: { isDivider: true } },
    { text: ["a"], kind: { isListItem: true, tags } },
    { text: sides, kind: { cardDelimiter: "<<" } },
    { text: sides, kind: { cardDelimiter: "::", tags } },
  ];
  const write = (line: (typeof lines)[number]) =>
    markdownFormatter.formatText({ ...line, isPortal: false }, 1, "", options);
  const read = await textToLineTree(lines.map(write).join(""));
  expect(read.map(({ kind }) => kind)).toEqual(lines.map(({ kind }) => kind));
  // The code comes back as plain text, because the `kind` of the line already says that it is
  // code.
  expect(read[0]!.key).toEqual([code.text]);

  // These would be a heading, a quote and a task if they were not escaped. The tag without a name
  // must leave no trace either, so no `kind` is expected.
  const words = ["# a", "> a", "[ ] a"];
  const unnamed = { tags: [{ name: "" }] };
  const plain = await textToLineTree(words.map((text) => write({ text: [text], kind: unnamed })).join(""));
  expect(plain).toEqual(words.map((text) => ({ key: [text], children: [] })));
});

test("Markdown takes along the names of a document, also a title that no file can have", () => {
  // A comma, double quotes and an apostrophe all mean something in front matter, so these names
  // come back whole only if they are quoted.
  const names = { tags: ["Two, words"], aliases: ['the "band"', "it's"] };
  const file = markdownFormatter.formatBody("- a\n", ["AC/DC"], options, names);
  // The slash can't stand in a file name, so the title is kept in the front matter as well as in
  // the heading.
  expect(readFrontMatter(file)).toEqual({
    frontMatter: { title: "AC/DC", ...names },
    fields: "",
    body: "\n# AC/DC\n\n- a\n",
  });
  // The second one of this name, and one that has none.
  const second = markdownFormatter.formatBody("- a\n", ["Notes"], { ...options, fileName: "Notes 2" });
  // The file is called "Notes 2" to keep it apart, so the real title has to be written down.
  expect(readFrontMatter(second).frontMatter.title).toBe("Notes");
  // Without a title or names the body stays as it is, and the name of the file isn't taken for a
  // title.
  expect(markdownFormatter.formatBody("- a\n", [], { ...options, fileName: "Untitled" })).toBe("- a\n");
});
