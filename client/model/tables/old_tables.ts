import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { linkSearchPortalToTag, turnAdvancedTableIntoSimpleTable } from "./new_tables.ts";

const { EMBEDDED_SEARCH_ID, IS_NOT_SHOWN_IN_EDITOR, KEY } = ZibFieldKeys;

/** Older versions showed the notes with a tag below the tag. Such a table can't be moved, and has no place for its tag. */
export const isTableOfOldKind = (table: ZibObject): boolean => !!table[EMBEDDED_SEARCH_ID];

/** Lines of the tag that a table would hide, since it shows columns and rows only. */
export async function linesBesideTable(table: ZibObject): Promise<ZibObject[]> {
  const tag = await table.getTagForSearchPortalAsync();
  return ((await tag?.childrenZibAsync()) ?? []).filter(
    (child) =>
      !child[IS_NOT_SHOWN_IN_EDITOR] &&
      !child.isPortal() &&
      !child.getIsSlot() &&
      !child.typeParentsInclude(tag!._id) &&
      child.getKeyAsString().trim() !== "",
  );
}

/** It has to go elsewhere before the tag can stand in it. */
export async function standsInItsTag(table: ZibObject): Promise<boolean> {
  const tag = await table.getTagForSearchPortalAsync();
  return tag !== undefined && (await table.isDescendantOfAsync(tag));
}

/** The tag moves into its table. `home`: where the table goes first. */
export function convertPre119TagTableToStandalone(
  table: ZibObject,
  { home, makeSimple }: { home?: ZibObject; makeSimple?: boolean } = {},
): Promise<void> {
  return writeGuarantee("onTurnPre119TagsTableIntoStandaloneTable", async () => {
    const tag = await table.getTagForSearchPortalAsync();
    if (!tag) return;
    await table.update({ [EMBEDDED_SEARCH_ID]: undefined });
    await table.setViewType(SearchPortalViewType.TABLE);
    if (home) await table.setParent(home, 0);
    await linkSearchPortalToTag({ searchPortal: table, tag });
    await tag.setParent(table, 0, { allowAttachToPortal: true });
    await table.update({ [KEY]: tag.key ?? [] });
    if (makeSimple) await turnAdvancedTableIntoSimpleTable(table);
  });
}
