import {
  type RichText,
  type RichTextElement,
  RichTextElementKind,
  type RichTextItem,
  RichTextMark,
  type TextElement,
} from "#client/records/rich_text.ts";
import { withColors } from "./html.ts";
import { loadReferencedZibs, richTextToString, wordsOf } from "./plain_text.ts";

export interface MarkdownOptions {
  knowledgeBaseId?: string;
  /** The address that a reference or link to a Zib becomes. Without one it becomes plain text. */
  addressOfZib?(zibId: string): string | undefined;
  /** References, clozes and highlights too, in the form that pasting reads back. */
  kessaroMarkdownFlavor?: boolean;
  /** "*" around italics and "==" around what is marked, where pasting also reads "__" and "^^". */
  useStandardItalics?: boolean;
  /** Nothing is written for references to these, wherever they stand. */
  hidesZib?(zibId: string): boolean;
}

export function toMarkdown(richText: RichText | null | undefined, options: MarkdownOptions = {}): string {
  const clozeSigns = options.kessaroMarkdownFlavor ? signsOfClozes(richText ?? []) : undefined;
  return (richText ?? [])
    .map((item) => {
      if (typeof item === "string") return item;
      const signs = clozeSigns?.get(item);
      if (signs && isClozeHint(item)) return "";
      if (item.i === RichTextElementKind.TEXT) return textMarkdown(item, options, signs);
      const markdown = elementMarkdown(item, options);
      return signs ? signs[0] + markdown.replace(/([{}])(?=\1)/g, "$1 ") + signs[1] : markdown;
    })
    .join("");
}

type ClozeSigns = readonly [start: string, end: string];

const isClozeHint = (item: RichTextItem | undefined): item is TextElement =>
  typeof item === "object" && item.i === RichTextElementKind.TEXT && !!item[RichTextMark.CLOZE_HINT];

/** A number tells which words are one cloze, and a hint stands within the signs: read back, it would be text else. */
function signsOfClozes(richText: RichText): Map<RichTextItem, ClozeSigns> {
  const idOf = (item: RichTextItem) =>
    typeof item === "object" && RichTextMark.CLOZE in item ? item[RichTextMark.CLOZE] : undefined;
  const ids = richText.map(idOf);
  const numbers = [...new Set(ids.filter((id) => id))];
  const signs = new Map<RichTextItem, ClozeSigns>();
  for (const [i, item] of richText.entries()) {
    const id = ids[i];
    const next = richText[i + 1];
    if (!id) continue;
    const hint = isClozeHint(next) ? next : undefined;
    const isNumbered = hint || ids.indexOf(id) !== ids.lastIndexOf(id);
    signs.set(item, [isNumbered ? `{{c${numbers.indexOf(id) + 1}::` : "{{", hint ? `::${hint.text}}}` : "}}"]);
    if (hint) signs.set(hint, ["", ""]);
  }
  return signs;
}

export async function toMarkdownAsync(
  richText: RichText | null | undefined,
  options: MarkdownOptions = {},
): Promise<string> {
  await loadReferencedZibs(richText, options.knowledgeBaseId);
  return toMarkdown(richText, options);
}

function elementMarkdown(element: Exclude<RichTextElement, TextElement>, options: MarkdownOptions): string {
  const { knowledgeBaseId, hidesZib } = options;
  switch (element.i) {
    case RichTextElementKind.ZIB: {
      const text = richTextToString([element], { knowledgeBaseId, hidesZib });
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
    case RichTextElementKind.LATEX: {
      // The plain text leaves out its clozes.
      const source = options.kessaroMarkdownFlavor ? element.text : richTextToString([element]);
      const sign = element.block ? "$$" : "$";
      return sign + source.replace(/\s*\n\s*/g, " ") + sign;
    }
    default:
      return richTextToString([element], { knowledgeBaseId, latexDelimiters: true });
  }
}

const YELLOW = 3;

function textMarkdown(element: TextElement, options: MarkdownOptions, clozeSigns?: ClozeSigns): string {
  if (element[RichTextMark.CODE]) return `\`\`\`${element.language ?? ""}\n${element.text}\n\`\`\``;
  // Markers must touch the words, so white space at the edges stays outside.
  const words = wordsOf(element);
  const text = words.trim();
  if (!text) return words;
  const [before, after] = words.split(text, 2) as [string, string];
  let marked = text;
  const surround = (mark: RichTextMark, start: string, end = start) => {
    if (element[mark]) marked = start + marked + end;
  };
  if (text.includes("`")) surround(RichTextMark.INLINE_CODE, "`` ", " ``");
  else surround(RichTextMark.INLINE_CODE, "`");
  const italics = options.useStandardItalics || !options.kessaroMarkdownFlavor ? "*" : "__";
  surround(RichTextMark.ITALIC, italics);
  surround(RichTextMark.BOLD, "**");
  surround(RichTextMark.STRIKETHROUGH, "~~");
  if (options.kessaroMarkdownFlavor) {
    surround(RichTextMark.UNDERLINE, "<u>", "</u>");
    surround(RichTextMark.SUPERSCRIPT, "<sup>", "</sup>");
    surround(RichTextMark.SUBSCRIPT, "<sub>", "</sub>");
    // Markdown has signs for one color only.
    const { [RichTextMark.HIGHLIGHT]: highlight, ...colors } = element;
    const isMarked = Number(highlight) === YELLOW;
    if (isMarked) surround(RichTextMark.HIGHLIGHT, options.useStandardItalics ? "==" : "^^");
    marked = withColors(marked, isMarked ? colors : element);
    if (clozeSigns) surround(RichTextMark.CLOZE, ...clozeSigns);
  }
  const link = element[RichTextMark.INLINE_LINK];
  const address = (link && options.addressOfZib?.(link)) || element[RichTextMark.INLINE_LINK_URL] || element.url;
  return before + (address ? `[${marked}](${address})` : marked) + after;
}
