/*
 * Checks the way of lines through the clipboard in both directions. Outward, nested lines become
 * plain text and HTML for other programs; inward, the words are recovered from that text with the
 * help of the places noted in the HTML, and unknown data is reduced to well-formed lines. The last
 * tests cover lines from another knowledge base, whose references are replaced by names gathered
 * beforehand.
 */
import { expect, test } from "vitest";
import { zibTexts } from "#client/model/rich_text/zib_texts.ts";
import { provide } from "#libs/shared/service.ts";
import {
  type CopiedLine,
  copiedLinesToHtml,
  linesToHtml,
  linesToText,
  readLines,
  wordsOfOwnLines,
} from "./copied_lines.ts";
import { linesFromElsewhere, originOf } from "./foreign_lines.ts";

test("other programs get a nested list, in which nothing of the text is markup", () => {
  const lines = [{ key: ["a < b"], value: ["c"], children: [{ key: ["d"], children: [] }] }];
  // Each depth adds four spaces, and the back of a line follows its key behind an arrow.
  expect(linesToText(lines)).toBe("- a < b → c\n    - d");
  expect(linesToHtml(lines)).toMatch(/^<ul><li>a &#60; b.*c<ul><li>d<\/li><\/ul><\/li><\/ul>$/);
});

test("other programs see what is done, where a formula is, and the rows of code", () => {
  const lines: CopiedLine[] = [
    { key: ["a ", { i: "x", text: "x^2" }], kind: { todo: "done" }, children: [] },
    { key: ["if\n  b"], kind: { codeLanguage: "" }, children: [] },
  ];
  // The second row of the code gets 4 spaces for its depth, 2 for the width of the bullet sign,
  // and keeps its own 2, which makes 8 before the b.
  expect(linesToText([{ key: ["top"], children: lines }])).toBe("- top\n    - [x] a $x^2$\n    - if\n        b");
  expect(linesToHtml(lines)).toBe("<ul><li>[x] a $x^2$</li><li><pre><code>if\n  b</code></pre></li></ul>");
});

test("the name of a picture's file is no word of a copied text", () => {
  const picture = { i: "i", url: "a", title: "IMG_7.jpg" } as const;
  const lines = [["one weekend", picture], [picture]].map((key): CopiedLine => ({ key, children: [] }));
  // The file name is left out beside other words, but stands in when the picture is all the line
  // has.
  expect(linesToText(lines)).toBe("- one weekend\n- IMG_7.jpg");
});

test("other programs get the numbers of numbered lines", () => {
  const line = (text: string, isListItem: boolean): CopiedLine => ({ key: [text], kind: { isListItem }, children: [] });
  const lines = [line("a", true), line("b\nc", true), line("d", false), line("e", true)];
  // The count goes up only over neighbouring numbered lines: d sets it back to 0, so e is 1 again
  // and not 3. The row c is indented by three spaces, the width of its sign.
  expect(linesToText(lines)).toBe("1. a\n2. b\n   c\n- d\n1. e");
  // Cut to b, d and e, no two neighbours share a kind of list, so each one opens and closes a list
  // of its own.
  expect(linesToHtml(lines.slice(1))).toMatch(/^<ol><li>b.*c<\/li><\/ol><ul><li>d<\/li><\/ul><ol><li>e<\/li><\/ol>$/s);
  // As on screen, where each depth has signs of its own.
  const nested = [{ ...line("f", true), children: [{ ...line("g", true), children: [line("h", true)] }] }];
  // The outermost list has the default numbers and therefore no type attribute; the next two
  // depths get A and I.
  expect(linesToHtml(nested)).toBe('<ol><li>f<ol type="A"><li>g<ol type="I"><li>h</li></ol></li></ol></li></ol>');
});

test("an empty line is copied as a gap, without a bullet", () => {
  const line = (text: string, kind = {}, children: CopiedLine[] = []): CopiedLine => ({ key: [text], kind, children });
  const lines = [line("a"), line(""), line("", { todo: "open" }), line("", {}, [line("b")])];
  // Only the second line is a gap. The third is also without words, but its to-do sign keeps the
  // bullet, and the fourth keeps it because a child hangs below.
  expect(linesToText(lines)).toBe("- a\n\n- [ ] \n- \n    - b");
  expect(linesToHtml(lines)).toBe(
    '<ul><li>a</li><li style="list-style-type:none"><br></li><li>[ ] </li><li><ul><li>b</li></ul></li></ul>',
  );
});

test("each copied line and cell has a direction of its own where one is Hebrew or Arabic", () => {
  const table = [{ cells: [["שם"], ["name"]] }];
  const lines: CopiedLine[] = [
    { key: ["שלום."], children: [{ key: ["Hello."], children: [] }] },
    { key: [], kind: { table }, children: [] },
  ];
  const html = copiedLinesToHtml(lines);
  // Three list items, the last one holding the table, then its two cells. The English ones are
  // marked too, since a single Hebrew or Arabic letter anywhere in the HTML is enough.
  expect(html.match(/<(?:li|td)[^>]*>/g)).toEqual([
    ...Array(3).fill('<li dir="auto">'),
    ...Array(2).fill('<td dir="auto">'),
  ]);
  // The child alone has no such letter, so the HTML stays without directions.
  expect(copiedLinesToHtml(lines[0]!.children)).not.toContain("dir=");
});

test("the words alone are read back, with signs that belong to them", () => {
  const line = (text: string, kind = {}, children: CopiedLine[] = []): CopiedLine => ({ key: [text], kind, children });
  // The words themselves begin like a bullet and a number. At depth 1 with the sign of a first
  // item, 4 + 3 characters are cut from each row, which leaves exactly these words.
  const below = [line("- b\n1. c", { isListItem: true }), line("d", { todo: "open" }, [line("e")])];
  // Reading back restores words and nesting but no kinds, so the kinds are taken off the expected
  // lines.
  const withoutKinds = (lines: CopiedLine[]): unknown[] =>
    lines.map(({ key, children }) => ({ key, children: withoutKinds(children) }));
  const letter = [line("dear b", { hasNoBullet: true }), line("thank you", { hasNoBullet: true })];
  expect(linesToText(letter)).toBe("dear b\nthank you");
  const highlights = [
    line("Chapter 1", {}, []),
    line("of two\n  rows", { hasNoBullet: true }),
    line("next", { hasNoBullet: true }),
  ];
  const due = line("send minutes", { todo: "open", task: { dd: "2027-01-08", dt: "17:00", p: "1" } });
  // When read back, this line loses 2 + 4 characters in front, for bullet and to-do sign, and 30
  // behind, for the dates.
  expect(linesToText([due])).toBe("- [ ] send minutes · Fri, Jan 8, 2027, 5 PM · !1");
  expect(linesToHtml([due])).toBe("<ul><li>[ ] send minutes · Fri, Jan 8, 2027, 5 PM · !1</li></ul>");
  const lines = [line("a", {}, below), due, ...letter, line("[x]"), ...highlights];
  expect(wordsOfOwnLines(linesToText(lines), copiedLinesToHtml(lines))).toEqual(withoutKinds(lines));
  // The noted places ask for more rows than this text has, which shows that text and HTML don't
  // belong together.
  expect(wordsOfOwnLines("- other text", copiedLinesToHtml(lines))).toBeUndefined();
});

test("what is no line in the clipboard is left out", () => {
  const foreign = [{ key: "text" }, null, { key: ["a"], children: [{ value: [] }], more: 1 }, { key: ["b"], value: 3 }];
  // A line without a proper key is dropped whole, children included. A bad back or an unknown
  // field only costs that field, and the line stays.
  expect(readLines(foreign)).toEqual([
    { key: ["a"], children: [] },
    { key: ["b"], children: [] },
  ]);
  const malformed = [
    [null],
    [{ i: "i" }],
    [{ i: "q", _id: "a", textOfDeletedZib: 1 }],
    [{ i: "m", text: "", linkUrl: {} }],
    [{ i: "r", imgId: "x", drawing: { items: 5 } }],
  ];
  // One malformed element is enough to reject the whole key, and with it the line.
  expect(readLines(malformed.map((key) => ({ key })))).toEqual([]);
  // A footnote would be written over the note that has its id.
  const kind = { todo: "open", headingLevel: "x", footnotes: [{ id: "a", key: [] }], tags: [null, { name: "t" }] };
  // The heading level goes because it is no number, and the null tag because it has no name. What
  // is left of the kind stays usable.
  expect(readLines([{ key: [], kind }])[0].kind).toEqual({ todo: "open", tags: [{ name: "t" }] });
});

test("lines from another knowledge base name the notes that are not here", () => {
  const words = { i: "m", text: "d", b: true } as const;
  const line = {
    key: [
      "see ",
      { i: "q", _id: "a" },
      { ...words, qId: "a" },
      { i: "q", _id: "a", cId: "c" },
      { i: "q", _id: "a", pin: true },
      { i: "q", _id: "a", aliasId: "x" },
    ],
    kind: { tags: [{ id: "t", name: "Tag" }] },
  };
  // Names are held by note id; for an alias the key is the note id, a space and the alias id.
  const origin = { knowledgeBaseId: "other", names: { a: "Cells", "a x": "Cell" } };
  // A plain reference turns into the note's name and linked words lose only their link. The
  // reference with a cId becomes a text element that keeps it, the pin leaves an empty string, and
  // the alias gives its own name. The tag loses its id, which means nothing here.
  expect(linesFromElsewhere(readLines([line]), origin)).toEqual([
    {
      key: ["see ", "Cells", words, { i: "m", text: "Cells", cId: "c" }, "", "Cell"],
      kind: { tags: [{ name: "Tag", isCopied: true }] },
      children: [],
    },
  ]);
});

test("the cells of a copied table name the notes that another knowledge base lacks", () => {
  const cells = [["see ", { i: "q", _id: "a" }], ["plain"]];
  const lines = readLines([{ key: [], kind: { table: [{ cells }] } }]);
  const restore = provide(zibTexts, { find: () => ({ key: ["Cells"], aliases: [] }), load: async () => {} });
  const origin = originOf(lines, "other");
  // Restored before the lines are converted, so the names have to come from the origin alone and
  // not from a lookup at paste time.
  restore();
  // The copied row said nothing of a header, and reading it settled that as false.
  expect(linesFromElsewhere(lines, origin)[0].kind?.table).toEqual([
    { isHeader: false, cells: [["see ", "Cells"], ["plain"]] },
  ]);
});
