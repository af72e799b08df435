import { splitTextAndLatex } from "#client/ai_calls/replies/split_latex.ts";
import { textsIn } from "#client/ui/display/painted_text.ts";

/** A typeset formula puts its text into the page three times. */
const LEFT_OUT = ".katex";
/** Between the pieces of one quotation, which formulas part. */
const FARTHEST_APART = 400;
const BLANK = /\s/;

/**
 * What an element says, letter by letter and without blanks: words are found although lines break within them, and a place in it
 * stays the same when the element is drawn anew.
 */
export class ShownText {
  readonly text: string;
  private readonly signs: { node: Text; offset: number }[] = [];

  constructor(root: Node) {
    let text = "";
    for (const { node } of textsIn(root)) {
      if (node.parentElement?.closest(LEFT_OUT)) continue;
      for (let offset = 0; offset < node.length; offset++) {
        if (BLANK.test(node.data[offset]!)) continue;
        text += node.data[offset];
        this.signs.push({ node, offset });
      }
    }
    this.text = text;
  }

  rangeOf(start: number, end: number): Range | undefined {
    const [first, last] = [this.signs[start], this.signs[end - 1]];
    if (!first || !last || end <= start) return undefined;
    const range = document.createRange();
    range.setStart(first.node, first.offset);
    range.setEnd(last.node, last.offset + 1);
    return range;
  }

  /** The letters that lie wholly within a range of the page. */
  placeOf(range: Range): { start: number; end: number } | undefined {
    const isWithin = ({ node, offset }: { node: Text; offset: number }) =>
      range.comparePoint(node, offset) >= 0 && range.comparePoint(node, offset + 1) <= 0;
    const start = this.signs.findIndex(isWithin);
    return start < 0 ? undefined : { start, end: this.signs.findLastIndex(isWithin) + 1 };
  }

  /** Every place where these words stand. */
  findAll(words: string): Range[] {
    const wanted = words.replace(/\s/g, "");
    const ranges: Range[] = [];
    if (!wanted) return ranges;
    for (let at = this.text.indexOf(wanted); at >= 0; at = this.text.indexOf(wanted, at + wanted.length)) {
      ranges.push(this.rangeOf(at, at + wanted.length)!);
    }
    return ranges;
  }

  /** From the first to the last word of a quotation. Its formulas look different here, so they take no part. */
  findQuote(quote: string): Range | undefined {
    const pieces = splitTextAndLatex(quote)
      .filter((_, n) => n % 2 === 0)
      .map((piece) => piece.replace(/\s/g, ""))
      .filter((piece) => piece);
    let start: number | undefined;
    let end = 0;
    for (const piece of pieces) {
      const at = this.text.indexOf(piece, end);
      if (at < 0 || (start !== undefined && at - end > FARTHEST_APART)) return undefined;
      start ??= at;
      end = at + piece.length;
    }
    return start === undefined ? undefined : this.rangeOf(start, end);
  }
}
