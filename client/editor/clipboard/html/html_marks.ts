import type { HighlightColor } from "#client/records/highlight_colors.ts";
import { RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { linkMarks } from "../markdown/links.ts";

const { BOLD, INLINE_CODE, ITALIC, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT, UNDERLINE, HIGHLIGHT, TEXT_COLOR } =
  RichTextMark;

const markByTag: Readonly<Record<string, RichTextMark>> = {
  B: BOLD,
  STRONG: BOLD,
  I: ITALIC,
  EM: ITALIC,
  U: UNDERLINE,
  INS: UNDERLINE,
  S: STRIKETHROUGH,
  STRIKE: STRIKETHROUGH,
  DEL: STRIKETHROUGH,
  SUP: SUPERSCRIPT,
  RT: SUPERSCRIPT,
  SUB: SUBSCRIPT,
  CODE: INLINE_CODE,
  KBD: INLINE_CODE,
  SAMP: INLINE_CODE,
  TT: INLINE_CODE,
};
const YELLOW = 3;

export interface MarkOptions {
  /** The colours of the text were chosen by its author. Those of a page are its design, and stay there. */
  parseBackgroundAndTextColors?: boolean;
}

/** What an element adds to the marks around it. Its style counts more than its name: some programs wrap all in a thin `<b>`. */
export function marksOfElement(
  element: HTMLElement,
  name: string,
  outer: RichTextMarks,
  { parseBackgroundAndTextColors }: MarkOptions,
): RichTextMarks {
  const mark = markByTag[name];
  const address = name === "A" ? (element.getAttribute("href") ?? "").trim() : "";
  const hasStyle = element.hasAttribute("style");
  if (!mark && !address && !hasStyle && name !== "MARK" && name !== "FONT") return outer;
  const marks: Record<string, unknown> = { ...outer, ...linkMarks(address) };
  if (mark) marks[mark] = true;
  if (hasStyle) applyStyle(element.style, marks, name === "A");
  const highlight = name === "SPAN" || name === "MARK" ? markerColor(element.style.backgroundColor) : undefined;
  if (highlight || name === "MARK") marks[HIGHLIGHT] = highlight ?? YELLOW;
  const color = parseBackgroundAndTextColors && hueOf(element.style?.color || element.getAttribute("color") || "", 80);
  if (color) marks[TEXT_COLOR] = color;
  if (marks[SUPERSCRIPT] && marks[SUBSCRIPT]) delete marks[outer[SUBSCRIPT] ? SUBSCRIPT : SUPERSCRIPT];
  return marks as RichTextMarks;
}

function applyStyle(style: CSSStyleDeclaration | undefined, marks: Record<string, unknown>, isLink: boolean): void {
  if (!style) return;
  const set = (mark: RichTextMark, isOn: boolean) => {
    if (isOn) marks[mark] = true;
    else delete marks[mark];
  };
  const weight = style.fontWeight;
  if (weight && weight !== "inherit") set(BOLD, weight.startsWith("bold") || Number(weight) >= 600);
  if (style.fontStyle && style.fontStyle !== "inherit") set(ITALIC, /italic|oblique/.test(style.fontStyle));
  const decoration = style.textDecorationLine || style.textDecoration;
  const isLinked = isLink || marks[RichTextMark.INLINE_LINK_URL] || marks[RichTextMark.INLINE_LINK];
  // Links are underlined anyway.
  if (decoration.includes("underline") && !isLinked) marks[UNDERLINE] = true;
  if (decoration.includes("line-through")) marks[STRIKETHROUGH] = true;
  if (style.verticalAlign === "super") marks[SUPERSCRIPT] = true;
  if (style.verticalAlign === "sub") marks[SUBSCRIPT] = true;
}

/** Browsers give every copied word the ground of its page. What a marker leaves is bright and has a clear colour. */
function markerColor(css: string): HighlightColor | undefined {
  return Math.max(...channelsOf(css)) >= 200 ? hueOf(css, 45) : undefined;
}

/** Each of our colours with the angle at which the next one begins. */
const hues: readonly [end: number, color: HighlightColor][] = [
  [15, 1],
  [42, 2],
  [72, 3],
  [170, 4],
  [255, 6],
  [295, 5],
  [340, 9],
  [361, 1],
];

/** The nearest of our colours; nothing for what is almost grey. */
function hueOf(css: string, leastChroma: number): HighlightColor | undefined {
  const [red, green, blue] = channelsOf(css);
  if (!(Math.max(red, green, blue) - Math.min(red, green, blue) >= leastChroma)) return undefined;
  const angle = (Math.atan2(Math.sqrt(3) * (green - blue), 2 * red - green - blue) * 180) / Math.PI;
  return hues.find(([end]) => (angle + 360) % 360 < end)![1];
}

let painter: OffscreenCanvasRenderingContext2D | undefined;

/** Red, green and blue. A canvas knows every way to write a colour. None for what lets its ground shine through. */
function channelsOf(css: string): number[] {
  if (!css) return [];
  painter ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  painter.fillStyle = "#000";
  painter.fillStyle = css;
  const digits = /^#(..)(..)(..)$/.exec(painter.fillStyle)?.slice(1) ?? [];
  return digits.map((pair) => Number.parseInt(pair, 16));
}
