import { getWholeSentenceRanges } from "#client/runtime/values/sentences.ts";
import type { SelectableTextBox } from "../engine/pdf_types.ts";
import { cleanPdfText } from "../raster/pdf_text.ts";

const SHARE_OF_FULL_LINE = 0.85;
/** Behind the number of a list's item stands a blank, unlike in "2.5". "so)" ends what stands in brackets. */
const BEGINS_ITEM = /^\s*(?:[•–]|\d{1,2}\.\s|(?:(\p{Ll})\1?|[ivx]+)\)\s)/u;
/** "- 2 -", "Page 2 of 14". A full stop would end a sentence. */
const IS_PAGE_NUMBER = /^[\s\-–—]*(?:(?:Page|Seite)\s)?\d{1,4}(?:\s?(?:\/|of|von)\s?\d{1,4})?[\s\-–—]*$/;
/** Typesetters leave more room behind a comma, and most behind a sentence. */
const ENDS_PART = /[,;.!?:][”"’')]*$/;
const WORDS_OF_SENTENCE = /\S\s.*[.!?:][”"’')]*$/;
const ENDS_SENTENCE = /[.!?:][”"’)]*\s*$/;

/** A place between two letters. */
export interface PdfTextCursor {
  boxIndex: number;
  charIndex: number;
}

/** Finds a cursor again after other pages were loaded. */
export interface PdfTextCursorIdentity {
  pageNumber: number;
  itemIndex: number;
  charIndex: number;
}

export interface Rect {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface Point {
  x: number;
  y: number;
}

export interface TextRange {
  start: number;
  end: number;
}

/** Where a page lies on the canvas, and how much larger than its points it is there. */
export interface PagePlace extends Point {
  scaleX: number;
  scaleY: number;
}

/** The text of one page, and which part of it each box is. */
export interface PageTextIndex {
  text: string;
  textRangeByBoxIndex: ReadonlyMap<number, TextRange>;
}

interface Line {
  boxIndices: number[];
  rect: Rect;
}

/** Lines that stand below each other: a paragraph, a column or a heading. */
interface Block {
  lines: Line[];
  rect: Rect;
}

/**
 * The text of some pages of a PDF, as it can be selected. Letters are those that a reader counts: an emoji is one. All places
 * are those of the canvas.
 */
export class PdfTextLayout {
  readonly boxes: readonly SelectableTextBox[];
  private readonly letters: readonly (readonly string[])[];
  private readonly rects: readonly Rect[];
  private readonly blocks: readonly Block[];
  private readonly lineOfBox = new Map<number, Line>();
  private readonly blockOfLine = new Map<Line, Block>();
  private readonly pageTexts = new Map<number, PageTextIndex>();

  /** Boxes of pages without a place are left out. */
  constructor(boxes: readonly SelectableTextBox[], placeOf: (pageNumber: number) => PagePlace | undefined) {
    this.boxes = boxes
      .filter(({ text, pageNumber }) => text !== "" && placeOf(pageNumber))
      .sort((a, b) => a.pageNumber - b.pageNumber || a.itemIndex - b.itemIndex);
    this.letters = this.boxes.map(({ text }) => [...text]);
    this.rects = this.boxes.map((box) => rectOnCanvas(box, placeOf(box.pageNumber)!));
    this.blocks = this.findBlocks();
    for (const block of this.blocks) {
      for (const line of block.lines) {
        this.blockOfLine.set(line, block);
        for (const boxIndex of line.boxIndices) this.lineOfBox.set(boxIndex, line);
      }
    }
  }

  identityOf({ boxIndex, charIndex }: PdfTextCursor): PdfTextCursorIdentity {
    const { pageNumber, itemIndex } = this.boxes[boxIndex]!;
    return { pageNumber, itemIndex, charIndex };
  }

  cursorOf({ pageNumber, itemIndex, charIndex }: PdfTextCursorIdentity): PdfTextCursor | undefined {
    const boxIndex = this.boxes.findIndex((box) => box.pageNumber === pageNumber && box.itemIndex === itemIndex);
    return boxIndex === -1 ? undefined : { boxIndex, charIndex };
  }

  findBoxIndexContainingPoint({ x, y }: Point): number | undefined {
    const index = this.rects.findIndex((rect) => distanceToRect({ x, y }, rect) === 0);
    return index === -1 ? undefined : index;
  }

  /**
   * Of the nearest paragraph the nearest line, and of that the nearest box. Right of a short last line that line is meant, not
   * the one above it, and a column is never left for the one beside it.
   */
  findClosestBoxIndex(point: Point, farthest = Number.POSITIVE_INFINITY): number | undefined {
    const block = closest(this.blocks, ({ rect }) => distanceToRect(point, rect));
    if (!block || distanceToRect(point, block.rect) > farthest) return undefined;
    const line = closest(block.lines, ({ rect }) => verticalDistance(point, rect))!;
    return closest(line.boxIndices, (boxIndex) => distanceToRect(point, this.rects[boxIndex]!));
  }

  cursorAt(point: Point, boxIndex: number): PdfTextCursor {
    return { boxIndex, charIndex: this.getCharacterIndexForWorkspaceX(boxIndex, point.x) };
  }

  getCharacterIndexForWorkspaceX(boxIndex: number, x: number): number {
    const { dir, charPrefixFractions } = this.boxes[boxIndex]!;
    const { left, width } = this.rects[boxIndex]!;
    const count = this.letters[boxIndex]!.length;
    if (width === 0) return 0;
    const across = Math.min(1, Math.max(0, (x - left) / width));
    const fraction = dir === "rtl" ? 1 - across : across;
    if (charPrefixFractions?.length !== count + 1) return Math.round(fraction * count);
    return charPrefixFractions.indexOf(closest(charPrefixFractions, (each) => Math.abs(each - fraction), "first")!);
  }

  /** The word that the cursor stands in, or just behind. */
  expandCursorRangeToWord(cursor: PdfTextCursor): [start: PdfTextCursor, end: PdfTextCursor] {
    const { boxIndices } = this.lineOfBox.get(cursor.boxIndex)!;
    const places = boxIndices.flatMap((boxIndex) =>
      this.lettersOf(boxIndex).map((letter, charIndex) => ({ letter, boxIndex, charIndex })),
    );
    const isBoundary = (i: number) => isWordBoundaryCharacter(places[i]?.letter);
    let start = places.findIndex(({ boxIndex, charIndex }) => compare({ boxIndex, charIndex }, cursor) >= 0);
    if (start === -1) start = places.length;
    if (isBoundary(start) && start > 0 && !isBoundary(start - 1)) start--;
    let end = start;
    while (start > 0 && !isBoundary(start - 1)) start--;
    while (end < places.length && !isBoundary(end)) end++;
    if (start === end) return [cursor, cursor];
    const last = places[end - 1]!;
    return [places[start]!, { boxIndex: last.boxIndex, charIndex: last.charIndex + 1 }];
  }

  /** A line end adds a blank, so that words are not glued together. */
  extractTextBetweenCursors(start: PdfTextCursor, end: PdfTextCursor): string {
    let text = "";
    for (const boxIndex of this.boxesBetween(start, end)) {
      const from = boxIndex === start.boxIndex ? start.charIndex : 0;
      const to = boxIndex === end.boxIndex ? end.charIndex : undefined;
      text += this.lettersOf(boxIndex).slice(from, to).join("");
    }
    return text;
  }

  /** For other programs: each paragraph is a line, and so is each row of a table. */
  rowsBetweenCursors(start: PdfTextCursor, end: PdfTextCursor): string {
    const rows: string[] = [];
    let before: Line | undefined;
    for (const boxIndex of this.boxesBetween(start, end)) {
      const line = this.lineOfBox.get(boxIndex)!;
      const isBeside = before && before !== line && areBeside(before.rect, line.rect);
      const goesOn = before === line || isBeside || (before && this.isOneParagraph(before, line));
      const from = { boxIndex, charIndex: boxIndex === start.boxIndex ? start.charIndex : 0 };
      const to = { boxIndex, charIndex: boxIndex === end.boxIndex ? end.charIndex : this.lettersOf(boxIndex).length };
      const text = this.extractTextBetweenCursors(from, to);
      if (goesOn) rows.push(rows.pop()! + (isBeside ? " " : "") + text);
      else rows.push(text);
      before = line;
    }
    return rows
      .map((row) => cleanPdfText(row))
      .filter(Boolean)
      .join("\n");
  }

  /** What goes on on another page does so without the numbers of the two. */
  private boxesBetween(start: PdfTextCursor, end: PdfTextCursor): number[] {
    const between = Array.from({ length: end.boxIndex - start.boxIndex + 1 }, (_, i) => start.boxIndex + i);
    if (this.pageOf(start.boxIndex) === this.pageOf(end.boxIndex)) return between;
    const isEdge = (boxIndex: number) => boxIndex === start.boxIndex || boxIndex === end.boxIndex;
    return between.filter((boxIndex) => isEdge(boxIndex) || !this.isPageNumber(this.lineOfBox.get(boxIndex)!));
  }

  /** Above or below all else: numbers of paragraphs stand beside them. */
  private isPageNumber(line: Line): boolean {
    if (!IS_PAGE_NUMBER.test(this.textOfLine(line))) return false;
    const page = this.pageOf(line.boxIndices[0]!);
    const others = this.rects.filter((_, i) => this.pageOf(i) === page && !line.boxIndices.includes(i));
    const { top, height } = line.rect;
    return others.every((rect) => rect.top >= top + height) || others.every((rect) => rect.top + rect.height <= top);
  }

  private pageOf(boxIndex: number): number {
    return this.boxes[boxIndex]!.pageNumber;
  }

  private isOneParagraph(line: Line, next: Line): boolean {
    // The number of a paragraph stands apart from it, too, but left of all its lines.
    if (this.isRowOfTable(line, next.rect.left) || this.isRowOfTable(next)) return false;
    const isOnNextPage = this.pageOf(line.boxIndices[0]!) !== this.pageOf(next.boxIndices[0]!);
    if (!isOnNextPage) return this.goesOnWith(line, next);
    // Neither headings nor points end with a full stop.
    const goesOn = !ENDS_SENTENCE.test(this.textOfLine(line)) && !BEGINS_ITEM.test(this.textOfLine(next));
    return goesOn && this.areOfOneSize(line, next);
  }

  /** Its cells stand apart. Gaps left of `from` tell nothing. */
  private isRowOfTable(line: Line, from = Number.NEGATIVE_INFINITY): boolean {
    const gaps = line.boxIndices.filter((boxIndex) => {
      const { left, width } = this.rects[boxIndex]!;
      return !this.boxes[boxIndex]!.text.trim() && left + width / 2 > from;
    });
    const isWide = (boxIndex: number) => {
      const isBehindSentence = WORDS_OF_SENTENCE.test(this.boxes[boxIndex - 1]?.text ?? "");
      return this.rects[boxIndex]!.width > (isBehindSentence ? 1.5 : 1) * line.rect.height;
    };
    return gaps.some(isWide) && !this.isJustified(line, gaps);
  }

  /**
   * A line that is stretched to the width of its column has one wide gap between all its words. In tables of single words the gaps
   * may be nearly equal, too, but are wider, and other cells have narrow blanks within them.
   */
  private isJustified({ boxIndices, rect }: Line, gaps: readonly number[]): boolean {
    const textOf = (boxIndex: number) => this.boxes[boxIndex]?.text ?? "";
    const plain = gaps.filter((boxIndex) => !ENDS_PART.test(textOf(boxIndex - 1)));
    const widths = (plain.length > 1 ? plain : gaps).map((boxIndex) => this.rects[boxIndex]!.width);
    const widest = Math.max(...widths);
    if (widths.length < 2 || widest >= 1.05 * Math.min(...widths) || widest > 2 * rect.height) return false;
    const words = boxIndices.map(textOf);
    // Columns of single numbers stay apart.
    return !words.some((text) => /\S\s+\S/.test(text)) && words.some((text) => /\p{L}{2}/u.test(text));
  }

  /** The first and the last place of the lines that belong together around a selection. Headings and other points are left out. */
  paragraphAround(start: PdfTextCursor, end: PdfTextCursor): [start: PdfTextCursor, end: PdfTextCursor] {
    const lineBefore = (line: Line) => this.lineOfBox.get(line.boxIndices[0]! - 1);
    const lineBehind = (line: Line) => this.lineOfBox.get(line.boxIndices.at(-1)! + 1);
    let first = this.lineOfBox.get(start.boxIndex)!;
    for (let line = lineBefore(first); line && this.goesOnWith(line, first); line = lineBefore(first)) first = line;
    let last = this.lineOfBox.get(end.boxIndex)!;
    for (let line = lineBehind(last); line && this.goesOnWith(last, line); line = lineBehind(last)) last = line;
    const lastBox = last.boxIndices.at(-1)!;
    return [
      { boxIndex: first.boxIndices[0]!, charIndex: 0 },
      { boxIndex: lastBox, charIndex: this.lettersOf(lastBox).length },
    ];
  }

  /** One for each line piece, as high as its line. */
  buildSelectionRectsBetweenCursors(start: PdfTextCursor, end: PdfTextCursor): Rect[] {
    const rects: Rect[] = [];
    for (let boxIndex = start.boxIndex; boxIndex <= end.boxIndex; boxIndex++) {
      const count = this.letters[boxIndex]!.length;
      const from = this.fractionBefore(boxIndex, boxIndex === start.boxIndex ? start.charIndex : 0);
      const to = this.fractionBefore(boxIndex, boxIndex === end.boxIndex ? end.charIndex : count);
      const { left, width } = this.rects[boxIndex]!;
      const { top, height } = this.lineOfBox.get(boxIndex)!.rect;
      if (to > from) {
        const x = this.boxes[boxIndex]!.dir === "rtl" ? 1 - to : from;
        rects.push({ left: left + x * width, top, width: (to - from) * width, height });
      }
    }
    return mergeAdjacentSelectionRects(rects);
  }

  buildPageTextIndex(pageNumber: number): PageTextIndex {
    const known = this.pageTexts.get(pageNumber);
    if (known) return known;
    let text = "";
    const textRangeByBoxIndex = new Map<number, TextRange>();
    for (const [boxIndex, box] of this.boxes.entries()) {
      if (box.pageNumber !== pageNumber) continue;
      const start = text.length;
      text += this.lettersOf(boxIndex).join("");
      textRangeByBoxIndex.set(boxIndex, { start, end: text.length });
    }
    const index = { text, textRangeByBoxIndex };
    this.pageTexts.set(pageNumber, index);
    return index;
  }

  /** For reading without the page: headings and paragraphs, each as one text, in their order. */
  getParagraphs(): string[] {
    const paragraphs: string[] = [];
    let isOpen = false;
    for (const { lines, rect } of this.blocks) {
      for (const [i, line] of lines.entries()) {
        const text = this.textOfLine(line);
        // One goes on in the next column, where it begins with a small letter.
        if (isOpen && (i > 0 || /^\s*\p{Ll}/u.test(text))) paragraphs.push(paragraphs.pop()! + text);
        else paragraphs.push(text);
        // Without a gap between two of them, the first ends with a short line.
        isOpen = !ENDS_SENTENCE.test(text) || (!isShort(line, rect) && i < lines.length - 1);
      }
    }
    return paragraphs.map((text) => cleanPdfText(text)).filter(Boolean);
  }

  /** In the text of the cursor's page. */
  offsetOf({ boxIndex, charIndex }: PdfTextCursor): number {
    const { textRangeByBoxIndex } = this.buildPageTextIndex(this.boxes[boxIndex]!.pageNumber);
    const before = this.lettersOf(boxIndex).slice(0, charIndex).join("").length;
    return textRangeByBoxIndex.get(boxIndex)!.start + before;
  }

  /** As the start of a range a box edge belongs to the box behind it, as its end to the one before. */
  cursorAtOffset(pageNumber: number, offset: number, edge: "start" | "end"): PdfTextCursor | undefined {
    for (const [boxIndex, { start, end }] of this.buildPageTextIndex(pageNumber).textRangeByBoxIndex) {
      if (edge === "start" ? offset >= end : offset > end) continue;
      const text = this.lettersOf(boxIndex).join("");
      const charIndex = [...text.slice(0, offset - start)].length;
      return { boxIndex, charIndex: Math.min(charIndex, this.letters[boxIndex]!.length) };
    }
    return undefined;
  }

  /** The sentence at that offset, or the one behind it; the last one at the end of the page. */
  sentenceAt(pageNumber: number, offset: number): TextRange | undefined {
    const sentences = getWholeSentenceRanges(this.buildPageTextIndex(pageNumber).text);
    return (
      sentences.find(({ start, end }) => start <= offset && offset < end) ??
      sentences.find(({ end }) => end > offset) ??
      sentences.at(-1)
    );
  }

  /** Where the text begins or ends, in the middle of its line. */
  pointOfAnchor({ text, pageNumber }: { text: string; pageNumber: number }, edge: "start" | "end"): Point {
    const anchor = [...text];
    for (const [boxIndex, box] of this.boxes.entries()) {
      if (box.pageNumber !== pageNumber) continue;
      const letters = this.letters[boxIndex]!;
      const found = letters.findIndex((_, i) => anchor.every((letter, k) => letters[i + k] === letter));
      if (found === -1) continue;
      const fraction = this.fractionBefore(boxIndex, edge === "start" ? found : found + anchor.length);
      const { left, top, width, height } = this.rects[boxIndex]!;
      const across = box.dir === "rtl" ? 1 - fraction : fraction;
      return { x: left + width * across, y: top + height / 2 };
    }
    throw new Error(`Could not find PDF text "${text}" on page ${pageNumber}`);
  }

  private lettersOf(boxIndex: number): readonly string[] {
    const letters = this.letters[boxIndex]!;
    const { hasEOL, pageNumber } = this.boxes[boxIndex]!;
    // The last line of a page has no end of its own.
    return hasEOL || this.boxes[boxIndex + 1]?.pageNumber !== pageNumber ? [...letters, " "] : letters;
  }

  private textOfLine({ boxIndices }: Line): string {
    return boxIndices.flatMap((boxIndex) => this.lettersOf(boxIndex)).join("");
  }

  /** Whether two lines that follow each other belong to one paragraph. */
  private goesOnWith(line: Line, next: Line): boolean {
    const text = this.textOfLine(next);
    if (this.pageOf(line.boxIndices[0]!) !== this.pageOf(next.boxIndices[0]!) || BEGINS_ITEM.test(text)) return false;
    if (/^\s*\p{Ll}/u.test(text)) return true;
    const block = this.blockOfLine.get(line)!;
    if (block !== this.blockOfLine.get(next)) return false;
    const [firstWord = ""] = /^\s*\S+\s*/.exec(text) ?? [];
    const wordWidth = (next.rect.width * firstWord.length) / text.length;
    // Where the text isn't justified, a long word leaves a short line before it.
    if (isShort(line, block.rect) && roomBehind(line, block.rect) > wordWidth) return false;
    return this.areOfOneSize(line, next);
  }

  private areOfOneSize(...lines: [Line, Line]): boolean {
    // Raised signs at the beginning are smaller than their line.
    const [one, other] = lines.map(({ boxIndices }) =>
      Math.max(...boxIndices.map((boxIndex) => this.boxes[boxIndex]!.fontSize)),
    );
    return Math.abs(one! - other!) < 0.5;
  }

  private fractionBefore(boxIndex: number, charIndex: number): number {
    const count = this.letters[boxIndex]!.length;
    const index = Math.min(charIndex, count);
    const { charPrefixFractions } = this.boxes[boxIndex]!;
    return charPrefixFractions?.length === count + 1 ? charPrefixFractions[index]! : index / count;
  }

  private findBlocks(): Block[] {
    const blocks: Block[] = [];
    let previous = -1;
    for (const [boxIndex, rect] of this.rects.entries()) {
      const block = blocks.at(-1);
      const line = block?.lines.at(-1);
      const isSamePage = this.boxes[previous]?.pageNumber === this.boxes[boxIndex]!.pageNumber;
      previous = boxIndex;
      if (isSamePage && line && isOnLine(rect, line.rect)) {
        line.boxIndices.push(boxIndex);
        line.rect = unionOf(line.rect, rect);
        block!.rect = unionOf(block!.rect, rect);
      } else if (isSamePage && line && follows(rect, line.rect, block!.rect)) {
        block!.lines.push({ boxIndices: [boxIndex], rect });
        block!.rect = unionOf(block!.rect, rect);
      } else blocks.push({ lines: [{ boxIndices: [boxIndex], rect }], rect });
    }
    return blocks;
  }
}

/** Line pieces that touch each other on one line become one. */
export function mergeAdjacentSelectionRects(rects: readonly Rect[]): Rect[] {
  const merged: Rect[] = [];
  for (const rect of rects) {
    const last = merged.at(-1);
    if (last && areSelectionRectsMergeable(last, rect)) merged[merged.length - 1] = unionOf(last, rect);
    else merged.push(rect);
  }
  return merged;
}

export const compare = (a: PdfTextCursor, b: PdfTextCursor): number =>
  a.boxIndex - b.boxIndex || a.charIndex - b.charIndex;

export function doRectsOverlap(a: Rect, b: Rect): boolean {
  return a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height;
}

/** Marks lie above each other by it: the smallest on top, so that a marked word within a marked sentence is seen and found. */
export const areaOf = (rects: readonly Rect[]): number =>
  rects.reduce((area, { width, height }) => area + width * height, 0);

export function unionOf(a: Rect, b: Rect): Rect {
  const left = Math.min(a.left, b.left);
  const top = Math.min(a.top, b.top);
  const right = Math.max(a.left + a.width, b.left + b.width);
  const bottom = Math.max(a.top + a.height, b.top + b.height);
  return { left, top, width: right - left, height: bottom - top };
}

const isWordBoundaryCharacter = (letter: string | undefined) => !letter || !/[\p{L}\p{N}\p{M}_'’]/u.test(letter);

function rectOnCanvas({ left, top, width, height }: Rect, { x, y, scaleX, scaleY }: PagePlace): Rect {
  return { left: x + left * scaleX, top: y + top * scaleY, width: width * scaleX, height: height * scaleY };
}

/** Signs above and below the line, such as a note's number, belong to it. */
function isOnLine(rect: Rect, line: Rect): boolean {
  const shared = Math.min(rect.top + rect.height, line.top + line.height) - Math.max(rect.top, line.top);
  const gap = rect.left - (line.left + line.width);
  const height = Math.max(rect.height, line.height);
  return shared > Math.min(rect.height, line.height) / 2 && gap < 2 * height && gap > -line.width - height;
}

function areBeside(a: Rect, b: Rect): boolean {
  const shared = Math.min(a.top + a.height, b.top + b.height) - Math.max(a.top, b.top);
  return shared > Math.min(a.height, b.height) / 2;
}

const roomBehind = ({ rect }: Line, block: Rect) => block.left + block.width - rect.left - rect.width;

const isShort = ({ rect }: Line, block: Rect) => rect.left + rect.width < block.left + SHARE_OF_FULL_LINE * block.width;

function follows(rect: Rect, line: Rect, block: Rect): boolean {
  const gap = rect.top - (line.top + line.height);
  const isBelow = rect.top > line.top && gap < line.height;
  return isBelow && rect.left < block.left + block.width && block.left < rect.left + rect.width;
}

function areSelectionRectsMergeable(a: Rect, b: Rect): boolean {
  const gap = Math.max(b.left - (a.left + a.width), a.left - (b.left + b.width));
  return areBeside(a, b) && gap < Math.max(a.height, b.height);
}

const verticalDistance = ({ y }: Point, { top, height }: Rect) => Math.max(top - y, 0, y - top - height);

function distanceToRect(point: Point, rect: Rect): number {
  const across = Math.max(rect.left - point.x, 0, point.x - rect.left - rect.width);
  return Math.hypot(across, verticalDistance(point, rect));
}

/** Of two at the same distance the later one, unless the first is asked for. */
function closest<T>(items: readonly T[], distanceOf: (item: T) => number, ofEqual = "last"): T | undefined {
  let found: T | undefined;
  let least = Number.POSITIVE_INFINITY;
  for (const item of items) {
    const distance = distanceOf(item);
    if (distance > least || (distance === least && ofEqual === "first")) continue;
    found = item;
    least = distance;
  }
  return found;
}
