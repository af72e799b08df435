import { translate } from "#client/runtime/translate.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import { namesIn } from "../../clipboard/unsettled_text.ts";
import { notices } from "../../line/needs.ts";
import type { OutlineParts } from "../editing/outline_parts.ts";
import type { NotesPort, Place } from "../notes/notes_port.ts";
import { contextBelow, type EditorTreeNode, isWithinAny, placeBelow, standTogether } from "../tree/editor_tree_node.ts";
import { type Cut, cutLines } from "./cut_lines.ts";
import { takeDocumentName } from "./document_name.ts";
import type { LineClipboard } from "./line_clipboard.ts";
import { createLines } from "./paste_into_zib.ts";

/** Into themselves they cannot move: then they stay marked. Those that were deleted since the cut come back as copies. */
export async function pasteCutLines(
  cut: Cut,
  lines: readonly CopiedLine[][],
  target: EditorTreeNode,
  clipboard: LineClipboard,
): Promise<void> {
  const { edits, focus, moves, notes, sync, tree, writes } = clipboard.parts;
  const { zibIds, portalId } = cut;
  const { parent, index } = clipboard.placeAfter(target);
  if (isWithinAny(parent, new Set(zibIds), notes)) {
    notices().warn(translate("Lines cannot be moved below themselves."));
    return;
  }
  cutLines.clearCutData();
  const isNamed = takeDocumentName(lines.flat(), target, clipboard.parts) !== undefined;
  const nodes = zibIds.flatMap((id) => tree.getNodeForZibAndPortal(id, portalId) ?? []);
  const isReplaced = target !== tree.root && !nodes.includes(target) && edits.isEmpty(target);
  const removeReplaced = isReplaced ? () => notes.remove([target.zibId], target.portalId) : undefined;
  const showEnd = (last = zibIds.at(-1)!) => {
    focus.focusOnZib(contextBelow(parent), last);
    if (isReplaced) tree.remove([target]);
  };
  if (!isNamed && nodes.length === zibIds.length && standTogether(nodes)) {
    void moves.moveBefore(nodes, { parent, index }, "pasteCutZibs", removeReplaced);
    showEnd();
    return;
  }
  await holdingKeys(async () => {
    await Promise.all([writes.whenIdle(), notes.loadAllBelow(zibIds)]);
    const present = zibIds.filter((id) => notes.exists(id));
    if (present.length === 0) return clipboard.insertCopies(target, lines.flat());
    const place = placeBelow(parent, index);
    const restore = present.length < zibIds.length ? await restoring(cut, lines, notes) : undefined;
    const written = writes.addAtOnce("pasteCutZibs", async () => {
      await notes.move(present, { portalId }, place);
      await restore?.(place);
      await removeReplaced?.();
      if (isNamed && zibIds[0] === present[0]) await nameDocumentAfter(zibIds[0], clipboard.parts);
    });
    showEnd(present.at(-1));
    await written;
    sync.recheck([parent]);
    await sync.whenDone();
    if (isNamed && !focus.node) focus.focusNear(tree.nodesAsList.length - 1);
  });
}

/** Its first line goes up into the title, with what hangs on it. To be called in a write. */
async function nameDocumentAfter(zibId: string, { notes, tree }: Pick<OutlineParts, "notes" | "tree">): Promise<void> {
  // It may have been written on since the cut.
  const { key, value } = notes.text(zibId);
  const isDocument = notes.look(zibId, tree.rootId).isDocument === true;
  if (value || key.length === 0 || isDocument || !notes.canMerge(zibId, tree.rootId)) return;
  const document = { portalId: tree.rootId, parentId: tree.rootId };
  await notes.move(notes.allChildren(zibId).zibIds, document, { ...document, afterId: zibId });
  await notes.writeText(tree.rootId, { key });
  await notes.merge(zibId, tree.rootId, { key: [] });
}

/** Answers what puts copies of the deleted lines between the others, which stand at the place already. */
async function restoring(
  { zibIds }: Cut,
  lines: readonly CopiedLine[][],
  notes: NotesPort,
): Promise<(place: Place) => Promise<void>> {
  await notes.findNamed(namesIn(lines.flat()));
  return async (place) => {
    let { afterId } = place;
    for (const [i, id] of zibIds.entries()) {
      if (notes.exists(id)) afterId = id;
      else afterId = (await createLines(notes, lines[i], { ...place, afterId })).at(-1)?.zib._id ?? afterId;
    }
  };
}
