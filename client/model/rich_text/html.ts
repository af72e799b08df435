import {
  HighlightBackgroundColors,
  type HighlightColor,
  HighlightTextColors,
} from "#client/records/highlight_colors.ts";
import {
  type ImageElement,
  type RichText,
  type RichTextColor,
  type RichTextElement,
  RichTextElementKind,
  RichTextMark,
  type RichTextMarks,
  type TextElement,
} from "#client/records/rich_text.ts";
import { richTextToString, wordsOf } from "./plain_text.ts";

export interface HtmlOptions {
  knowledgeBaseId?: string;
  /** The address that a reference or link to a Zib becomes. Without one it becomes plain text. */
  addressOfZib?(zibId: string): string | undefined;
  /** Nothing is written for references to these. */
  hidesZib?(zibId: string): boolean;
  /** Images are as large as in the notes. */
  sizesImages?: boolean;
  /** Writes a formula as MathML. Without it, or where it can't, the source stands there. */
  mathMarkup?(source: string, block: boolean): string | undefined;
}

/** Safe to insert anywhere: whatever the text holds is escaped. */
export function toHTML(richText: RichText | null | undefined, options: HtmlOptions = {}): string {
  return (richText ?? [])
    .map((item) => (typeof item === "string" ? escapeHTML(item) : elementHTML(item, options)))
    .join("");
}

export function escapeHTML(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`).replaceAll("\n", "<br>");
}

const TAGS: [RichTextMark, string][] = [
  [RichTextMark.INLINE_CODE, "code"],
  [RichTextMark.BOLD, "b"],
  [RichTextMark.ITALIC, "i"],
  [RichTextMark.UNDERLINE, "u"],
  [RichTextMark.STRIKETHROUGH, "s"],
  [RichTextMark.SUPERSCRIPT, "sup"],
  [RichTextMark.SUBSCRIPT, "sub"],
];

function elementHTML(element: RichTextElement, options: HtmlOptions): string {
  const text = () => escapeHTML(richTextToString([element], { ...options, latexDelimiters: true, pinsAsSeen: true }));
  switch (element.i) {
    case RichTextElementKind.TEXT:
      return textHTML(element, options);
    case RichTextElementKind.ZIB:
      return text() && linked(text(), options.addressOfZib?.(element._id));
    case RichTextElementKind.IMAGE:
      return `<img src="${escapeHTML(element.url)}" alt="${escapeHTML(element.title ?? "")}"${options.sizesImages ? imageSize(element) : ""}>`;
    case RichTextElementKind.AUDIO:
      return element.url ? `<audio controls src="${escapeHTML(element.url)}"></audio>` : "";
    case RichTextElementKind.URL:
      return linked(text(), element.url);
    case RichTextElementKind.LATEX:
      return options.mathMarkup?.(richTextToString([element]), !!element.block) ?? text();
    default:
      return text();
  }
}

function textHTML(element: TextElement, options: HtmlOptions): string {
  if (element[RichTextMark.CODE]) return `<pre><code>${escapeHTML(element.text).replaceAll("<br>", "\n")}</code></pre>`;
  let html = escapeHTML(wordsOf(element));
  for (const [mark, tag] of TAGS) if (element[mark]) html = `<${tag}>${html}</${tag}>`;
  html = withColors(html, element);
  const link = element[RichTextMark.INLINE_LINK];
  return linked(html, (link && options.addressOfZib?.(link)) || element[RichTextMark.INLINE_LINK_URL] || element.url);
}

export function withColors(html: string, { color, highlight }: RichTextMarks): string {
  const ownColor = colorOf(color, (number) => `#${HighlightTextColors[number]}`);
  const background = colorOf(highlight, (number) => HighlightBackgroundColors[number]);
  const style = [ownColor && `color:${ownColor}`, background && `background-color:${background}`].filter(Boolean);
  return style.length > 0 ? `<span style="${escapeHTML(style.join(";"))}">${html}</span>` : html;
}

function imageSize({ percent, width }: ImageElement): string {
  // Copied texts and backups may hold anything in place of a number.
  const [part, pixels] = [Number(percent), Number(width)];
  const shown = part ? `${part}%` : pixels && `${pixels}px`;
  return ` style="${shown ? `width:${shown};` : ""}max-width:100%"`;
}

/** Only addresses that open a page: one that runs a script must not reach another program's clipboard reader. */
function linked(html: string, address: string | undefined): string {
  const leadsOutside = /^(?!(javascript|vbscript|data|blob|app|local):)[a-z][a-z\d+.-]+:/i.test(address ?? "");
  return address && leadsOutside ? `<a href="${escapeHTML(address)}">${html}</a>` : html;
}

function colorOf(color: RichTextColor | undefined, byNumber: (number: HighlightColor) => string): string | undefined {
  const number = Number.parseInt(String(color), 10);
  return number in HighlightTextColors ? byNumber(number as HighlightColor) : color?.toString().replaceAll(";", "");
}
