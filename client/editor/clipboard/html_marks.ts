/*
 * Works out the marks that an HTML element gives the text within it. It starts from the marks of
 * the surrounding text, adds what the tag name and link address say, and lets the inline style
 * have the last word. `outer` is never changed: an element that adds nothing hands back the same
 * object, any other gets a copy.
 */
import { RichTextMark, type RichTextMarks } from "#client/records/rich_text.ts";
import { linkMarks } from "./markdown.ts";

const { BOLD, INLINE_CODE, ITALIC, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT, UNDERLINE, HIGHLIGHT } = RichTextMark;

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
  SUB: SUBSCRIPT,
  CODE: INLINE_CODE,
  KBD: INLINE_CODE,
  SAMP: INLINE_CODE,
};
const YELLOW = 3;

/** What an element adds to the marks around it. Its style counts more than its name: some programs wrap all in a thin `<b>`. */
export function marksOfElement(element: HTMLElement, name: string, outer: RichTextMarks): RichTextMarks {
  // The keys are in capitals, so a name in small letters finds no mark.
  const mark = markByTag[name];
  const address = name === "A" ? (element.getAttribute("href") ?? "") : "";
  const hasStyle = element.hasAttribute("style");
  if (!mark && !address && !hasStyle && name !== "MARK") return outer;
  const link = linkMarks(address);
  const marks: Record<string, unknown> = { ...outer, ...link };
  if (mark) marks[mark] = true;
  if (name === "MARK") marks[HIGHLIGHT] = YELLOW;
  // This comes last because a style can also take away: `<b style="font-weight: normal">` first
  // gets BOLD, then loses it.
  if (hasStyle) applyStyle(element, marks, name === "A");
  return marks as RichTextMarks;
}

function applyStyle({ style }: HTMLElement, marks: Record<string, unknown>, isLink: boolean): void {
  const set = (mark: RichTextMark, isOn: boolean) => {
    if (isOn) marks[mark] = true;
    else delete marks[mark];
  };
  const weight = style.fontWeight;
  // "bolder" counts as bold. "normal" becomes NaN, which fails the comparison, so the mark goes,
  // as it does for "500".
  if (weight) set(BOLD, weight.startsWith("bold") || Number(weight) >= 600);
  if (style.fontStyle) set(ITALIC, style.fontStyle === "italic" || style.fontStyle === "oblique");
  const decoration = style.textDecorationLine || style.textDecoration;
  // Links are underlined anyway.
  if (decoration.includes("underline") && !isLink && !isLinked(marks)) marks[UNDERLINE] = true;
  if (decoration.includes("line-through")) marks[STRIKETHROUGH] = true;
  if (style.verticalAlign === "super") marks[SUPERSCRIPT] = true;
  if (style.verticalAlign === "sub") marks[SUBSCRIPT] = true;
}

/**
 * Marks taken over from outside count too, so a span inside a link gets no underline either.
 */
function isLinked(marks: RichTextMarks): boolean {
  return Boolean(marks[RichTextMark.INLINE_LINK_URL] || marks[RichTextMark.INLINE_LINK]);
}
