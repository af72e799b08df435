/*
 * Checks how a layout of placed text boxes turns points into cursors, and cursors into words,
 * sentences, paragraphs, rows and rectangles. A helper builds the layout from a few lines, and the
 * expectations are mostly the text between two cursors. The later tests are about which lines
 * belong together: across columns and pages, in tables, and beside headings, points and numbers.
 */
import { expect, test } from "vitest";
import type { SelectableTextBox } from "../engine/pdf_types.ts";
import { selectedTextOf } from "./selected_text.ts";
import { compare, PdfTextLayout } from "./text_layout.ts";

/** Letters are 5 wide and 10 high. `lines` are [left, top, text]; each ends its line. */
function layoutOf(...lines: [left: number, top: number, text: string, more?: Partial<SelectableTextBox>][]) {
  // The item number is the line's place in the call, so box indices match it as long as the lines
  // are given in page order. `more` comes last and overrides the defaults.
  const boxes = lines.map(
    ([left, top, text, more], itemIndex): SelectableTextBox => ({
      pageNumber: 1,
      itemIndex,
      text,
      dir: "ltr",
      fontName: "",
      fontSize: 10,
      hasEOL: true,
      left,
      top,
      width: text.length * 5,
      height: 10,
      ...more,
    }),
  );
  // Each page begins 100 below the one before, at the same left edge and unscaled.
  return new PdfTextLayout(boxes, (page) => ({ x: 0, y: (page - 1) * 100, scaleX: 1, scaleY: 1 }));
}

/**
 * Box 2 begins higher than box 1, so it opens a second block: boxes 0 and 1 are one column, 2 and
 * 3 the other. Box 0 has 27 letters and is 135 wide, box 1 has 15 and is 75 wide.
 */
const columns = layoutOf(
  [0, 0, "The cell takes in sugar and"],
  [0, 12, "pays with salt."],
  [200, 0, "A second column stands here"],
  [200, 12, "beside the first."],
);

// At x 21, 21 / 135 of 27 letters rounds to 4. At x 130 the short line is left behind, so its end,
// letter 15, is taken. At y 11 both lines are 1 away and the later one wins, at letter 0.
test.each([
  ["within a line", { x: 21, y: 5 }, "The "],
  ["right of a short last line, which is meant", { x: 130, y: 17 }, "The cell takes in sugar and pays with salt."],
  [
    "between two lines of the second column",
    { x: 200, y: 11 },
    "The cell takes in sugar and pays with salt. A second column stands here ",
  ],
  ["below all, near the first column", { x: 12, y: 60 }, "The cell takes in sugar and pa"],
])("the text up to a point %s", (_, point, text) => {
  const boxIndex = columns.findClosestBoxIndex(point)!;
  expect(columns.extractTextBetweenCursors({ boxIndex: 0, charIndex: 0 }, columns.cursorAt(point, boxIndex))).toBe(
    text,
  );
});

test("a press far from all text finds none", () => {
  // The first column ends at y 22, which is 68 from the first point and 38 from the second.
  expect(columns.findClosestBoxIndex({ x: 10, y: 90 }, 50)).toBeUndefined();
  expect(columns.findClosestBoxIndex({ x: 10, y: 60 }, 50)).toBe(1);
});

test("measured letters decide, from the right where the text runs so", () => {
  // Three letters need four fractions; with another count the width is divided evenly. At x 40,
  // 0.4 is nearer to 0.75 than to 0, which gives 1. From the right, x 95 becomes 0.05 and gives 0.
  const charPrefixFractions = [0, 0.75, 0.8, 1];
  const left = layoutOf([0, 0, "Wil", { width: 100, charPrefixFractions }]);
  const right = layoutOf([0, 0, "Wil", { width: 100, charPrefixFractions, dir: "rtl" }]);
  expect([30, 40, 72, 95].map((x) => left.getCharacterIndexForWorkspaceX(0, x))).toEqual([0, 1, 1, 3]);
  expect([30, 40, 72, 95].map((x) => right.getCharacterIndexForWorkspaceX(0, x))).toEqual([1, 1, 0, 0]);
  const [start, end] = [0, 1].map((charIndex) => ({ boxIndex: 0, charIndex }));
  // The first letter covers 0 to 0.75 from the right, which is 25 to 100 from the left.
  expect(right.buildSelectionRectsBetweenCursors(start!, end!)[0]).toMatchObject({ left: 25, width: 75 });
});

