import { isUnmergeableByTags } from "#client/model/merging/known_duplicates.ts";
import { removeZibs } from "#client/model/removal/removal.ts";
import { cellsOfRow, getTableData, isDefinition, loadTableData } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { CellPlace } from "../cell_places.ts";

const { EMBEDDED_SEARCH_ID, TEMPLATE_ITEM_CHANGED_AFTER_CREATION, TEMPLATE_SOURCE_ID } = ZibFieldKeys;

/** The page of a row that was cut, and the row that its name goes to. */
interface PageMove {
  from: ZibObject;
  to: ZibObject;
  /** Else the row keeps its name: two texts would run together, or a line of another document would vanish from there. */
  isPossible: boolean;
}

/** Of the rows on which something hangs. To be asked before anything is written. */
export async function movesOfPages(
  names: readonly { from: CellPlace; to: CellPlace }[],
  tag: ZibObject,
): Promise<PageMove[]> {
  const collection = getZibCollection(tag.owner);
  const moves: PageMove[] = [];
  for (const places of names) {
    const from = await collection.findOneAsync(places.from.rowId);
    const to = await collection.findOneAsync(places.to.rowId);
    if (from && to && (await isInUse(from))) moves.push({ from, to, isPossible: await canMovePage(from, to, tag) });
  }
  return moves;
}

/** Whether somebody has written on its page, or refers to it elsewhere. */
async function isInUse(row: ZibObject): Promise<boolean> {
  if ((await row.referenceZibsAsync()).length > 0) return true;
  const lines = await linesOfPage(row);
  const below = await Promise.all(lines.map((line) => line.allDescendantsAsync()));
  return [...lines, ...below.flat()].some(
    (line) => !line.isEmpty() && (!line[TEMPLATE_SOURCE_ID] || line[TEMPLATE_ITEM_CHANGED_AFTER_CREATION]),
  );
}

async function canMovePage(from: ZibObject, to: ZibObject, tag: ZibObject): Promise<boolean> {
  if (from.parent !== tag._id || !to.isTextEmpty() || (await linesOfPage(to)).length > 0) return false;
  await Promise.all([from, to].map((row) => row.typeParentZibAsync()));
  return ![from, to].some(isUnmergeableByTags) && !(await to.isDescendantOfAsync(from));
}

/** With all that refers to the row. One that has kept some of the values in its table stays there, with its page. */
export async function movePage({ from, to }: PageMove, source: ZibObject, tag: ZibObject): Promise<void> {
  const collection = getZibCollection(from.owner);
  const [row, target] = await Promise.all([from, to].map(({ _id }) => collection.findOneAsync(_id)));
  await Promise.all([row?.childrenZibAsync(), loadTableData(source)]);
  const data = getTableData(source);
  if (!row || !target || !data) return;
  const { cells } = cellsOfRow(row);
  const isFilled = (cell: ZibObject | undefined) => !!cell?.value?.length || cell?.hasChildren() === true;
  const staysRow = data.visible.some((column) =>
    isDefinition(column) ? !!row.value?.length : isFilled(cells.get(column._id)),
  );
  if (staysRow) return;
  if (data.tag._id !== tag._id) {
    const blank = [...cells.values()].filter((cell) => !isFilled(cell));
    await removeZibs(blank, RemoveReason.CLEAR_TABLE_CELL, { skipLargeDeletionConfirmation: true });
    await row.removeTypeParent(data.tag, true);
  }
  // The one that takes its place would be listed there, and undo would bring it back as the last row.
  await row.removeFromPortal(source._id);
  await target.mergeAll([row], { askAboutValues: false });
}

/** Without its cells, and the list of what mentions it. */
async function linesOfPage(row: ZibObject): Promise<ZibObject[]> {
  const children = await row.childrenZibAsync();
  const slots = await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
  return children.filter((child, i) => !slots[i] && !child[EMBEDDED_SEARCH_ID]);
}
