import { questions } from "#client/model/card_settings/needs.ts";
import { escapeHTML } from "#client/model/rich_text/html.ts";
import { translate } from "#client/runtime/translate.ts";
import { codeLanguageOf } from "#client/ui/code/code_languages.ts";
import type { LinePaste } from "../line/line_inputs.ts";
import { notices } from "../line/needs.ts";
import type { CopiedLine } from "./copied_lines.ts";
import { htmlToLineTree } from "./html/html_lines.ts";
import { hasLocalPictures, withPicturesOfRtf } from "./html/local_pictures.ts";
import { codeLine, countLines } from "./line_nesting.ts";
import { blocksOf } from "./markdown/blocks.ts";
import { pieceOf } from "./markdown/line_syntax.ts";
import { textToLineTree } from "./markdown/text_lines.ts";

type Paste = Pick<LinePaste, "text" | "html" | "entries">;

/** Whoever writes a bar into a reference means other words for it. */
const pasting = { MarkdownDialect: "OBSIDIAN", isPasted: true } as const;

/** What another program has put on the clipboard, as lines. `goesOnWithList`: they come into an item of a numbered list. */
export async function linesOfPaste(
  paste: Paste,
  { hasTables = false, goesOnWithList = false } = {},
): Promise<CopiedLine[]> {
  const { text, html, codeLanguage } = readClipboardPayload(paste);
  const rows = text.trimEnd().split("\n");
  if (codeLanguage !== undefined && rows.length > 1) return [codeLine(rows, codeLanguage)];
  if (html && hasLocalPictures(html))
    notices().warn(translate("Some images could not be pasted. Copy them one by one."));
  const lines = html ? await htmlToLineTree(html, { hasTables, goesOnWithList, plain: text }) : [];
  return lines.length > 0 ? lines : textToLineTree(text, { ...pasting, hasTables, goesOnWithList });
}

/** The same for what has turned out to be a single line and goes into a text: signs at its start and its spaces stay. */
export async function pieceOfPaste(paste: Paste, { isCell = false } = {}): Promise<Omit<CopiedLine, "children">> {
  const { text, html, codeLanguage } = readClipboardPayload(paste);
  const row = text.replace(/^\s*\n/, "").replace(/\n\s*$/, "");
  if (codeLanguage !== undefined) return { key: [row] };
  const [line] = html ? await htmlToLineTree(html, { isPiece: true, isCell, plain: text }) : [];
  if (!line && !html) {
    const [block, ...others] = blocksOf(row.split(/\r\n?|\n/));
    if (typeof block === "object" && others.length === 0 && !block.rest.trim()) return { key: block.line.key };
  }
  if (!line) return pieceOf([row], { ...pasting, hasNote: !isCell, isCell });
  const space = (character: string | undefined) => (character === " " || character === "\u00A0" ? [" "] : []);
  return { key: [...space(row[0]), ...line.key, ...space(row.at(-1))], kind: line.kind };
}

interface ClipboardPayload {
  text: string;
  /** Only where it says more than the text. */
  html?: string;
  /** The text comes from a program in this language: "" for one that has no name here. */
  codeLanguage?: string;
}

function readClipboardPayload({ text, html, entries }: Paste): ClipboardPayload {
  const urls = (entries["text/uri-list"] ?? "").split(/\r?\n/).filter((url) => /^https?:\/\//i.test(url));
  // A dragged image or link comes with its address too, and is more than that.
  if (urls.length > 0 && !html.trim()) {
    return { text, html: urls.map((url) => `<a href="${escapeHTML(url)}">${escapeHTML(url)}</a>`).join("<br/>") };
  }
  // Editors of code colour their rows, but only the text has what is written there.
  const ofEditor = entries["vscode-editor-data"];
  if (ofEditor !== undefined) {
    const mode = /"mode":\s*"([^"]*)"/.exec(ofEditor)?.[1] ?? "";
    return { text, ...(isCodeMode(mode) && { codeLanguage: codeLanguageOf(mode) ?? "" }) };
  }
  if (!html.trim() || (text.trim() && isOnlyPlainLetter(html)) || isMarkdownSource(text, html)) return { text };
  return { text, html: withPicturesOfRtf(html, entries["text/rtf"] ?? "") };
}

const modesOfTexts = /^(?:markdown|md|mdx|quarto|plaintext|git-commit|restructuredtext|asciidoc|org|csv|tsv|log)?$/i;

/** Whether an editor of code takes it for a program, and not for a text or a table. */
const isCodeMode = (mode: string) => !modesOfTexts.test(mode);

/** Of a mail that came without formatting, the signs of its lists and quotes stand in its text. */
const isOnlyPlainLetter = (html: string) =>
  /<pre(?:\s+[\w-]+="[^"]*")*\s+wrap[\s=>]/i.test(html) && !/<(h[1-6]|li|p|table|img)[\s>]/i.test(html);

/** The source of a Markdown file says more than the bare page around it. */
function isMarkdownSource(text: string, html: string): boolean {
  const isMarkdown = /^(#{1,6} \S|```|[ \t]*[-*] \S.*\n[ \t]*[-*] \S|[ \t]*[-*] \[[ x]\] )/m.test(text);
  return isMarkdown && !/<(h[1-6]|li|table|strong|b|em|a|code|pre|img)[\s>]|mso-list/i.test(html);
}

/** More lines than this are pasted after a question only. */
const MANY_LINES = 2500;

export function asksBeforePaste(lines: readonly CopiedLine[]): boolean {
  return countLines(lines) > MANY_LINES;
}

export async function isPasteWanted(lines: readonly CopiedLine[]): Promise<boolean> {
  if (!asksBeforePaste(lines)) return true;
  const count = countLines(lines);
  const text =
    "You're about to paste {{count, number}} bullets. Pasting a large number of bullets into a single document can take some time. Continue?";
  return questions().confirm(translate(text, { count }));
}
