import { partedWords, withoutParts } from "#client/runtime/values/texts.ts";
import { type CopiedLine, wordsOfOwnLines } from "../../clipboard/copied_lines.ts";
import { indentOf, LineNesting } from "../../clipboard/line_nesting.ts";
import { LIST_SIGN } from "../../clipboard/list_signs.ts";
import { plainTextOf } from "../../line/input/clipboard.ts";
import { isInCode } from "../../line/input/typing_shortcuts.ts";
import type { KeptPlace } from "../../line/kept_place.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { loadPastedLines } from "./line_clipboard.ts";
import { addLinesToCell } from "./paste_into_cell.ts";
import type { PasteKind } from "./paste_kinds.ts";

/** What is on the clipboard, as the kind says. Without a `place`, whole lines are selected, of which this is the last. */
export async function pasteText(
  kind: PasteKind,
  outline: HierarchyEditorTreeController,
  target: EditorTreeNode,
  place: KeptPlace | undefined,
): Promise<void> {
  const { clipboard, focus, texts } = outline;
  const text = plainTextOf(await navigator.clipboard.readText());
  if (!text) return;
  const own = wordsOfOwnLines(text, await copiedHtml());
  texts.endTyping();
  const isOneOwn = own?.length === 1 && own[0].children.length === 0;
  const isCode = place && isInCode(place.line);
  const given = isOneOwn ? String(own[0].key[0]) : text.replace(/^\n+/, "").replace(/\n$/, "");
  const rows = kind === "oneLine" && !isCode && !own ? withoutPrintedBreaks(given) : given;
  if (place && (kind === "oneLine" || isCode || !rows.includes("\n"))) {
    // With the marks of the text around it, as long as that is the same.
    if (place.isUntouched) place.line.commands.insertText(rows);
    else await place.insert([rows]);
    return;
  }
  const lines = kind === "oneLine" ? [{ key: [rows], children: [] }] : (own ?? plainLines(rows));
  // Blank rows take the place of no words.
  if (lines.length === 0) return;
  if (place && focus.isInBlock) {
    await addLinesToCell({ lines }, outline, place);
    return;
  }
  const { isPasteWanted, lostName } = await loadPastedLines();
  if (!(await isPasteWanted(lines))) return;
  const before = texts.textOf(target.zibId);
  place?.removeSelectedText();
  clipboard.insertAt(target, lines, lostName(before, texts.textOf(target.zibId), lines));
}

const breaksInSentences = new RegExp(`(?<!\\n)\\n(?!\\n|${LIST_SIGN}\\s)`, "g");

/** Words that are parted show that a text comes from a printed page. Others, as poems and addresses, keep their rows. */
export function withoutPrintedBreaks(text: string): string {
  const rows = text
    .split("\n")
    .map((row) => row.trim())
    .join("\n");
  if (!/[\p{L}\p{M}]-\n\p{Ll}/u.test(rows)) return text;
  const atEnds = partedWords(rows).filter(({ to }) => rows[to - 1] === "\n" && rows[to] !== "\n");
  return withoutParts(rows, atEnds).replace(breaksInSentences, " ");
}

async function copiedHtml(): Promise<string> {
  for (const item of await navigator.clipboard.read())
    if (item.types.includes("text/html")) return (await item.getType("text/html")).text();
  return "";
}

export function plainLines(text: string): CopiedLine[] {
  const nesting = new LineNesting();
  const rows = text.split("\n").filter((row) => row.trim());
  const areOfTable = haveCells(rows);
  for (const row of rows) nesting.add({ key: [row.trim()], children: [] }, areOfTable ? 0 : indentOf(row));
  return nesting.lines;
}

/** Tabs part them, and those at the beginning of a row are empty cells, not its level. */
function haveCells(rows: readonly string[]): boolean {
  const counts = new Set(rows.map((row) => row.split("\t").length));
  return counts.size === 1 && rows.some((row) => /\S.*\t/.test(row));
}
