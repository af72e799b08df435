import { questions } from "#client/model/card_settings/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { type CopiedLine, countLines } from "./copied_lines.ts";
import { htmlToLineTree } from "./html_lines.ts";
import { textToLineTree } from "./text_lines.ts";

/** What another program has put on the clipboard, as lines. */
export async function linesOfPaste({
  text,
  html,
  entries,
}: Pick<LinePaste, "text" | "html" | "entries">): Promise<CopiedLine[]> {
  // Editors of code colour their lines, but the text alone has the indentation.
  const isCode = Object.keys(entries).some((type) => type.startsWith("vscode"));
  if (html.trim() && !isCode && !isMarkdownSource(text, html)) {
    const lines = await htmlToLineTree(html);
    if (lines.length > 0) return lines;
  }
  return textToLineTree(text);
}

/** More lines than this are pasted after a question only. */
const MANY_LINES = 2500;

export async function isPasteWanted(lines: readonly CopiedLine[]): Promise<boolean> {
  const count = countLines(lines);
  if (count <= MANY_LINES) return true;
  const text =
    "You're about to paste {{count, number}} bullets. Pasting a large number of bullets into a single document can take some time. Continue?";
  return questions().confirm(translate(text, { count }));
}

/** The source of a Markdown file says more than the bare page around it. */
function isMarkdownSource(text: string, html: string): boolean {
  const isMarkdown = /^(#{1,6} \S|```)/m.test(text) || /^\s*[-*] \[[ x]\] /m.test(text);
  return isMarkdown && !/<(h[1-6]|li|table|strong|b|em|a|code)[\s>]/i.test(html);
}
