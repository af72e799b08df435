/*
 * Handles a paste into an outline line when the clipboard carries the id of a copied note.
 * pasteData picks one of four outcomes: add a portal, tag the line, link the selected words, or
 * insert a reference. Only the last sets pastedId, which ties the choice popup, Tab, Escape and
 * blur together until close clears it. waitingNote is shared with other modules: it decides on
 * creation whether the line shows a hint, and a key press resets it.
 */
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { copiedPortalId, copiedTagId, copiedZibId, waitingNote } from "../clipboard/copied_note.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { deleteNode } from "../line/transforms.ts";
import { isInCode } from "../line/typing_shortcuts.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import type { EditorTreeNode } from "./editor_tree_node.ts";

/** Pasting a copied note: a reference to it, which can still become a portal, or a link on the selected words. */
export function notePasting(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
): (line: LineEditor) => LineEditorPlugin {
  return (line) => {
    /** The note whose reference was pasted just now. */
    let pastedId: string | undefined;
    /** Behind the line, or in place of an empty one. The caret goes on in it. */
    const addPortal = async (zibId: string) => {
      const { edits, focus, notes, texts, writes } = outline;
      await texts.flush(node.zibId);
      const portalId = await writes.add("pastePortal", () => notes.addPortal(zibId, node.zibId, node.portalId));
      if (!portalId) return;
      focus.focusOnZib(portalId, zibId);
      // Emptiness is checked only after the awaits, so a line that got text in the meantime stays.
      if (edits.isEmpty(node)) edits.removeLines([node], { keepFocus: true });
    };
    const close = () => {
      if (pastedId) void import("./paste_choice.tsx").then(({ hidePasteChoice }) => hidePasteChoice());
      pastedId = undefined;
    };
    const turnIntoPortal = () => {
      // Has to be read before close(), which clears pastedId.
      const zibId = pastedId!;
      close();
      // Searches from the end: if the line refers to the same note twice, the later reference
      // goes. If none is left, the portal is still added.
      const path = line.core.text.findLastIndex((item) => item.i === RichTextElementKind.ZIB && item._id === zibId);
      if (path >= 0) deleteNode(line.core, path);
      void addPortal(zibId);
    };
    const isWaiting = waitingNote.zibId !== undefined && waitingNote.zibId !== node.zibId;
    if (isWaiting) line.element.dataset.hint = translate("{{keys}} to paste", { keys: keysToText("Mod+V") });
    const endHint = () => {
      delete line.element.dataset.hint;
    };
    return {
      pasteData(paste) {
        const zibId = copiedZibId(paste);
        const portalId = zibId ? undefined : copiedPortalId(paste);
        const tagId = copiedTagId(paste);
        const found = zibId ?? portalId ?? tagId;
        // Nothing has been changed up to here, so false leaves the paste to other handling.
        if (!found || isInCode(line)) return false;
        if (portalId) void addPortal(portalId);
        else if (tagId) void outline.writes.add("pasteTag", () => outline.notes.tag([node.zibId], tagId));
        else if (line.core.selection?.isCollapsed() === false)
          line.commands.toggleMark(RichTextMark.INLINE_LINK, found);
        else {
          line.commands.insertExistingZibReference(found);
          pastedId = found;
          const anchor = line.view.getAccurateNativeSelectionBoundingRect("focus");
          void import("./paste_choice.tsx").then(({ showPasteChoice }) => {
            // The popup module loads asynchronously. A key press or blur may have cleared pastedId
            // by then, and the popup must not appear after that.
            if (pastedId && anchor) showPasteChoice({ anchor, turnIntoPortal, close });
          });
        }
        return true;
      },
      onKeyDown(event) {
        endHint();
        waitingNote.zibId = undefined;
        // A modifier pressed alone keeps the choice open, as it may only begin a shortcut.
        if (!pastedId || ["Shift", "Control", "Alt", "Meta"].includes(event.key)) return false;
        if (event.key === "Tab") turnIntoPortal();
        else close();
        // Any other key does what it does without the choice.
        return event.key === "Tab" || event.key === "Escape";
      },
      onBlur() {
        endHint();
        close();
      },
    };
  };
}