// Letter 4 is the blank behind "pays", letter 14 the full stop behind "salt". A cursor on such a
// boundary steps back into the word that ends there.
test.each([
  [1, "pays"],
  [4, "pays"],
  [5, "with"],
  [14, "salt"],
])("the word at letter %i", (charIndex, word) => {
  const [start, end] = columns.expandCursorRangeToWord({ boxIndex: 1, charIndex });
  expect(columns.extractTextBetweenCursors(start, end)).toBe(word);
});

test("a word that several runs make up is one", () => {
  const layout = layoutOf([0, 0, "sec", { hasEOL: false }], [15, 0, "ond"]);
  const [start, end] = layout.expandCursorRangeToWord({ boxIndex: 1, charIndex: 1 });
  expect(layout.extractTextBetweenCursors(start, end)).toBe("second");
  // Two pieces 15 wide touch each other and are merged into one of 30.
  expect(layout.buildSelectionRectsBetweenCursors(start, end)).toEqual([{ left: 0, top: 0, width: 30, height: 10 }]);
});

test("the sentence at an offset, and cursors at its ends", () => {
  const layout = layoutOf([0, 0, "One is here. Two goes"], [0, 12, "on. Three ends."]);
  // The first line counts 21 letters and its added blank, so the offset is 22 + 1 = 23, within the
  // sentence from 13 to 26.
  const offset = layout.offsetOf({ boxIndex: 1, charIndex: 1 });
  const { start, end } = layout.sentenceAt(1, offset)!;
  const cursors = [layout.cursorAtOffset(1, start, "start")!, layout.cursorAtOffset(1, end, "end")!] as const;
  expect(layout.extractTextBetweenCursors(...cursors)).toBe("Two goes on. ");
  expect(layout.buildSelectionRectsBetweenCursors(...cursors)).toHaveLength(2);
  // No sentence reaches that far, so the last is given. Its end counts the blank added behind the
  // last line.
  expect(layout.sentenceAt(1, 1000)).toEqual({ start: 26, end: 38 });
});

test("a cursor is found again when pages before it have been loaded", () => {
  const cursor = { boxIndex: 2, charIndex: 3 };
  const identity = { ...columns.identityOf(cursor), pageNumber: 2 };
  // Four boxes of page 1 now come first, so what was box 2 is box 6 on page 2.
  const boxes = [...columns.boxes, ...columns.boxes.map((box) => ({ ...box, pageNumber: 2 }))];
  const layout = new PdfTextLayout(boxes, () => ({ x: 0, y: 0, scaleX: 1, scaleY: 1 }));
  expect(layout.cursorOf(identity)).toEqual({ boxIndex: 6, charIndex: 3 });
  expect(compare(layout.cursorOf(identity)!, cursor)).toBeGreaterThan(0);
});

test("the point of a cited text", () => {
  // The word ends behind letter 14 of 15 in a box 75 wide, so at x 70; the line's middle is 12 +
  // 5.
  expect(columns.pointOfAnchor({ text: "salt", pageNumber: 1 }, "end")).toEqual({ x: 70, y: 17 });
  expect(() => columns.pointOfAnchor({ text: "sand", pageNumber: 1 }, "end")).toThrow(
    'Could not find PDF text "sand" on page 1',
  );
});

test("paragraphs are told apart without a gap, and go on in the next column", () => {
  const page = layoutOf(
    [0, 0, "Transport"],
    [0, 40, "The cell takes in sugar and"],
    [0, 52, "pays with salt."],
    [0, 64, "For that it needs a pump, and"],
    [200, 40, "a pump needs pow-"],
    [200, 52, "er."],
  );
  // "pays with salt." is 75 wide in a block of 145 and ends a sentence, so a new paragraph
  // follows. The one left open by "and" goes on in the second column, which begins with a small
  // letter.
  expect(page.getParagraphs()).toEqual([
    "Transport",
    "The cell takes in sugar and pays with salt.",
    "For that it needs a pump, and a pump needs power.",
  ]);
});

