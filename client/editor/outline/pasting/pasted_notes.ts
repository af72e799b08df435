import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import {
  copiedNoteId,
  copiedPinId,
  copiedPortalId,
  copiedTagId,
  copiedWithContentId,
  copiedZibId,
} from "../../clipboard/copied_note.ts";
import type { KeptPlace } from "../../line/kept_place.ts";
import type { LinePaste } from "../../line/line_inputs.ts";
import { noteOfLink } from "../../references/note_links.ts";
import type { HierarchyEditorTreeController as Outline } from "../controller.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** A copied note that becomes more than a reference, or the nearest thing for which the text has room. Hold the keys. */
export async function pasteNote(
  paste: LinePaste,
  place: KeptPlace,
  outline: Outline,
  node: EditorTreeNode | undefined,
): Promise<unknown> {
  const { cell, holds, note = cell?.rowId } = place.line.inputs.place ?? {};
  const zib = await findCopied(paste, outline);
  // A text that only looks like a copied note, or one of another knowledge base, is a text.
  if (!zib) return place.insert([paste.text]);
  if (copiedTagId(paste) && note) {
    return outline.writes.add("pasteTag", () => outline.notes.tag([note], zib._id));
  }
  if (!holds?.has("reference")) return place.insert([zib.getKeyAsString()]);
  if (copiedPortalId(paste) && node && holds.has("portal")) return addPortal(zib._id, outline, node);
  // The words of a passage are wanted, and a way back to its page.
  if (copiedZibId(paste)) return place.insert([`${paste.text} `, { i: "q", _id: zib._id, pin: true }]);
  return place.insert(referenceTo(zib, paste));
}

/** Behind the line, or in place of an empty one. The caret goes on in it. */
export async function addPortal(zibId: string, outline: Outline, node: EditorTreeNode): Promise<void> {
  const { edits, focus, notes, sync, texts, writes } = outline;
  const isSelected = focus.selectedNodes.length > 0;
  const portalId = await writes.add("pastePortal", async () => {
    await texts.flush(node.zibId);
    return notes.addPortal(zibId, node.zibId, node.portalId);
  });
  await sync.whenDone();
  // Whoever has gone on to another line stays there.
  if (!portalId || (!isSelected && focus.node !== node)) return;
  focus.focusOnZib(portalId, zibId);
  if (!isSelected && edits.makesWay(node)) edits.removeLines([node], { keepFocus: true });
}

/**
 * Selected lines get the note as their tag, unless it was copied to be something else: a portal comes behind the last one, and what
 * would stand in a text gets a line there.
 */
export async function pasteNoteOntoLines(paste: LinePaste, outline: Outline): Promise<void> {
  const { notes, writes } = outline;
  const { selectedNodes } = outline.focus;
  const last = selectedNodes.at(-1);
  const noteId = copiedZibId(paste);
  const tagId = copiedTagId(paste) ?? noteId;
  // An address alone leads to a note, and makes no tag of it.
  if (!last || (noteId && noteOfLink(paste.text) === noteId)) return;
  if (tagId) {
    const zibIds = selectedNodes.map(({ zibId }) => zibId);
    await writes.add("pasteTagsOntoSelectedText", () => notes.tag(zibIds, tagId));
    return;
  }
  await holdingKeys(async () => {
    const zib = await findCopied(paste, outline);
    if (zib && copiedPortalId(paste) && outline.placeOf(last).holds.has("portal"))
      return addPortal(zib._id, outline, last);
    outline.clipboard.insertAt(last, [{ key: zib ? referenceTo(zib, paste) : [paste.text], children: [] }]);
  });
}

function findCopied(paste: LinePaste, { notes }: Outline): Promise<ZibObject | undefined> {
  return getZibCollection(notes.knowledgeBaseId).findOneAsync(copiedNoteId(paste));
}

function referenceTo({ _id, value }: ZibObject, paste: LinePaste): RichText {
  if (copiedPinId(paste)) return [{ i: "q", _id, pin: true }];
  return [{ i: "q", _id }, ...(copiedWithContentId(paste) && value?.length ? [": ", ...value] : [])];
}
