import { dequal } from "dequal/lite";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { namedByKey } from "../properties/property_reading.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { isTextColumn } from "./table_data.ts";

const { CREATED_AT, FIELD_TYPE, VALUE } = ZibFieldKeys;

/** Two windows have made a cell each. Nobody has done this, so nobody takes back that they become one. */
export async function mergeTwinCells(row: ZibObject, columnId: string): Promise<void> {
  const column = await findColumn(row.owner, columnId);
  const twins = (await row.childrenZibAsync()).filter((child) => namedByKey(child) === columnId);
  const [oldest, ...others] = oldestFirst(twins);
  // Each drawing of the table asks again.
  if (!column || !oldest || fittingInto(oldest, others, column).length === 0) return;
  await writeGuarantee(`mergeTwinCells.${row._id}`, { pauseUndoRedo: true }, () => joinCells(oldest, others, column));
}

/** Before two rows become one: what the survivor holds comes first, and is what tables show of two values that both stay. */
export async function joinCellsOfRows(survivor: ZibObject, merged: ZibObject): Promise<void> {
  const own = new Map<string | undefined, ZibObject>();
  for (const cell of oldestFirst(await survivor.childrenZibAsync()).reverse()) own.set(namedByKey(cell), cell);
  for (const cell of oldestFirst(await merged.childrenZibAsync())) {
    const columnId = namedByKey(cell);
    const first = columnId && own.get(columnId);
    const column = first && (await findColumn(survivor.owner, columnId));
    if (!column) continue;
    await joinCells(first, [cell], column);
    const createdAt = cell.refind({ reactive: false })?.[CREATED_AT];
    if (createdAt && createdAt <= (first[CREATED_AT] ?? 0)) await first.update({ [CREATED_AT]: createdAt - 1 });
  }
}

async function findColumn(owner: string, columnId: string): Promise<ZibObject | undefined> {
  const column = await getZibCollection(owner).findOneAsync(columnId);
  return column?.getIsSlot() ? column : undefined;
}

/** What was written into either of them stays. */
async function joinCells(first: ZibObject, others: readonly ZibObject[], column: ZibObject): Promise<void> {
  const fitting = fittingInto(first, others, column);
  if (fitting.length === 0) return;
  const texts = distinct([first, ...fitting].flatMap(({ value }) => (value?.length ? [value] : [])));
  if (!(await first.mergeAll(fitting, { askAboutValues: false })) || texts.length < 2) return;
  const joined = isTextColumn(column)
    ? texts.flatMap((text, i) => (i > 0 ? [" ", ...text] : text))
    : distinct(texts.flat());
  await first.update({ [VALUE]: joined });
}

/** The others whose values have room in the first. Of two numbers or days one would be lost: such a line stays. */
function fittingInto(first: ZibObject, others: readonly ZibObject[], column: ZibObject): ZibObject[] {
  if (isTextColumn(column) || columnKindOf(column[FIELD_TYPE]).hasSeveral) return [...others];
  let held: RichText = first.value ?? [];
  return others.filter(({ value }) => {
    if (held.length === 0) held = value ?? [];
    return !value?.length || dequal(value, held);
  });
}

const distinct = <T>(values: readonly T[]): T[] =>
  values.filter((value, i) => values.findIndex((other) => dequal(other, value)) === i);
