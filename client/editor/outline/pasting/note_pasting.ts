import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import {
  copiedPinId,
  copiedPortalId,
  copiedTagId,
  copiedWithContentId,
  copiedZibId,
  waitingNote,
} from "../../clipboard/copied_note.ts";
import { applyMarkToRange } from "../../line/items/marks.ts";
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

/**
 * Onto selected lines: a portal comes behind the last one, and what would stand in a text gets a line there. Answers whether a note
 * was copied for that. As a tag it goes to the lines themselves.
 */
export function pasteNoteBehindSelection(outline: HierarchyEditorTreeController, paste: LinePaste): boolean {
  const last = outline.focus.selectedNodes.at(-1);
  const [portalId, pinId, contentId] = [copiedPortalId(paste), copiedPinId(paste), copiedWithContentId(paste)];
  const copied = portalId ?? pinId ?? contentId;
  if (!last || !copied) return false;
  const { clipboard, focus, notes, sync, writes } = outline;
  void holdingKeys(async () => {
    const zib = await getZibCollection(notes.knowledgeBaseId).findOneAsync(copied);
    if (zib && portalId && outline.placeOf(last).holds.has("portal")) {
      const portal = await writes.add("pastePortal", () => notes.addPortal(zib._id, last.zibId, last.portalId));
      await sync.whenDone();
      if (portal) focus.focusOnZib(portal, zib._id);
      return;
    }
    const reference: RichText = contentId && zib ? referenceWithContent(zib) : [{ i: "q", _id: copied, pin: !!pinId }];
    clipboard.insertAt(last, [{ key: zib ? reference : [paste.text], children: [] }]);
  });
  return true;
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
    if (isWaiting) line.element.dataset.hint = translate("{{keys}} to paste", { keys: keysToText("Mod+V") });
  }

  pasteData(paste: LinePaste): boolean {
    const { line, outline } = this;
    const { cell, note = cell?.rowId } = line.inputs.place ?? {};
    this.endHint();
    const [zibId, portalId, tagId] = [copiedZibId(paste), copiedPortalId(paste), copiedTagId(paste)];
    const [pinId, contentId] = [copiedPinId(paste), copiedWithContentId(paste)];
    const copied = zibId ?? portalId ?? tagId ?? pinId ?? contentId;
    if (copied && !this.holds("reference") && !(tagId && note)) {
      void this.ifNoteIsHere(copied, paste, (zib, place) => place.insert([zib.getKeyAsString()]));
      return true;
    }
    const tag = (zib: ZibObject, place: KeptPlace) =>
      note
        ? outline.writes.add("pasteTag", () => outline.notes.tag([note], zib._id))
        : place.insert([{ i: "q", _id: zib._id }]);
    if (zibId && line.core.selection?.isCollapsed() === false) {
      applyMarkToRange(line.core, RichTextMark.INLINE_LINK, zibId);
      collapse(line.core, "end");
    } else if (zibId && this.isPassage(zibId)) {
      void this.ifNoteIsHere(zibId, paste, ({ _id }, place) =>
        place.insert([`${paste.text} `, { i: "q", _id, pin: true }]),
      );
    } else if (zibId) this.insertReference(zibId);
    else if (portalId)
      void holdingKeys(() =>
        this.ifNoteIsHere(portalId, paste, ({ _id }, place) =>
          this.holds("portal") ? this.addPortal(_id) : place.insert([{ i: "q", _id }]),
        ),
      );
    else if (tagId) void this.ifNoteIsHere(tagId, paste, tag);
    else if (pinId)
      void this.ifNoteIsHere(pinId, paste, ({ _id }, place) => place.insert([{ i: "q", _id, pin: true }]));
    else if (contentId)
      void this.ifNoteIsHere(contentId, paste, (zib, place) => place.insert(referenceWithContent(zib)));
    return copied !== undefined;
  }

  private holds(brought: Brought): boolean {
    return this.line.inputs.place?.holds.has(brought) === true;
  }

  onKeyDown({ key, shiftKey }: KeyboardEvent): boolean {
    if (["Shift", "Control", "Alt", "Meta"].includes(key)) return false;
    this.endHint();
    waitingNote.zibId = undefined;
    if (!this.pasted) return false;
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

  /** A text that only looks like a copied note, or one of another knowledge base, is a text. */
  private async ifNoteIsHere(zibId: string, { text }: LinePaste, use: (zib: ZibObject, place: KeptPlace) => unknown) {
    const place = new KeptPlace(this.line);
    const zib = await getZibCollection(this.outline.notes.knowledgeBaseId).findOneAsync(zibId);
    await (zib ? use(zib, place) : place.insert([text]));
  }

  /** Its words are wanted, and a way back to the page. */
  private isPassage(zibId: string): boolean {
    const zib = getZibCollection(this.outline.notes.knowledgeBaseId).findOne(zibId, { reactive: false });
    return zib !== undefined && Tracker.nonreactive(() => passages().pinOf(zib)) !== undefined;
  }

  private insertReference(zibId: string): void {
    const { commands, core, view } = this.line;
    commands.insertExistingZibReference(zibId);
    const pasted = { zibId, elementId: core.text[core.selection!.anchor.path - 1].elementId };
    this.pasted = pasted;
    const anchor = view.getAccurateNativeSelectionBoundingRect("focus");
    // In a cell Tab leads to the next one.
    const mayBePortal = this.holds("portal");
    if (!mayBePortal) this.pasted = undefined;
    void import("./paste_choice.tsx").then(({ showPasteChoice }) => {
      if (this.pasted !== pasted || !anchor) return;
      const [turnIntoPortal, close] = [() => this.turnIntoPortal(), () => this.close()];
      showPasteChoice({ anchor, zibId, line: this.line, turnIntoPortal, close });
    });
  }

  private turnIntoPortal(): void {
    const { core } = this.line;
    const { zibId, elementId } = this.pasted!;
    this.close();
    const path = core.text.findIndex((item) => item.elementId === elementId);
    if (path >= 0) deleteNode(core, path);
    void holdingKeys(() => this.addPortal(zibId));
  }

  /** Behind the line, or in place of an empty one. The caret goes on in it. */
  private async addPortal(zibId: string): Promise<void> {
    const node = this.node!;
    const { edits, focus, notes, sync, texts, writes } = this.outline;
    const portalId = await writes.add("pastePortal", async () => {
      await texts.flush(node.zibId);
      return notes.addPortal(zibId, node.zibId, node.portalId);
    });
    await sync.whenDone();
    // Whoever has gone on to another line stays there.
    if (!portalId || focus.node !== node) return;
    focus.focusOnZib(portalId, zibId);
    if (edits.isEmpty(node)) edits.removeLines([node], { keepFocus: true });
  }

  private close(): void {
    if (this.pasted) void import("./paste_choice.tsx").then(({ hidePasteChoice }) => hidePasteChoice());
    this.pasted = undefined;
  }
}

function referenceWithContent({ _id, value }: ZibObject): RichText {
  return [{ i: "q", _id }, ...(value?.length ? [": ", ...value] : [])];
}
