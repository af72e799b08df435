import { listenToHost } from "#client/runtime/desktop_host.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";

/** "plain": the words alone, each row a line. "oneLine": all of it into the line with the caret. */
export type PasteKind = "plain" | "oneLine";

/** The browser pastes without a word about the kind, so these keys are taken before it. */
export function pasteKindOfKey({ code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): PasteKind | undefined {
  if (code !== "KeyV" || !(ctrlKey || metaKey) || altKey === shiftKey) return undefined;
  return shiftKey ? "plain" : "oneLine";
}

export async function pasteAs(kind: PasteKind, { clipboard, focus, readOnly }: HierarchyEditorTreeController) {
  const { editor } = focus;
  const text = (await navigator.clipboard.readText()).replaceAll("\r\n", "\n");
  if (readOnly || !text) return;
  const isForLine = kind === "oneLine" || !text.trim().includes("\n");
  if (isForLine && editor && editor === focus.editor) editor.commands.insertText(text.trim());
  else if (focus.node) clipboard.insertAt(focus.node, plainLines(text));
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

function plainLines(text: string) {
  const rows = text.split("\n").map((row) => row.trim());
  return rows.filter((row) => row).map((row) => ({ key: [row], children: [] }));
}
