/*
 * Where each letter of a run stands. A run is a whole justified line, mostly, and its letters are embedded under codes of
 * their own, so they cannot be measured; but the drawing commands of the page name the width of each.
 */

/** In thousandths of the font's size, by letter. */
export type LetterWidths = Map<string, number>;

interface Glyph {
  unicode?: string;
  width?: number;
}

export interface DrawingCommands {
  fnArray: readonly number[];
  argsArray: readonly unknown[];
}

export function letterWidthsByFont(
  { fnArray, argsArray }: DrawingCommands,
  codes: { setFont: number; showText: number },
): Map<string, LetterWidths> {
  const widthsByFont = new Map<string, LetterWidths>();
  let widths: LetterWidths = new Map();
  for (const [i, code] of fnArray.entries()) {
    const args = argsArray[i] as unknown[];
    if (code === codes.setFont) {
      const font = String(args[0]);
      widths = widthsByFont.get(font) ?? new Map();
      widthsByFont.set(font, widths);
    } else if (code === codes.showText) {
      // Numbers between the glyphs move them closer or apart.
      for (const glyph of args[0] as (Glyph | number | null)[]) {
        if (glyph && typeof glyph === "object" && glyph.unicode && glyph.width) widths.set(glyph.unicode, glyph.width);
      }
    }
  }
  return widthsByFont;
}

/**
 * Which part of the run's width lies before each letter, and 1 at the end. What the letters leave of it belongs to the
 * spaces. Nothing for a font that is not known.
 */
export function charPrefixFractions(
  text: string,
  width: number,
  fontSize: number,
  widths: LetterWidths | undefined,
): number[] | undefined {
  if (!widths?.size || width <= 0 || text.length < 2) return undefined;
  const usual = [...widths.values()].reduce((sum, value) => sum + value, 0) / widths.size;
  const letters: number[] = [];
  for (const letter of text) {
    const own = letter === " " ? (widths.get(letter) ?? 250) : (widths.get(letter) ?? usual);
    letters.push((own * fontSize) / 1000);
    // The second half of a letter that needs two.
    if (letter.length === 2) letters.push(0);
  }
  const isSpace = (i: number) => text[i] === " ";
  const spaces = letters.filter((_, i) => isSpace(i)).length;
  const inked = letters.reduce((sum, value, i) => sum + (isSpace(i) ? 0 : value), 0);
  const space = spaces > 0 ? (width - inked) / spaces : 0;
  if (space > 0) for (let i = 0; i < letters.length; i++) if (isSpace(i)) letters[i] = space;
  const whole = letters.reduce((sum, value) => sum + value, 0);
  if (whole <= 0) return undefined;
  let before = 0;
  const fractions = letters.map((value) => {
    const fraction = before / whole;
    before += value;
    return fraction;
  });
  return [...fractions, 1];
}
