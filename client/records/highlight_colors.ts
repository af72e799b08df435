/**
 * Stored in marks of rich text. A Zib's own highlight is stored as the name. How they look on screen stands in
 * `client/editor/line/view/line.css`, and for words on a picture in `client/drawing/hosts/drawing.css`.
 */
export type HighlightColor = 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9;

export const HighlightColorNumbers = {
  1: "Red",
  2: "Orange",
  3: "Yellow",
  4: "Green",
  5: "Purple",
  6: "Blue",
  7: "Gray",
  8: "Brown",
  9: "Pink",
} as const satisfies Record<HighlightColor, string>;
export type HighlightColorName = (typeof HighlightColorNumbers)[HighlightColor];

/** The numbers by name, written as digits: "Blue" is "6". */
export const HighlightColorByName = Object.fromEntries(
  Object.entries(HighlightColorNumbers).map(([number, name]) => [name, number]),
) as Record<HighlightColorName, `${HighlightColor}`>;

/** For HTML that other programs show. */
export const HighlightBackgroundColors: Record<HighlightColor, string> = {
  1: "#ffe5e9",
  2: "#ffe8dd",
  3: "#fff8d9",
  4: "#d1ffee",
  5: "#f6ebff",
  6: "#d4f0ff",
  7: "rgb(241, 241, 239)",
  8: "rgb(244, 238, 238)",
  9: "rgba(249, 238, 243, 0.8)",
};

/** For the same, without the leading "#". */
export const HighlightTextColors: Record<HighlightColor, string> = {
  1: "e6193f",
  2: "ff8d1f",
  3: "ffc002",
  4: "00b16f",
  5: "9b52ff",
  6: "4b73ff",
  7: "787891",
  8: "800000",
  9: "ff0eb0",
};

/**
 * The colours offered to the user, each with commands of its own (`client/editor/commands/`). Purple is 5 and Blue is 6, so
 * spectrum order is not number order. Readers offer four of them (`client/reader/view/highlight_colours.tsx`).
 */
const HighlightSpectrumOrder: readonly HighlightColor[] = [1, 2, 3, 4, 6, 5];
export const HighlightChoiceOrder: readonly HighlightColor[] = [7, ...HighlightSpectrumOrder];
