import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { parseHTMLString } from "#client/editor/clipboard/html/html_lines.ts";
import { isNamedText } from "#client/editor/clipboard/unsettled_text.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";

/** The lines of a field, one after the other. Only a window can read them. */
export function linesOfField(html: string): RichText[] {
  return flat(parseHTMLString(html, { isPiece: true, parseBackgroundAndTextColors: true }));
}

function flat(lines: readonly CopiedLine[]): RichText[] {
  return lines.flatMap((line) => [textOf(line), ...flat(line.children)]).filter((text) => text.length > 0);
}

function textOf({ key, kind }: CopiedLine): RichText {
  const { codeLanguage: language } = kind ?? {};
  if (language === undefined) return key.map(withoutName);
  const text = key.filter((item) => typeof item === "string").join("");
  return [{ i: RichTextElementKind.TEXT, text, [RichTextMark.CODE]: true, language }];
}

/** Brackets in a card are brackets, and an address is a link: nobody has meant a note of ours. */
function withoutName(item: RichTextItem): RichTextItem {
  if (!isNamedText(item)) return item;
  const { refersTo, becomes, ...element } = item;
  if (becomes === "address") return { ...element, [RichTextMark.INLINE_LINK_URL]: refersTo };
  return { ...element, text: `[[${element.text}]]` };
}
