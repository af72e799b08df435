/*
 * Reads Markdown into settled rich text and HTML into plain strings, sharing the line parsers of
 * the clipboard.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { richTextOfLine } from "../line/line_text.ts";
import type { CopiedLine } from "./copied_lines.ts";
import { parseHTMLString } from "./html/html_lines.ts";
import { settleText } from "./line_writing.ts";
import { readMarkdown } from "./markdown/markdown.ts";

/** For texts that come from elsewhere than the clipboard. */
export const richTextParser = {
  // Settling the text runs inside the write guarantee, whereas the HTML reader below only returns
  // strings and takes none.
  parseText: (text: string, knowledgeBaseId: string) =>
    writeGuarantee("parseText", () => settleText(readMarkdown(text), { knowledgeBaseId })),
  textsOfHTML: (html: string) => textsOf(parseHTMLString(html)),
};

function textsOf(lines: readonly CopiedLine[]): string[] {
  // Each line comes before its children, so a with child b, followed by c, gives a, b, c without
  // their depth.
  return lines.flatMap((line) => [richTextToString(richTextOfLine(line)), ...textsOf(line.children)]);
}