test("other programs get a line for each paragraph and each row of a table", () => {
  const cell = { hasEOL: false };
  const page = layoutOf(
    [0, 0, "Heart sizes"],
    [0, 30, "The heart grows with its load, as"],
    [0, 42, "a muscle does, and its chambers be-"],
    [0, 54, "come wide."],
    [0, 80, "Level", cell],
    [25, 80, " ", { ...cell, width: 30 }],
    [55, 80, "normal"],
    [0, 92, "aorta", cell],
    [25, 92, " ", { ...cell, width: 30 }],
    [55, 92, "20 mm"],
    // Far apart, the cells of a row are lines of their own.
    [0, 104, "atrium", cell],
    [90, 104, "30 mm"],
  );
  const [start, end] = [
    { boxIndex: 0, charIndex: 6 },
    { boxIndex: 11, charIndex: 2 },
  ];
  expect(page.rowsBetweenCursors(start, end).split("\n")).toEqual([
    "sizes",
    "The heart grows with its load, as a muscle does, and its chambers become wide.",
    "Level normal",
    "aorta 20 mm",
    "atrium 30",
  ]);
});

test.each([
  ["a justified paragraph", "his[18]existence[18]against[18]the\npowers[18]of[18]it", 1],
  ["one with more room behind a comma", "erected,[15]is[12]the[12]aim\nof all this", 1],
  ["one with more room behind a sentence", "in favor of it.[14]For a\npart of it", 1],
  ["one with its number beside it", "5[35]Who[12]owns[12]it\n[40]pays", 1],
  ["a table of single words", "der[25]die[25]das\nden[25]die[25]das", 2],
  ["the widest row of a table", "left atrium[12]30 mm[12]41 mm\naorta[42]20 mm[12]30 mm", 2],
  ["a table of sentences", "It is fast.[14]So be it.\nIt ends.[29]it does.", 2],
  ["abbreviations", "bzw.[14]oder\nusw.[14]und so weiter", 2],
  ["columns of unlike widths", "one[12]two[14]red\none[12]two[14]red", 2],
  ["columns of numbers", "1[12]2[12]3\n4[12]5[12]6", 2],
  ["two columns", "aorta[12]wide\nveins[12]wide", 2],
])("wide gaps in the lines of %s", (_, text, count) => {
  const boxes = text.split("\n").flatMap((row, i) => {
    let left = 0;
    // The captured group keeps the widths in the result: even places are text, odd ones gaps.
    const parts = row.split(/\[(\d+)\]/).map((part, at): Parameters<typeof layoutOf>[number] => {
      const width = at % 2 === 0 ? 5 * part.length : Number(part);
      left += width;
      return [left - width, 12 * i, at % 2 === 0 ? part : " ", { width, hasEOL: false }];
    });
    parts.at(-1)![3]!.hasEOL = true;
    // A line may begin further right.
    return parts[0]![2] === "" ? parts.slice(2) : parts;
  });
  // The first box gives letter 0, the last one letter 99, which is cut at the end of its text.
  const [start, end] = [0, boxes.length - 1].map((boxIndex) => ({ boxIndex, charIndex: boxIndex && 99 }));
  expect(
    layoutOf(...boxes)
      .rowsBetweenCursors(start!, end!)
      .split("\n"),
  ).toHaveLength(count);
});

