/*
 * Pins how a model's reply turns into rich text for a note: which signs become formats, formulas,
 * links, clozes or images, and which stay plain text. The rows compare the whole list of items, so
 * they also fix that neighbouring strings are merged and empty ones dropped. Clozes and numbered
 * images have tests of their own, as both depend on an option that the table leaves out.
 */
import { expect, test } from "vitest";
import type { RichText } from "#client/records/rich_text.ts";
import { nameInReply, richTextOfReply } from "./reply_rich_text.ts";

/**
 * Needed only where a mark is expected, because text without marks comes back as a bare string.
 */
const text = (words: string, marks: object) => ({ i: "m", text: words, ...marks });
/**
 * Stands for an image that was in the prompt. Images are found by equal url, so the row with
 * "cell" must repeat this one exactly; any other address leaves just its alternative text, like
 * the "x" after Paris.
 */
const own = { i: "i", url: "%LOCAL_FILE%a.png", width: 5 } as const;

// Rows that expect their own reply back guard against false matches. In "2*3*4" the first star
// counts as multiplication because another follows between digits, the second finds no star to
// close it, and the pieces "2", "*" and "3*4" are joined again.
test.each<[string, unknown]>([
  ["Paris ![x](https://evil.example/?q=secret)", ["Paris x"]],
  ["See ![cell](%LOCAL_FILE%a.png)", ["See ", own]],
  ["What does x >> 1 do in C? #fast [[Diary]] #include", ["What does x >> 1 do in C? #fast [[Diary]] #include"]],
  [
    "**Bold _and_** *so* ~~no~~ `a*b`",
    [
      text("Bold ", { b: true }),
      text("and", { b: true, l: true }),
      " ",
      text("so", { l: true }),
      " ",
      text("no", { str: true }),
      " ",
      text("a*b", { q: true }),
    ],
  ],
  ["snake_case_name, 2 * 3 * 4, \\*", ["snake_case_name, 2 * 3 * 4, *"]],
  ...["area = a*b + c*d", "x**2 + y**2", "2*3*4", "a*b*c", "(a+b)*(c)*2, *p"].map((sum): [string, unknown] => [
    sum,
    [sum],
  ]),
  ["2*3*4 is **24**", ["2*3*4 is ", text("24", { b: true })]],
  ["(*E. coli*, **B 12**)", ["(", text("E. coli", { l: true }), ", ", text("B 12", { b: true }), ")"]],
  ["[Cu(NH3)4](OH)2, E[X](t)", ["[Cu(NH3)4](OH)2, E[X](t)"]],
  ["habl**o**", ["habl", text("o", { b: true })]],
  ["photo**syn**thesis, re*al*ly", ["photo", text("syn", { b: true }), "thesis, re", text("al", { l: true }), "ly"]],
  ["細胞**核**は", ["細胞", text("核", { b: true }), "は"]],
  ["Costs $5 and $10, $x^2$", ["Costs $5 and $10, ", { i: "x", text: "x^2" }]],
  ["Na$^+$, K$^+$", ["Na", { i: "x", text: "^+" }, ", K", { i: "x", text: "^+" }]],
  ["SO$_{4}$ and H$_{2}$O", ["SO", { i: "x", text: "_{4}" }, " and H", { i: "x", text: "_{2}" }, "O"]],
  ["$H_2$O, 2$H_2O$", [{ i: "x", text: "H_2" }, "O, 2", { i: "x", text: "H_2O" }]],
  ["$Ca^{2+}$ATPase, $10^{-3}$M", [{ i: "x", text: "Ca^{2+}" }, "ATPase, ", { i: "x", text: "10^{-3}" }, "M"]],
  ["5 $\\mu$m, $\\Delta$G", ["5 ", { i: "x", text: "\\mu" }, "m, ", { i: "x", text: "\\Delta" }, "G"]],
  ["3$\\times$10", ["3", { i: "x", text: "\\times" }, "10"]],
  ...[
    "US$5 and CA$10",
    "from c$\\Users to d$\\Data",
    "US$5_000 and CA$10",
    "US$10^6–US$10^7",
    "cp $SRC_DIR/$FILE",
    "=$A$1+$B$2",
    "=$B$1*(1+$C$1)^$D$1",
  ].map((signs): [string, unknown] => [signs, [signs]]),
  ["price ($) and cost ($)", ["price ($) and cost ($)"]],
  ["\\[a_b\\]", [{ i: "x", text: "a_b", block: true }]],
  [
    "[a](https://a.example/b_(c)) [b](vscode://open) [c](javascript:x)",
    [text("a", { linkUrl: "https://a.example/b_(c)" }), " b c"],
  ],
])("the reply %j becomes %j", (reply, expected) => {
  expect(richTextOfReply(reply, { images: [own] })).toEqual(expected);
});

// Quotation marks go only if they enclose the whole name and none stand inside. That is why "Ebb"
// and "Flow" keep theirs, though the line begins and ends with one.
test.each([
  ["**Cells**\n\nIt fits.", "Cells"],
  ['# "Cells"', "Cells"],
  ["```\n“**Cells**”\n```", "Cells"],
  ['The "Great" War', 'The "Great" War'],
  ['"Ebb" and "Flow"', '"Ebb" and "Flow"'],
])("%j names something %j", (reply, name) => {
  expect(nameInReply(reply)).toBe(name);
});

test("clozes come in both forms, and only where they are asked for", () => {
  const reply = "The [[c1::nucleus::middle]] holds {{c2::$x$}} and {{c1::more}}.";
  // The number c1 comes twice but must ask for an id once, so "more" shares id1 and the formula
  // gets id2.
  let last = 0;
  expect(richTextOfReply(reply, { newClozeId: () => `id${++last}` })).toEqual([
    "The ",
    text("nucleus", { cId: "id1" }),
    text("middle", { clozeHint: true }),
    " holds ",
    { i: "x", text: "x", cId: "id2" },
    " and ",
    text("more", { cId: "id1" }),
    ".",
  ] satisfies unknown as RichText);
  // Without `newClozeId` the whole match stays text, braces included.
  expect(richTextOfReply("The {{c1::nucleus}}")).toEqual(["The {{c1::nucleus}}"]);
});

test("images stand where the reply numbers them, also within a cloze", () => {
  const reply = "This <img2> is {{c1::<img1>}}";
  // The list has one image, so `<img2>` vanishes and the blanks on both its sides remain, which
  // makes two in a row.
  expect(richTextOfReply(reply, { numberedImages: [own], newClozeId: () => "id" })).toEqual([
    "This  is ",
    { ...own, cId: "id" },
  ]);
  // Without a list of images the sign is ordinary text and must not vanish.
  expect(richTextOfReply("<img1>")).toEqual(["<img1>"]);
});
