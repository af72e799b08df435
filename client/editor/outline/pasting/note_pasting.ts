/*
 * Handles a paste that carries a copied note. Over selected words the note becomes an inline link,
 * at a bare caret a reference, and in the remaining cases a module loaded on demand takes over.
 * After a reference goes in, `pasted` remembers it while a popup offers the portal, and the next
 * key other than a modifier, or a blur, ends that offer. Tab takes the reference out again and
 * adds a portal instead.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { copiedNoteId, copiedZibId, waitingNote } from "../../clipboard/copied_note.ts";
import { applyMarkToRange, refusesLink } from "../../line/items/marks.ts";
import { collapse, deleteNode } from "../../line/items/transforms.ts";
import { KeptPlace } from "../../line/kept_place.ts";
import type { LineEditor } from "../../line/line_editor.ts";
import type { LineEditorPlugin, LinePaste } from "../../line/line_inputs.ts";
import type { Brought } from "../../line/text_place.ts";
import { passages } from "../../references/needs.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/**
 * Pasting a copied note: a reference to it, which can still become a portal, or a link on the selected words. Without a `node` the
 * text is that of a cell: a portal becomes a reference there, and a tag goes to the row.
 */
export function notePasting(
  outline: HierarchyEditorTreeController,
  node?: EditorTreeNode,
): (line: LineEditor) => LineEditorPlugin {
  return (line) => new NotePasting(line, outline, node);
}

class NotePasting implements LineEditorPlugin {
  /** The reference that was pasted just now, while the user is offered what else it could be. */
  private pasted?: { zibId: string; elementId: string };

  constructor(
    private readonly line: LineEditor,
    private readonly outline: HierarchyEditorTreeController,
    private readonly node: EditorTreeNode | undefined,
  ) {
    const isOther = waitingNote.zibId !== line.inputs.contextZibId;
    const isWaiting = waitingNote.zibId !== undefined && isOther && !outline.readOnly;
    // The hint lives on the element itself, so a paste, a key or a blur has to delete it through
    // `endHint`.
    if (isWaiting) line.element.dataset.hint = translate("{{keys}} to paste", { keys: keysToText("Mod+V") });
  }

  pasteData(paste: LinePaste): boolean {
    const { line, node, outline } = this;
    this.endHint();
    // False leaves the paste to other handling; the hint is gone by then either way.
    if (!copiedNoteId(paste)) return false;
    const zibId = copiedZibId(paste);
    const isReference = zibId && this.holds("reference") && !this.isPassage(zibId);
    // Without a selection this compares undefined with false, so only a real range gets the link.
    if (isReference && line.core.selection?.isCollapsed() === false) {
      // A refused link still counts as handled: the words stay as they are and nothing else is
      // pasted over them.
      if (refusesLink(line.core)) return true;
      applyMarkToRange(line.core, RichTextMark.INLINE_LINK, zibId);
      collapse(line.core, "end");
    } else if (isReference) this.insertReference(zibId);
    else {
      // Taken before the import is awaited, because the caret can move while the module loads.
      const place = new KeptPlace(line);
      void holdingKeys(async () => (await loadPastedNotes()).pasteNote(paste, place, outline, node));
    }
    return true;
  }

  private holds(brought: Brought): boolean {
    return this.line.inputs.place?.holds.has(brought) === true;
  }

  onKeyDown({ key, shiftKey }: KeyboardEvent): boolean {
    // A modifier alone decides nothing yet: for Ctrl+V the Control press leaves everything
    // standing, and the V ends the hint.
    if (["Shift", "Control", "Alt", "Meta"].includes(key)) return false;
    this.endHint();
    waitingNote.zibId = undefined;
    if (!this.pasted) return false;
    // Shift+Tab merely closes the choice and returns false, so it keeps its usual effect.
    const isPortal = key === "Tab" && !shiftKey;
    if (isPortal) this.turnIntoPortal();
    else this.close();
    // Any other key does what it does without the choice.
    return isPortal || key === "Escape";
  }

  onBlur(): void {
    this.endHint();
    this.close();
  }

  private endHint(): void {
    delete this.line.element.dataset.hint;
  }

  /** Its words are wanted, and a way back to the page. */
  private isPassage(zibId: string): boolean {
    const zib = getZibCollection(this.outline.notes.knowledgeBaseId).findOne(zibId, { reactive: false });
    return zib !== undefined && Tracker.nonreactive(() => passages().pinOf(zib)) !== undefined;
  }

  private insertReference(zibId: string): void {
    const { commands, core, view } = this.line;
    commands.insertExistingZibReference(zibId);
    // The reference is the item just before the caret: with a path of 3 it is `text[2]`. Its
    // element id is kept, as an index would shift with later edits.
    const pasted = { zibId, elementId: core.text[core.selection!.anchor.path - 1].elementId };
    this.pasted = pasted;
    const anchor = view.getAccurateNativeSelectionBoundingRect("focus");
    // In a cell Tab leads to the next one.
    const mayBePortal = this.holds("portal");
    // This also makes the comparison below fail, so no popup appears and Tab finds nothing
    // pending.
    if (!mayBePortal) this.pasted = undefined;
    void import("./paste_choice.tsx").then(({ showPasteChoice }) => {
      // Compared by identity: a key, a blur or another paste during the import has cleared or
      // replaced the object, and a late popup would belong to nothing.
      if (this.pasted !== pasted || !anchor) return;
      const [turnIntoPortal, close] = [() => this.turnIntoPortal(), () => this.close()];
      showPasteChoice({ anchor, zibId, line: this.line, turnIntoPortal, close });
    });
  }

  private turnIntoPortal(): void {
    const { core } = this.line;
    const { zibId, elementId } = this.pasted!;
    // Clears `pasted`, which is why both ids are read out first.
    this.close();
    const path = core.text.findIndex((item) => item.elementId === elementId);
    // If the reference has been deleted meanwhile the index is -1 and nothing is removed, but the
    // portal is still added.
    if (path >= 0) deleteNode(core, path);
    void holdingKeys(async () => (await loadPastedNotes()).addPortal(zibId, this.outline, this.node!));
  }

  private close(): void {
    // With nothing pending the popup module is not even loaded, so repeated calls are harmless.
    if (this.pasted) void import("./paste_choice.tsx").then(({ hidePasteChoice }) => hidePasteChoice());
    this.pasted = undefined;
  }
}

const loadPastedNotes = () => import("./pasted_notes.ts");
