import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { assignUnusedHighlightColor } from "../properties/option_colors.ts";
import { isNoteProperty, isSelectProperty, selectTagIdOf } from "../properties/property_writing.ts";
import { removeZibs } from "../removal/removal.ts";
import { getZibIdsFromRichText, isRichTextZibReferenceItem } from "../rich_text/rich_text_store.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { IS_NOT_SHOWN_IN_EDITOR, KEY, VALUE } = ZibFieldKeys;

/** Of a column, or below another option, in their order. From memory. */
export function optionsBelow(parent: ZibObject): ZibObject[] {
  const isOption = (zib: ZibObject) => !zib.isPortal() && !zib[IS_NOT_SHOWN_IN_EDITOR] && zib.getKeyAsString() !== "";
  return parent.childrenZibLazy().filter(isOption);
}

/** All values that the cells of a column may have. Where any note may be one, nobody could list them. */
export async function optionsForCells(column: ZibObject): Promise<ZibObject[]> {
  const tag = await getZibCollection(column.owner).findOneAsync(selectTagIdOf(column));
  if (tag) return tag.typeChildrenZibAsync();
  if (isNoteProperty(column) || !isSelectProperty(column)) return [];
  await column.childrenZibAsync();
  return optionsBelow(column);
}

const MOST_TOKENS = 10_000;
/** Of the usual tokenizers, for most languages. */
const LETTERS_IN_TOKEN = 4;

/** How many options of a column an AI that fills it gets to see, when they are too many for it. */
export function autofillOptionBudget(
  options: readonly ZibObject[],
): { sentCount: number; totalCount: number } | undefined {
  let tokens = 0;
  const sentCount = options.findIndex((option) => {
    tokens += (option.getKeyAsString().length + 1) / LETTERS_IN_TOKEN;
    return tokens > MOST_TOKENS;
  });
  return sentCount < 0 ? undefined : { sentCount, totalCount: options.length };
}

/** One that was made a moment ago by the same name is found. */
export async function createOption(parent: ZibObject, column: ZibObject, name: string): Promise<ZibObject> {
  const [id] = parent === column ? getZibIdsFromRichText(await column.getOrCreatePropertyOptionWithText([name])) : [];
  const option = await getZibCollection(column.owner).findOneAsync(id);
  if (option) return option;
  const made = await createChildZib(parent, { [KEY]: [name] });
  await assignUnusedHighlightColor(parent, made);
  return made;
}

/** With the name of another one, it becomes one with that: a filter would find the rows of only one of them. */
export function renameOption(option: ZibObject, name: string): Promise<void> {
  return writeGuarantee("renameOption", async () => {
    const parent = await option.parentZibAsync();
    await parent?.childrenZibAsync();
    const twin =
      parent && optionsBelow(parent).find((each) => each._id !== option._id && each.getKeyAsString() === name);
    if (!twin) return void (await option.update({ [KEY]: [name] }));
    const cells = await cellsWithOption(option);
    const withBoth = cells.filter(({ value = [] }) => getZibIdsFromRichText(value).includes(twin._id));
    await takeFromCells(withBoth, new Set([option._id]));
    await twin.mergeAll([option], { askAboutValues: false });
  });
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

/** Cells that name the option or one below it. Other lines may refer to it too: their words are the user's own. */
export async function cellsWithOption(option: ZibObject): Promise<ZibObject[]> {
  const options = [option, ...(await option.allDescendantsAsync())];
  const ids = new Set(options.map(({ _id }) => _id));
  const naming = (await Promise.all(options.map((each) => each.referenceZibsAsync()))).flat();
  const slots = await Promise.all(naming.map((zib) => zib.getSlotThisRepresentsAsync()));
  const cells = naming.filter((zib, i) => slots[i] && getZibIdsFromRichText(zib.value ?? []).some((id) => ids.has(id)));
  return [...new Set(cells)];
}

async function takeFromCells(cells: readonly ZibObject[], optionIds: ReadonlySet<string>): Promise<void> {
  for (const cell of cells) {
    const rest = (cell.value ?? []).filter((item) => !isRichTextZibReferenceItem(item) || !optionIds.has(item._id));
    await cell.update({ [VALUE]: rest });
  }
}

/** With the options below it, and from all cells. */
export async function removeOption(option: ZibObject): Promise<void> {
  await removeZibs([option], RemoveReason.EDITOR_REMOVE_IN_RANGE, { skipLargeDeletionConfirmation: true });
}
