import { translate } from "#client/runtime/translate.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import { namesIn } from "../../clipboard/unsettled_text.ts";
import { notices } from "../../line/needs.ts";
import type { OutlineParts } from "../editing/outline_parts.ts";
import type { NotesPort, Place } from "../notes/notes_port.ts";
import { contextBelow, type EditorTreeNode, isWithinAny, placeBelow, standTogether } from "../tree/editor_tree_node.ts";
import { takeDocumentName } from "./document_name.ts";
import type { LineClipboard } from "./line_clipboard.ts";
import { createLines } from "./paste_into_zib.ts";
import { cutMoves } from "./stored_cut.ts";
import { type Cut, type CutLines, waitingCut } from "./waiting_cut.ts";

/** Into themselves they cannot move: then they stay marked. Those that were deleted since the cut come back as copies. */
export async function pasteCutLines(
  cut: Cut & CutLines,
  lines: readonly CopiedLine[][],
  target: EditorTreeNode,
  clipboard: LineClipboard,
): Promise<void> {
  const { edits, focus, moves, notes, sync, tree, writes } = clipboard.parts;
  const { zibIds, portalId } = cut;
  // While this file was read, another window may have taken the line away. They stay marked.
  if (!tree.has(target)) return;
  const { parent, index } = clipboard.placeAfter(target);
  if (isWithinAny(parent, new Set(zibIds), notes)) {
    notices().warn(translate("Lines cannot be moved below themselves."));
    return;
  }
  waitingCut.end(cut);
  // A table comes with its name, a portal with its lines: neither is a line that could be the title.
  const isNamed = lines[0]?.length === 1 && takeDocumentName(lines.flat(), target, clipboard.parts) !== undefined;
  const nodes = zibIds.flatMap((id) => tree.getNodeForZibAndPortal(id, portalId) ?? []);
  const isReplaced = target !== tree.root && !nodes.includes(target) && edits.makesWay(target);
  const removeReplaced = async () => {
    if (isReplaced) await edits.removeReplaced(target);
  };
  const showEnd = (last = zibIds.at(-1)!) => {
    clipboard.tellWhereAdded(target, last);
    focus.focusOnZib(contextBelow(parent), last);
    if (isReplaced) tree.remove([target]);
  };
  if (!isNamed && nodes.length === zibIds.length && standTogether(nodes)) {
    void moves.moveBefore(nodes, { parent, index }, "pasteCutZibs", () => {
      cutMoves(cut);
      return removeReplaced();
    });
    showEnd();
    return;
  }
  await holdingKeys(async () => {
    await Promise.all([writes.whenIdle(), notes.loadAllBelow(zibIds)]);
    const present = zibIds.filter((id) => notes.exists(id));
    if (present.length === 0) return clipboard.insertCopies(target, lines.flat());
    const place = placeBelow(parent, index);
    const move = await movingCut(cut, lines, notes);
    const written = writes.addAtOnce("pasteCutZibs", async () => {
      await move(place);
      await removeReplaced();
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
  const { isAnsweredBelow, isDocument } = notes.look(zibId, tree.rootId);
  if (value || key.length === 0 || isDocument || !notes.canMerge(zibId, tree.rootId)) return;
  const document = { portalId: tree.rootId, parentId: tree.rootId };
  await notes.move(notes.allChildren(zibId).zibIds, document, { ...document, afterId: zibId, withQuestion: true });
  await notes.writeText(tree.rootId, { key });
  await notes.merge(zibId, tree.rootId, { key: [] }, isAnsweredBelow);
}

/** Answers what moves them, in a write. Those that were deleted since the cut come back between the others, as copies. */
export async function movingCut(
  cut: Cut & CutLines,
  lines: readonly CopiedLine[][],
  notes: NotesPort,
): Promise<(place: Place) => Promise<string[]>> {
  const { portalId, zibIds } = cut;
  await notes.loadAllBelow(zibIds);
  const present = zibIds.filter((id) => notes.exists(id));
  if (present.length < zibIds.length) await notes.findNamed(namesIn(lines.flat()));
  return async (place) => {
    await notes.move(present, { portalId }, place);
    const arrived: string[] = [];
    for (const [i, id] of zibIds.entries()) {
      const afterId = arrived.at(-1) ?? place.afterId;
      if (notes.exists(id)) arrived.push(id);
      else arrived.push(...(await createLines(notes, lines[i], { ...place, afterId })).map(({ zib }) => zib._id));
    }
    cutMoves(cut);
    return arrived;
  };
}
