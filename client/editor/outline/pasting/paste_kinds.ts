import { listenToHost } from "#client/runtime/desktop_host.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { areOwnLines, type CopiedLine, indentOf, LineNesting, linesOfText } from "../../clipboard/copied_lines.ts";
import { plainTextOf } from "../../line/input/clipboard.ts";
import { isInCode } from "../../line/input/typing_shortcuts.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { loadPastedLines } from "./line_clipboard.ts";

/** "plain": the words alone, each row a line. "oneLine": all of it into the line with the caret. */
export type PasteKind = "plain" | "oneLine";

/** The browser pastes without a word about the kind, so these keys are taken before it. */
export function pasteKindOfKey(event: KeyboardEvent): PasteKind | undefined {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  if (letterOfKey(event) !== "v" || !(ctrlKey || metaKey) || altKey === shiftKey || event.getModifierState("AltGraph"))
    return undefined;
  return shiftKey ? "plain" : "oneLine";
}

export async function pasteAs(kind: PasteKind, outline: HierarchyEditorTreeController): Promise<void> {
  const { clipboard, focus, readOnly, texts } = outline;
  const target = focus.selectedNodes.at(-1) ?? focus.node;
  if (readOnly || !target) return;
  const place = focus.editor && new KeptPlace(focus.editor);
  const text = plainTextOf(await navigator.clipboard.readText());
  if (!text) return;
  const own = (await holdsOwnLines()) ? linesOfText(text) : undefined;
  texts.endTyping();
  const isOneOwn = own?.length === 1 && own[0].children.length === 0;
  const rows = isOneOwn ? String(own[0].key[0]) : text.replace(/^\n+/, "").replace(/\n$/, "");
  if (place && (kind === "oneLine" || isInCode(place.line) || !rows.includes("\n"))) {
    // With the marks of the text around it, as long as that is the same.
    if (place.isUntouched) place.line.commands.insertText(rows);
    else await place.insert([rows]);
    return;
  }
  const lines = kind === "oneLine" ? [{ key: [rows], children: [] }] : (own ?? plainLines(rows));
  if (place && focus.isInBlock) {
    const { addLinesToCell } = await import("./paste_into_cell.ts");
    await addLinesToCell({ lines }, outline, place);
    return;
  }
  const { isPasteWanted } = await loadPastedLines();
  if (!(await isPasteWanted(lines))) return;
  place?.removeSelectedText();
  clipboard.insertAt(target, lines);
}

/** The menu of the window has both kinds too. Answers a function that ends it. */
export function listenToPasteMenu(outline: HierarchyEditorTreeController): () => void {
  const pasteHere = (kind: PasteKind) => {
    if (outline.focus.isInOutline) void pasteAs(kind, outline);
  };
  const stopListening = [
    listenToHost("ipcListenOnPasteWithoutFormatting", () => pasteHere("plain")),
    listenToHost("ipcListenOnPasteAllInOneBullet", () => pasteHere("oneLine")),
  ];
  return () => {
    for (const stop of stopListening) stop();
  };
}

async function holdsOwnLines(): Promise<boolean> {
  for (const item of await navigator.clipboard.read()) {
    if (item.types.includes("text/html") && areOwnLines(await (await item.getType("text/html")).text())) return true;
  }
  return false;
}

function plainLines(text: string): CopiedLine[] {
  const nesting = new LineNesting();
  for (const row of text.split("\n")) if (row.trim()) nesting.add({ key: [row.trim()], children: [] }, indentOf(row));
  return nesting.lines;
}
