import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { fieldsOfCopy } from "../moves/duplication.ts";
import { powerupSlotStoreKey } from "../powerups/registry.ts";
import { isSelectProperty } from "../properties/property_writing.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** An item of a template, and the copy of it in the instance: one that is there, or one to be made. */
export interface PlannedItem {
  item: ZibObject;
  copyId: string;
  copyParentId: string;
  copy?: ZibObject;
  /** The copy is a value of this property. */
  isProperty: boolean;
  /** It stands in a table that somebody has written in, or is that table. */
  isOfUser: boolean;
}

/** What applying a template to an instance comes to, worked out before anything is written. */
export interface TemplatePlan {
  /** Parents before children. */
  items: PlannedItem[];
  /** What a reference is in the copies: the instance stands for the tag, a copy for its item. */
  mapId(id: string): string;
  /** Tags are not references: a copy has the tags of its item. Only those that are items themselves have copies too. */
  mapTag(id: string): string;
}

const {
  EMBEDDED_SEARCH_ID,
  KEY,
  POWERUP_SLOTS,
  TEMPLATE_ITEM_CHANGED_AFTER_CREATION,
  TEMPLATE_SOURCE_ID,
  TYPE,
  TYPE_PARENT_DICT,
  VALUE,
} = ZibFieldKeys;

export async function planTemplate(template: ZibObject, instance: ZibObject): Promise<TemplatePlan> {
  const tag = await template.parentZibAsync();
  const copies = tag ? await copiesIn(instance, tag) : new Map<string, ZibObject>();
  const copyIds = new Map([[template._id, instance._id]]);
  if (tag) copyIds.set(tag._id, instance._id);
  const items: PlannedItem[] = [];
  const collect = async (parent: ZibObject, copyParentId: string, isInTableOfUser = false) => {
    const areColumns = await isTagOfTable(parent);
    const isProperty = (item: ZibObject) => item.getIsSlot() && !areColumns;
    for (const item of await itemsBelow(parent, template)) {
      if (copyIds.has(item._id)) continue;
      const copy = copies.get(item._id);
      // What is not in it any more, or came into the template later, has no place in it.
      if (isInTableOfUser && !copy) continue;
      const isOfUser = isInTableOfUser || (!!copy?.isTableView() && (await isChangedTable(copy)));
      const copyId = copy?._id ?? generateId();
      copyIds.set(item._id, copyId);
      items.push({ item, copyId, copyParentId, copy, isProperty: isProperty(item), isOfUser });
      // What has a template of its own follows that one.
      const hasOwnTemplate = copy && (await copy.getAppliedTemplatesAsync()).length > 0;
      if (!hasOwnTemplate && !(isProperty(item) && isSelectProperty(item))) await collect(item, copyId, isOfUser);
    }
  };
  await collect(template, instance._id);
  const mapId = (id: string) => copyIds.get(id) ?? id;
  return { items, mapId, mapTag: (id) => (id === tag?._id || id === template._id ? id : mapId(id)) };
}

/**
 * A table is one thing: a column or a row alone says nothing. The first row of an empty table comes by itself, and is no change.
 */
export async function isChangedTable(table: ZibObject): Promise<boolean> {
  const isBlankRow = (zib: ZibObject) =>
    zib.typeParentIds().length > 0 && RichTextStore.empty(zib.key) && !zib.value?.length;
  // Who opens a row as a document gets a list of what mentions it.
  const isMadeByItself = (zib: ZibObject) => !!zib[EMBEDDED_SEARCH_ID] || isBlankRow(zib);
  return [table, ...(await table.allDescendantsAsync())].some(
    (zib) => zib[TEMPLATE_ITEM_CHANGED_AFTER_CREATION] || (!zib[TEMPLATE_SOURCE_ID] && !isMadeByItself(zib)),
  );
}

/**
 * What the copy of an item is like. The value of a property begins empty, unless values are wanted too. Without any, what is typed at the
 * end of the line would be a longer name.
 */
export function fieldsForCopy(
  { item, isProperty }: PlannedItem,
  { mapId, mapTag }: TemplatePlan,
  copyValues = false,
): Partial<ZibDocument> {
  const like = fieldsOfCopy(item, mapId);
  untick(like);
  const source = { [TEMPLATE_SOURCE_ID]: item._id };
  const tags = Object.entries(item[TYPE_PARENT_DICT] ?? {}).map(([id, entry]) => [mapTag(id), { ...entry }]);
  if (!isProperty)
    return { ...like, ...(tags.length > 0 && { [TYPE_PARENT_DICT]: Object.fromEntries(tags) }), ...source };
  return {
    [KEY]: RichTextStore.createRichTextWithSingleReference(item),
    [TYPE]: ZibType.DESCRIPTOR,
    [VALUE]: (copyValues && like[VALUE]) || [],
    ...source,
  };
}

/** What was done once in the template itself is still to be done in each note. */
function untick(copy: Partial<ZibDocument>): void {
  const status = copy[POWERUP_SLOTS]?.[powerupSlotStoreKey(BuiltInPowerupCode.Todo, PowerupSlotCodes.Todo.Status)];
  if (status?.v?.s === "Finished") status.v = { v: ["Unfinished"], s: "Unfinished" };
}

/** The Zibs in the instance that were made from something, by its id. Instances of the tag within it are left alone. */
async function copiesIn(instance: ZibObject, tag: ZibObject): Promise<Map<string, ZibObject>> {
  const copies = new Map<string, ZibObject>();
  const collect = async (parent: ZibObject) => {
    for (const child of await parent.childrenZibAsync()) {
      if (child[EMBEDDED_SEARCH_ID] || child.typeParentsInclude(tag._id)) continue;
      await child.getSlotThisRepresentsAsync();
      const source = child.getTemplateSourceId();
      if (source && !copies.has(source)) copies.set(source, child);
      await collect(child);
    }
  };
  await collect(instance);
  return copies;
}

async function itemsBelow(parent: ZibObject, template: ZibObject): Promise<ZibObject[]> {
  const items = (await parent.childrenZibAsync()).filter(
    (item) => !item[EMBEDDED_SEARCH_ID] && !item.typeParentsInclude(template._id),
  );
  // What another template has put here is put into the copy by that one.
  const sourceIds = items.flatMap((item) => item[TEMPLATE_SOURCE_ID] ?? []);
  const sources = new Set((await getZibCollection(template.owner).findManyAsync(sourceIds)).map(({ _id }) => _id));
  return items.filter((item) => !sources.has(item[TEMPLATE_SOURCE_ID] ?? ""));
}

/** The columns of a table that stands in the template are copied as they are. */
async function isTagOfTable(zib: ZibObject): Promise<boolean> {
  const table = await zib.parentZibAsync();
  return zib.isSimpleTableTag() || (!!table?.isTableView() && (await table.getTagForSearchPortalAsync()) === zib);
}
