import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { assignUnusedHighlightColor } from "../properties/option_colors.ts";
import { getZibIdsFromRichText } from "../rich_text/rich_text_store.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { IS_NOT_SHOWN_IN_EDITOR, KEY } = ZibFieldKeys;

/** Of a column, or below another option, in their order. From memory. */
export function optionsBelow(parent: ZibObject): ZibObject[] {
  const isOption = (zib: ZibObject) => !zib.isPortal() && !zib[IS_NOT_SHOWN_IN_EDITOR] && zib.getKeyAsString() !== "";
  return parent.childrenZibLazy().filter(isOption);
}

/** One that was made a moment ago by the same name is found. */
export async function createOption(parent: ZibObject, column: ZibObject, name: string): Promise<ZibObject> {
  const [id] = parent === column ? getZibIdsFromRichText(await column.getOrCreatePropertyOptionWithText([name])) : [];
  const option = await getZibCollection(column.owner).findOneAsync(id);
  return option ?? createChildZib(parent, { [KEY]: [name] });
}

/** To the place of another one, which makes room. */
export function moveOption(option: ZibObject, target: ZibObject): Promise<void> {
  return writeGuarantee("moveOption", async () => {
    const parent = await target.parentZibAsync();
    const siblings = (await parent?.childrenZibAsync())?.map(({ _id }) => _id) ?? [];
    const [from, to] = [siblings.indexOf(option._id), siblings.indexOf(target._id)];
    if (parent && from >= 0) await option.setParent(parent, from < to ? to + 1 : to);
  });
}

export async function cellsWithOption(option: ZibObject): Promise<ZibObject[]> {
  const naming = await option.referenceZibsAsync();
  return naming.filter((zib) => getZibIdsFromRichText(zib.value ?? []).includes(option._id));
}

export async function colorNewOptions(column: ZibObject): Promise<void> {
  for (const option of await column.childrenZibAsync()) {
    if (!option.getHighlightColor()) await assignUnusedHighlightColor(column, option);
  }
}