test("a numbered paragraph is copied as one line", () => {
  const apart = { hasEOL: false };
  // The middle of the gap behind "5" is at 22.5, left of the next line's 40, so it doesn't make a
  // table of the paragraph. The same gap behind "6" is judged without that bound and begins a new
  // row.
  const page = layoutOf(
    [0, 0, "5", apart],
    [5, 0, " ", { ...apart, width: 35 }],
    [40, 0, "Who owns a car has to pay for"],
    [40, 12, "Damage that it does."],
    [0, 24, "6", apart],
    [5, 24, " ", { ...apart, width: 35 }],
    [40, 24, "So it is."],
  );
  const [start, end] = [0, 6].map((boxIndex) => ({ boxIndex, charIndex: boxIndex && 9 }));
  expect(page.rowsBetweenCursors(start!, end!)).toBe(
    "5 Who owns a car has to pay for Damage that it does.\n6 So it is.",
  );
});

test("what goes on on the next page does so without the numbers of pages, and with those of paragraphs", () => {
  const pageNumber = 2;
  // "1" stands below all else on its page and "- 2 -" above all else, so both are left out. "12"
  // shares a line with "He pays.", and that line as a whole is no number.
  const pages = layoutOf(
    [0, 0, "The owner is lia-"],
    [40, 60, "1"],
    [40, 0, "- 2 -", { pageNumber }],
    [20, 20, "ble for it.", { pageNumber }],
    [0, 50, "12", { pageNumber }],
    [20, 50, "He pays.", { pageNumber }],
  );
  const [start, end] = [0, 5].map((boxIndex) => ({ boxIndex, charIndex: 8 * Math.sign(boxIndex) }));
  expect(selectedTextOf(pages, start!, end!).text).toBe("The owner is liable for it. 12 He pays.");
  // The first page ends without a full stop and the sizes agree, so the text goes on. The gap of
  // 20 above "12" is more than a line's height and begins a new block.
  expect(pages.rowsBetweenCursors(start!, end!)).toBe("The owner is liable for it.\n12 He pays.");
});

test("points and headings on the next page are lines of their own", () => {
  // No line ends with a full stop. The second stays apart by its leading sign, the third by its
  // size, 20 against 10.
  const slides = layoutOf(
    [0, 0, "• Apples"],
    [0, 0, "• Pears", { pageNumber: 2 }],
    [0, 0, "Roots", { pageNumber: 3, fontSize: 20 }],
  );
  const [start, end] = [0, 2].map((boxIndex) => ({ boxIndex, charIndex: 5 * Math.sign(boxIndex) }));
  expect(slides.rowsBetweenCursors(start!, end!)).toBe("• Apples\n• Pears\nRoots");
});

test("what belongs to a selection: its paragraph without the heading, its point without the others", () => {
  // The heading leaves 35 of the block's 125 free, where "In" would have fitted, so it stands
  // alone. "Heute findet die" leaves 65, too little for the next word of about 111, so that line
  // goes on despite its capital.
  const page = layoutOf(
    [0, 0, "Discovery of drugs"],
    [0, 12, "In 1928 Alexander Fleming"],
    [0, 24, "Discovered penicillin at"],
    [0, 36, "St Mary's."],
    [200, 0, "• A point (alone or"],
    [200, 12, "so) with a second line"],
    [200, 24, "• Another point alone"],
    [200, 36, "2. A third one"],
    [200, 60, "Large words", { fontSize: 20 }],
    [400, 0, "Heute findet die"],
    [400, 12, "Jahreshauptversammlung statt."],
  );
  // The paragraph depends on the boxes of the two cursors, not on their letters.
  const around = (boxIndex: number) => {
    const [start, end] = [1, 4].map((charIndex) => ({ boxIndex, charIndex }));
    return page.extractTextBetweenCursors(...page.paragraphAround(start!, end!)).trim();
  };
  const sentence = "In 1928 Alexander Fleming Discovered penicillin at St Mary's.";
  expect([0, 1, 2, 3].map(around)).toEqual(["Discovery of drugs", sentence, sentence, sentence]);
  // "so)" is no item's number: before the bracket that takes one small letter, the same one twice,
  // or a run of i, v and x.
  expect([4, 5, 6, 7, 8, 9].map(around)).toEqual([
    "• A point (alone or so) with a second line",
    "• A point (alone or so) with a second line",
    "• Another point alone",
    "2. A third one",
    "Large words",
    "Heute findet die Jahreshauptversammlung statt.",
  ]);
});
