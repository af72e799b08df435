/*
 * Feeds pasted texts through `linesOfPaste` and `pieceOfPaste` and compares the lines that come
 * out. The cases come in opposing groups: signs that belong to commands, measurements or chess
 * games must stay, while the same signs used as Markdown must take effect. A change that makes one
 * group pass can therefore break its neighbour. Most cases come as bare text, and one brings the
 * entry of a code editor to reach the branch for blocks of code.
 */
import { expect, test } from "vitest";
import type { CopiedLine } from "./copied_lines.ts";
import { linesOfPaste, pieceOfPaste } from "./pasted_lines.ts";

/**
 * Without HTML and entries the payload is the text alone, so the lines come from the text parser
 * and not from the HTML one.
 */
const asText = (text: string) => ({ text, html: "", entries: {} });

test.each([
  String.raw`sed 's/\./,/g' prices.csv`,
  String.raw`find . -name \*.tmp -exec rm {} \;`,
  String.raw`\begin{pmatrix} 1 & 2 \\ 3 & 4 \end{pmatrix}`,
  String.raw`1 & 2 \\`,
  String.raw`1 & 50\% \\`,
  String.raw`curl localhost?a=b\&c=d`,
  String.raw`C:\Programme\_alt\#1`,
  String.raw`\\server\share`,
  String.raw`awk "{print \$1, \$2}" x`,
  String.raw`grep '\[error\]' log`,
  String.raw`find . \( -name "a" -o -name "b" \) -delete`,
  String.raw`sed 's/\(a\) b/\1/'`,
  'grep "[[:space:]]" log',
  "def __init__(self):",
  "app = Flask(__name__)",
  "mv src/__tests__/a.ts __mocks__/b.ts",
  `mv "$i" "\${i%.txt}.md"`,
  `cp $HOME/\${app}/config .`,
  `run: echo \${{ secrets.TOKEN }}`,
  "docker ps --format '{{.Names}}'",
  'if __name__ == "__main__":',
  "y <- x[[1]]",
  "if [[ -f x ]]; then",
  "$((1 + 2))",
  "rm -rf ./node_modules/*/dist/*",
  "find . -name '*.py' -o -name '*.js'",
  "SELECT count(*), sum(*)",
  "COPY package*.json tsconfig*.json ./",
  "ls **/src/**/lib",
  "a[*] = b[*]",
  "r = (x**2 + y**2)**0.5",
  "a**2+b**n",
  'std::cout << "Name: ";',
  "std::cin >> name;",
  "while (std::cin >> n) {",
])("a command stays as it is: %s", async (text) => {
  // One string as the whole key proves that no part was cut out as a formula, a reference or
  // emphasis, and that no backslash was dropped. Both entry points are asked because a single row
  // takes a different path in each.
  expect(await linesOfPaste(asText(text))).toEqual([{ key: [text], children: [] }]);
  expect((await pieceOfPaste(asText(text))).key).toEqual([text]);
});

test.each([
  [String.raw`1\. May`, "1. May"],
  [String.raw`\- \*a\*`, "- *a*"],
  [String.raw`see \[1\], \[\[x\]\]`, "see [1], [[x]]"],
  [String.raw`see \[1]`, "see [1]"],
  [String.raw`50\% for R\&D`, "50% for R&D"],
  [String.raw`Tom \& Jerry`, "Tom & Jerry"],
  [String.raw`snake\_case 2\*3`, "snake_case 2*3"],
  [String.raw`Cost \$5`, "Cost $5"],
  [String.raw`Great\!`, "Great!"],
  [String.raw`a \+ b, \~5`, "a + b, ~5"],
  [String.raw`Q \>\> A`, "Q >> A"],
])("backslashes of Markdown guard a sign: %s", async (text, words) => {
  // Guarded signs lose their backslash but do not act afterwards: `\[\[x\]\]` becomes the words
  // [[x]], not a reference, and `1\.` starts no numbered list. Compare the grep command above,
  // whose `\[` has to keep its backslash.
  expect(await linesOfPaste(asText(text))).toEqual([{ key: [words], children: [] }]);
});

