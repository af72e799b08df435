import {
  HighlightBackgroundColors,
  type HighlightColor,
  HighlightTextColors,
} from "#client/records/highlight_colors.ts";
import {
  type RichText,
  type RichTextColor,
  type RichTextElement,
  RichTextElementKind,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import { richTextToString, wordsOf } from "./plain_text.ts";

export interface HtmlOptions {
  knowledgeBaseId?: string;
  /** The address that a reference or link to a Zib becomes. Without one it becomes plain text. */
  addressOfZib?(zibId: string): string | undefined;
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
  const text = () => escapeHTML(richTextToString([element], { ...options, latexDelimiters: true }));
  switch (element.i) {
    case RichTextElementKind.TEXT:
      return textHTML(element, options);
    case RichTextElementKind.ZIB:
      return linked(text(), options.addressOfZib?.(element._id));
    case RichTextElementKind.IMAGE:
      return `<img src="${escapeHTML(element.url)}" alt="${escapeHTML(element.title ?? "")}">`;
    case RichTextElementKind.AUDIO:
      return element.url ? `<audio controls src="${escapeHTML(element.url)}"></audio>` : "";
    case RichTextElementKind.URL:
      return linked(text(), element.url);
    default:
      return text();
  }
}

function textHTML(element: TextElement, options: HtmlOptions): string {
  if (element[RichTextMark.CODE]) return `<pre><code>${escapeHTML(element.text).replaceAll("<br>", "\n")}</code></pre>`;
  let html = escapeHTML(wordsOf(element));
  for (const [mark, tag] of TAGS) if (element[mark]) html = `<${tag}>${html}</${tag}>`;
  const color = colorOf(element[RichTextMark.TEXT_COLOR], (number) => `#${HighlightTextColors[number]}`);
  const background = colorOf(element[RichTextMark.HIGHLIGHT], (number) => HighlightBackgroundColors[number]);
  const style = [color && `color:${color}`, background && `background-color:${background}`].filter(Boolean).join(";");
  if (style) html = `<span style="${escapeHTML(style)}">${html}</span>`;
  const link = element[RichTextMark.INLINE_LINK];
  return linked(html, (link && options.addressOfZib?.(link)) || element[RichTextMark.INLINE_LINK_URL] || element.url);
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
