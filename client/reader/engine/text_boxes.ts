import type { TextItem } from "pdfjs-dist/types/src/display/api.d.ts";
import type { TextBox } from "./pdf_types.ts";

/** Sideways text cannot be selected in lines. */
const MOST_SLANT = (20 * Math.PI) / 180;
const USUAL_ASCENT = 0.8;

export interface TextStyle {
  ascent?: number;
  descent?: number;
  vertical?: boolean;
}

/** What the library tells of a run; other entries of its list carry no text. */
export type TextRun = Pick<TextItem, "str" | "dir" | "width" | "height" | "transform" | "fontName" | "hasEOL">;
type Matrix = readonly number[];

export function textBoxesOf(
  pageNumber: number,
  items: readonly (TextRun | object)[],
  styles: Readonly<Record<string, TextStyle>>,
  viewportTransform: Matrix,
): TextBox[] {
  const boxes: TextBox[] = [];
  for (const [itemIndex, item] of items.entries()) {
    if (!("str" in item)) continue;
    if (item.str === "") {
      // The end of a line comes as a run of its own, which stands where the next line begins.
      const last = boxes.at(-1);
      if (item.hasEOL && last) last.hasEOL = true;
      continue;
    }
    const { vertical = false, ascent, descent } = styles[item.fontName] ?? {};
    const [a, b, c, d, e, f] = product(viewportTransform, item.transform) as [
      number,
      number,
      number,
      number,
      number,
      number,
    ];
    const angle = Math.atan2(b, a) + (vertical ? Math.PI / 2 : 0);
    if (Math.abs(angle) > MOST_SLANT) continue;
    const fontSize = Math.hypot(c, d);
    const rise = fontSize * (ascent || (descent ? 1 + descent : USUAL_ASCENT));
    boxes.push({
      pageNumber,
      itemIndex,
      text: withPlainLetters(item.str),
      dir: item.dir,
      fontName: item.fontName,
      hasEOL: item.hasEOL,
      left: angle === 0 ? e : e + rise * Math.sin(angle),
      top: angle === 0 ? f - rise : f - rise * Math.cos(angle),
      width: lengthOf(vertical ? item.height : item.width),
      height: lengthOf(Number.isFinite(fontSize) ? fontSize : item.height),
      fontSize,
    });
  }
  return boxes;
}

/** Files hold Arabic letters in the forms that they take within a word. People type the letters themselves. */
export function withPlainLetters(text: string): string {
  return text.replace(/[\uFB50-\uFDFF\uFE70-\uFEFC]/g, (letter) => letter.normalize("NFKC").replace(/^ /, ""));
}

const lengthOf = (value: number) => (Number.isFinite(value) ? Math.max(0, value) : 0);

function product(m: Matrix, n: Matrix): number[] {
  return [
    m[0]! * n[0]! + m[2]! * n[1]!,
    m[1]! * n[0]! + m[3]! * n[1]!,
    m[0]! * n[2]! + m[2]! * n[3]!,
    m[1]! * n[2]! + m[3]! * n[3]!,
    m[0]! * n[4]! + m[2]! * n[5]! + m[4]!,
    m[1]! * n[4]! + m[3]! * n[5]! + m[5]!,
  ];
}
