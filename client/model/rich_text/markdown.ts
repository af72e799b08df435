import {
  type RichText,
  type RichTextElement,
  RichTextElementKind,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import { loadReferencedZibs, richTextToString } from "./plain_text.ts";

export interface MarkdownOptions {
  knowledgeBaseId?: string;
  /** The address that a reference or link to a Zib becomes. Without one it becomes plain text. */
  addressOfZib?(zibId: string): string | undefined;
  /** References, clozes and highlights too, in the form that pasting reads back. */
  kessaroMarkdownFlavor?: boolean;
  /** "*" around italics, where pasting also reads "__". */
  useStandardItalics?: boolean;
}

export function toMarkdown(richText: RichText | null | undefined, options: MarkdownOptions = {}): string {
  return (richText ?? []).map((item) => (typeof item === "string" ? item : elementMarkdown(item, options))).join("");
}

export async function toMarkdownAsync(
  richText: RichText | null | undefined,
  options: MarkdownOptions = {},
): Promise<string> {
  await loadReferencedZibs(richText, options.knowledgeBaseId);
  return toMarkdown(richText, options);
}

function elementMarkdown(element: RichTextElement, options: MarkdownOptions): string {
  switch (element.i) {
    case RichTextElementKind.TEXT:
      return textMarkdown(element, options);
    case RichTextElementKind.ZIB: {
      const text = richTextToString([element], { knowledgeBaseId: options.knowledgeBaseId });
      const address = options.addressOfZib?.(element._id);
      if (address) return `[${text}](${address})`;
      return options.kessaroMarkdownFlavor && text ? `[[${text}]]` : text;
    }
    case RichTextElementKind.IMAGE:
      return `![${element.title ?? ""}](${element.url})`;
    case RichTextElementKind.AUDIO:
      return element.url ? `[Audio](${element.url})` : "";
    case RichTextElementKind.URL:
      return `[${element.title || element.url}](${element.url})`;
    case RichTextElementKind.CARD_DELIMITER:
      return " >> ";
    default:
      return richTextToString([element], { knowledgeBaseId: options.knowledgeBaseId, latexDelimiters: true });
  }
}

function textMarkdown(element: TextElement, options: MarkdownOptions): string {
  if (element[RichTextMark.CODE]) return `\`\`\`${element.language ?? ""}\n${element.text}\n\`\`\``;
  // Markers must touch the words, so white space at the edges stays outside.
  const text = element.text.trim();
  if (!text) return element.text;
  const [before, after] = element.text.split(text, 2) as [string, string];
  let marked = text;
  const surround = (mark: RichTextMark, start: string, end = start) => {
    if (element[mark]) marked = start + marked + end;
  };
  surround(RichTextMark.INLINE_CODE, "`");
  const italics = options.useStandardItalics || !options.kessaroMarkdownFlavor ? "*" : "__";
  surround(RichTextMark.ITALIC, italics);
  surround(RichTextMark.BOLD, "**");
  surround(RichTextMark.STRIKETHROUGH, "~~");
  if (options.kessaroMarkdownFlavor) {
    surround(RichTextMark.HIGHLIGHT, "^^");
    surround(RichTextMark.CLOZE, "{{", "}}");
  }
  const link = element[RichTextMark.INLINE_LINK];
  const address = (link && options.addressOfZib?.(link)) || element[RichTextMark.INLINE_LINK_URL] || element.url;
  return before + (address ? `[${marked}](${address})` : marked) + after;
}