// A number with a unit behind the sign reads as a limit, so "> 38 °C" stays whole. "> 3 rooms are
// free" and "> 9:00 Start" also begin with numbers, but they are quotes and lose the sign.
test.each([
  ["> 38 °C: call\n", ["> 38 °C: call"]],
  ["Call:\n> 38 °C\n> 180 mg\n>90 bpm", ["Call:", "> 38 °C", "> 180 mg", ">90 bpm"]],
  [
    "Ann wrote:\n> 3 rooms are free\n> on Friday\n> 9 are not\nGood!",
    ["Ann wrote:", "3 rooms are free", "on Friday", "9 are not", "Good!"],
  ],
  ["Plan:\n> 9:00 Start\n> 12:00 Lunch\n> Then home", ["Plan:", "9:00 Start", "12:00 Lunch", "Then home"]],
  ["Ann\n\n> 1984 was good\n\nBob", ["Ann", "1984 was good", "Bob"]],
])("a limit keeps its sign, unlike a quote: %j", async (text, words) => {
  const lines = await linesOfPaste(asText(text));
  // Only the top level is compared, so a row that slipped below "Call:" as a child would be
  // missing here and fail the case.
  expect(lines.map(({ key }) => key.join(""))).toEqual(words);
});

/**
 * A line with children becomes a pair of its words and their outline, and one without is just its
 * words: "So:" above "Rest" gives ["So:", ["Rest"]].
 */
const outlineOf = (lines: readonly CopiedLine[]): unknown[] =>
  lines.map(({ key, children }) => (children.length > 0 ? [key.join(""), outlineOf(children)] : key.join("")));

// A row of a game keeps the number at its start, whereas "1. Pack" is an item of a list and
// becomes "Pack". Numbers inside a sentence, such as "3. and 4. of May", must not turn a list into
// a game. A lone star that ends a game stays as text, but "* a" behind an empty row is a list
// again, placed below the game.
test.each([
  [
    "a chess game",
    '[Result "*"]\n1. Nf3 Nf6 2. c4 g6 3. Nc3 Bg7 4.\nd4 O-O 5. Bf4 d5 6. Qb3\ndxc4 7. Qxc4 c6\n8. e4 *',
    ['[Result "*"]', "1. Nf3 Nf6 2. c4 g6 3. Nc3 Bg7 4.", "d4 O-O 5. Bf4 d5 6. Qb3", "dxc4 7. Qxc4 c6", "8. e4 *"],
  ],
  ["one without an end", "1. e4 e5 2. f4 d5 3. d4\n*", ["1. e4 e5 2. f4 d5 3. d4", "*"]],
  [
    "a sentence about chapters",
    "So:\n1. See chapter 2. Then go on\n2. Rest",
    [["So:", ["See chapter 2. Then go on", "Rest"]]],
  ],
  ["numbers that don't count up", "So:\n1. On 3. and 5. of May", [["So:", ["On 3. and 5. of May"]]]],
  [
    "days",
    "1. Pack\n2. Ann on 3. and 4. of May, 8:00-09:00\n3. Home",
    ["Pack", "Ann on 3. and 4. of May, 8:00-09:00", "Home"],
  ],
  ["a game from an older book", "1. P-K4 P-K4 2. P-Q4 3.\nPxP 4. QxP", ["1. P-K4 P-K4 2. P-Q4 3.", "PxP 4. QxP"]],
  [
    "its last rows",
    "4. QxB QxP 5. RxR 6. BxP\n7. PxB KxP 8. QxB 9. PxP",
    ["4. QxB QxP 5. RxR 6. BxP", "7. PxB KxP 8. QxB 9. PxP"],
  ],
  ["a list behind a game", "1. e4 e5 2. f4 d5 3. d4\n\n* a\n* b", [["1. e4 e5 2. f4 d5 3. d4", ["a", "b"]]]],
])("numbers within rows: %s", async (_, text, outline) => {
  expect(outlineOf(await linesOfPaste(asText(text)))).toEqual(outline);
});

// Several of these rows hold two stars that could be taken for a pair around the words between
// them. The key must still be one string with both stars in it.
test.each(["(*the) dog and (*a) cat", '‘*foo’ or “*bar”, "*foo" or "*bar"', "/*a/ > /*b/", "H*+L !H*"])(
  "a star before a word or a tone stays: %s",
  async (text) => {
    expect((await linesOfPaste(asText(text)))[0]!.key).toEqual([text]);
  },
);

