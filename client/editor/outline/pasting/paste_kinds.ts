import { listenToHost } from "#client/runtime/window/desktop_host.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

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
  const { focus, readOnly } = outline;
  const target = focus.selectedNodes.at(-1) ?? focus.node;
  if (readOnly || !target) return;
  const place = focus.editor && new KeptPlace(focus.editor);
  await (await import("./pasted_text.ts")).pasteText(kind, outline, target, place);
}

/** The menu of the window has both kinds too. Answers a function that ends it. */
export function listenToPasteMenu(outline: HierarchyEditorTreeController): () => void {
  const pasteHere = (kind: PasteKind) => {
    // An outline keeps its place while somebody types into the search in front of it, or into a formula.
    const { activeElement: field } = document;
    const isOther = field instanceof HTMLElement && field.isContentEditable && field !== outline.focus.editor?.element;
    const isInField = isOther || field?.matches("input, textarea");
    if (outline.focus.isInOutline && !isInField) void pasteAs(kind, outline);
  };
  const stopListening = [
    listenToHost("ipcListenOnPasteWithoutFormatting", () => pasteHere("plain")),
    listenToHost("ipcListenOnPasteAllInOneBullet", () => pasteHere("oneLine")),
  ];
  return () => {
    for (const stop of stopListening) stop();
  };
}
