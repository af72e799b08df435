import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { makeOnce, OF_A_RUN, unusedPurpose } from "./made_notes.ts";

const { KEY, SIMPLE_TABLE, TYPE, TYPE_PARENT_DICT } = ZibFieldKeys;

/** A table made in the editor has the name of its tag. Answers the tag, or nothing for other portals. */
export async function takeNameOfTag(portal: ZibObject): Promise<ZibObject | undefined> {
  const tag = portal[SIMPLE_TABLE] && portal.isTableView() ? await portal.getTagForSearchPortalAsync() : undefined;
  const isThere = portal.refind({ reactive: false }) !== undefined;
  if (tag && isThere && !RichTextStore.equals(portal[KEY], tag[KEY]))
    await portal.update({ [KEY]: tag[KEY] ?? [] }, OF_A_RUN);
  return tag;
}

/** Unless something narrows such a table down, it always has a row to write in. */
export async function rowsOfSimpleTable(portal: ZibObject, rowIds: readonly string[]): Promise<readonly string[]> {
  const tag = await takeNameOfTag(portal);
  if (!tag) return rowIds;
  if (rowIds.length > 0 || !portal.isFlatListWithNoFiltersAndNoSearch()) return rowIds;
  const fields = { [TYPE]: ZibType.CONCEPT, [TYPE_PARENT_DICT]: { [tag._id]: { t: true } } };
  const purpose = await unusedPurpose(tag, `first row of ${portal._id}`);
  const row = await makeOnce(tag, purpose, fields, 0);
  return [row._id];
}