test.each([
  ["*.NET* is", [{ text: ".NET" }, " is"]],
  ["*/etc/hosts* is", [{ text: "/etc/hosts" }, " is"]],
  ["(*so*)", ["(", { text: "so" }, ")"]],
  ["*(a)* b", [{ text: "(a)" }, " b"]],
  ["cp **a** src", ["cp ", { text: "a" }, " src"]],
  ["H**2**O", ["H", { text: "2" }, "O"]],
  ['**"a"** "*b*"', [{ text: '"a"' }, ' "', { text: "b" }, '"']],
])("stars that mark words do so when pasted, too: %s", async (text, key) => {
  // `toMatchObject` compares the number of pieces and their words, but lets each piece carry
  // further fields such as its marks.
  expect((await linesOfPaste(asText(text)))[0]!.key).toMatchObject(key);
});

// The last row has two possible delimiters, and only the presence of one is checked. In the list
// of commands, `std::cin >> name;` must not be split like this.
test.each(["Paris << Capital of France", "Cell :: unit", "Print in C++ >> std::cout << x;"])(
  "a pasted card is one: %s",
  async (text) => {
    expect((await linesOfPaste(asText(text)))[0]!.kind?.cardDelimiter).toBeDefined();
  },
);

// The line break at the end is removed before the block is looked for, so nothing is left behind
// it and the block becomes the whole key. `align` comes out as `align*`.
test("an equation of a script is a formula behind words, too", async () => {
  const { key } = await pieceOfPaste(asText("\\begin{align}\na &= b\n\\end{align}\n"));
  expect(key).toEqual([{ i: "x", block: true, text: "\\begin{align*}\na &= b\n\\end{align*}" }]);
});

// The dollar signs within the braces of `\text` don't end the outer formula. Ending at the first
// one would give `f = \text{1 if ` and tear the rest apart.
test("a formula may have others among its words", async () => {
  const [line] = await linesOfPaste(asText(String.raw`$f = \text{1 if $x_{1}>0$ or $y$}$ and $z$`));
  expect(line!.key).toEqual([
    { i: "x", text: String.raw`f = \text{1 if $x_{1}>0$ or $y$}` },
    " and ",
    { i: "x", text: "z" },
  ]);
});

// "makefile" is not among the modes of texts, so both rows stay in one line, tab included, with ""
// as the language because no name is known for it. "plaintext" is among them and takes the usual
// path, where the tab puts the second row below the first.
test("rows from an editor of code are a block of code, also in a language without a name here", async () => {
  const paste = (mode: string) =>
    linesOfPaste({ text: "a:\n\tb *.c", html: "", entries: { "vscode-editor-data": JSON.stringify({ mode }) } });
  expect(await paste("makefile")).toEqual([{ key: ["a:\n\tb *.c"], kind: { codeLanguage: "" }, children: [] }]);
  expect(await paste("plaintext")).toHaveLength(1);
  expect((await paste("plaintext"))[0]!.children).toHaveLength(1);
});

test("formulas, emphasis and names are read beside all that", async () => {
  const [line] = await linesOfPaste(asText(String.raw`\(x^2\) 参见[[笔记]] __a__`));
  expect(line!.key).toMatchObject([{ i: "x", text: "x^2" }, " 参见", { refersTo: "笔记" }, " ", { text: "a" }]);
});

test("no pasted row of signs takes long", async () => {
  // Work, not time: a busy machine changes nothing.
  const start = process.cpuUsage();
  // Each text has 9000 characters of repeated signs, for example 2250 times the four of `\$1,`.
  // The `]]` at the far end gives the openings before it a late match to search for.
  for (const sign of ["\\", "\\[", "\\$1,", "\\_", "a\\", "'__a", "__a", "[["])
    await linesOfPaste(asText(`${sign.repeat(9000 / sign.length)}x]]`));
  // `cpuUsage(start)` gives the microseconds spent since `start`, so the limit is two seconds for
  // all eight texts together.
  expect(process.cpuUsage(start).user / 1e6).toBeLessThan(2);
});
