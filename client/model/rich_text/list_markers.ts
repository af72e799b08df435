const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
const ROMAN: [number, string][] = [
  [1000, "M"],
  [900, "CM"],
  [500, "D"],
  [400, "CD"],
  [100, "C"],
  [90, "XC"],
  [50, "L"],
  [40, "XL"],
  [10, "X"],
  [9, "IX"],
  [5, "V"],
  [4, "IV"],
  [1, "I"],
];

/** What stands before a list item: numbers, letters and roman numerals by turns from depth to depth. */
export function listMarkerPrefix(position: number | undefined, depth: number): string {
  return position === undefined ? "-" : `${listMarkerForDepth(depth, position)}.`;
}

/** What the first item has at that depth. Web pages name the kinds so, too. */
export const listMarkerKind = (depth: number) => (["I", "1", "A"] as const)[depth % 3]!;

function listMarkerForDepth(depth: number, position: number): string {
  const kind = listMarkerKind(depth);
  if (kind === "1") return String(position);
  return kind === "A" ? alphabeticListIndex(position - 1) : inRoman(position);
}

/** A to Z, then AA: there is no zero. */
function alphabeticListIndex(index: number): string {
  let text = "";
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) text = LETTERS[(rest - 1) % 26] + text;
  return text;
}

function inRoman(position: number): string {
  let text = "";
  let rest = position;
  for (const [value, letters] of ROMAN) {
    text += letters.repeat(Math.floor(rest / value));
    rest %= value;
  }
  return text;
}
