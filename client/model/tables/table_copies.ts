import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { copySubtree, fieldsOfCopy } from "../moves/duplication.ts";
import { keepCopiedDrawings } from "../payloads/copied_drawings.ts";
import { createChildZib, createZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { linkSearchPortalToTag } from "./new_tables.ts";
import { isTableOfOldKind } from "./old_tables.ts";
import { createRows, orderRows } from "./row_writing.ts";
import { isSimpleTable, rowsOfTable } from "./table_data.ts";

const { EMBEDDED_SEARCH_ID, PORTAL_DIRECTLY_INCLUDED_ZIB } = ZibFieldKeys;

/** Another look at the same notes; the columns without rows; or everything anew. */
export type TableCopyKind = "view" | "structure" | "contents";

/** Right behind the table. What is written into a copy with a tag of its own changes nothing in the original. */
export function duplicateTable(table: ZibObject, kind: TableCopyKind): Promise<ZibObject> {
  return writeGuarantee("duplicateTable", async () => {
    const [parent, tag] = await Promise.all([table.parentZibAsync(), table.getTagForSearchPortalAsync()]);
    const position = (table.positionAmongSiblings() ?? 0) + 1;
    const fields = { ...fieldsOfCopy(table), [EMBEDDED_SEARCH_ID]: undefined };
    const copy = await (parent ? createChildZib(parent, fields, position) : createZib(table.owner, fields));
    return fillCopy(table, tag, copy, kind);
  });
}

/** The whole table, as a note that has no text yet, and nothing below it. */
export function copyTableInto(copy: ZibObject, table: ZibObject): Promise<ZibObject> {
  return writeGuarantee("copyTableInto", async () => {
    await copy.update({ ...fieldsOfCopy(table), [EMBEDDED_SEARCH_ID]: undefined });
    return fillCopy(table, await table.getTagForSearchPortalAsync(), copy, "contents");
  });
}

async function fillCopy(
  table: ZibObject,
  tag: ZibObject | undefined,
  copy: ZibObject,
  kind: TableCopyKind,
): Promise<ZibObject> {
  const tagOfCopy = kind !== "view" && tag ? await copyTag(table, tag, copy, kind === "contents") : tag;
  // Older tables show the notes with the tag above them. That would be the one of the original.
  if (isTableOfOldKind(table) && tagOfCopy) {
    await copy.setViewType(SearchPortalViewType.TABLE);
    await linkSearchPortalToTag({ searchPortal: copy, tag: tagOfCopy });
  }
  await copy.runSearchPortalQuery({ forceRun: true });
  return copy;
}

async function copyTag(table: ZibObject, tag: ZibObject, copy: ZibObject, withRows: boolean): Promise<ZibObject> {
  const newTag = await createChildZib(copy, fieldsOfCopy(tag));
  // It may stand below the tag itself.
  const copyIds = new Map([[copy._id, copy._id]]);
  const mapId = await copySubtree(tag, newTag, { instances: withRows ? "copied" : "leftOut", copyIds });
  // It names its columns and templates, which have their copies only now.
  await newTag.update(fieldsOfCopy(tag, mapId));
  await keepPrivate(newTag, tag);
  if (withRows) await table.directlyIncludedZibAsync();
  const rows = withRows ? await getZibCollection(table.owner).findManyAsync(rowsOfTable(table)) : [];
  // Rows that live in other documents come too, but to the new table, with values for its columns.
  for (const row of await fromAbove(rows)) {
    // It may have come with another row.
    if (copyIds.has(row._id)) continue;
    const newRow = await createChildZib(newTag, fieldsOfCopy(row, mapId));
    await keepPrivate(newRow, row);
    await copySubtree(row, newRow, { copyIds });
    await keepCopiedDrawings(newRow);
  }
  await copy.update({ ...fieldsOfCopy(table, mapId), [EMBEDDED_SEARCH_ID]: undefined });
  if (!withRows) await copy.update({ [PORTAL_DIRECTLY_INCLUDED_ZIB]: undefined });
  // It would make its first row by itself, and undo would leave the table for the sake of that.
  if (!withRows && isSimpleTable(table)) await createRows(newTag, 1, (ids) => orderRows(copy, ids, ids));
  return newTag;
}

/** It may have stood in something private, and the new table need not. */
async function keepPrivate(copy: ZibObject, original: ZibObject): Promise<void> {
  const isOpen = !copy.getHasAncestorWithPrivatePowerup();
  if (isOpen && original.getHasAncestorWithPrivatePowerup()) await copy.setIsPrivate(true);
}

async function fromAbove(zibs: readonly ZibObject[]): Promise<ZibObject[]> {
  const depths = new Map(
    await Promise.all(zibs.map(async (zib) => [zib, (await zib.getAncestorsAsync()).length] as const)),
  );
  return zibs.toSorted((one, other) => depths.get(one)! - depths.get(other)!);
}
