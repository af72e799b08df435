/*
 * Builds the two kinds of table that a card can ask for and returns the note of the table. A
 * simple table is made in one call from cells that were read beforehand. A tag table grows in
 * steps that depend on each other: the table, its tag, the columns, their order and card settings,
 * then the rows. Its cells are gathered in one list and written last, when the ids of rows and
 * columns are known.
 */
import { createSimpleTableFromRows, linkSearchPortalToTag } from "#client/model/tables/new_tables.ts";
import { createRows, orderRows, writeCellsOfTag } from "#client/model/tables/row_writing.ts";
import { addSuggestedColumns } from "#client/model/tables/suggested_columns.ts";
import { joinNames, valueFromText } from "#client/model/tables/table_edits.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { findSharedNote } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { GenerateCards, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { AgentCard, TableColumn } from "./agent_card.ts";
import { textOfCell } from "./draft_lines.ts";

const { ENABLE_AI_AUTOFILL_FOR_COLUMN, ENABLE_TEXT_TO_SPEECH_FOR_COLUMN, GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;

type TableCard = Extract<AgentCard, { kind: "simple_table" | "tag_table" }>;

/**
 * A mark in the text counts as a note only if findSharedNote finds that note in this knowledge
 * base.
 */
export const readCell = (text: string, knowledgeBaseId: string): Promise<RichText> =>
  textOfCell(text, async (zibId) => (await findSharedNote(zibId, knowledgeBaseId)) !== undefined);

/** At the top level, for the caller to move. In a write. */
export async function createTable(card: TableCard, fields: Partial<ZibDocument>): Promise<ZibObject> {
  if (card.kind === "tag_table") return createTagTable(card, fields);
  // The first row becomes the header. Cells are read at the same time, but Promise.all keeps them
  // in the order of the card.
  const rows = card.rows.map(async (texts, index) => ({
    cells: await Promise.all(texts.map((text) => readCell(text, card.knowledgeBaseId))),
    isHeader: index === 0,
  }));
  return createSimpleTableFromRows(await Promise.all(rows), card.knowledgeBaseId, fields);
}

/** Its rows have a tag of their own, so they are found wherever they stand, and its columns have types. */
async function createTagTable(
  { columns: [primary, ...others], rows, knowledgeBaseId }: Extract<TableCard, { kind: "tag_table" }>,
  fields: Partial<ZibDocument>,
): Promise<ZibObject> {
  const table = await createZib(knowledgeBaseId, fields);
  await table.setViewType(SearchPortalViewType.TABLE);
  // The tag stands for the primary column: it bears that column's name, and below its id is used
  // as the columnId of the names.
  const tag = await createChildZib(table, { [ZibFieldKeys.KEY]: [primary?.name ?? ""] });
  await tag.addPowerupByCode(BuiltInPowerupCode.UsedAsTag);
  await tag.setIsDocument(true);
  await linkSearchPortalToTag({ searchPortal: table, tag });
  // Only the other columns are added here. Their notes are read back from the tag afterwards, to
  // learn their ids.
  await addSuggestedColumns(table, { primaryColumnName: primary?.name, columns: others.map(asSuggested) });
  // The primary column has no slot, so its settings are stored on the tag. A flag that is missing
  // is written as false.
  await tag.update({
    [ENABLE_AI_AUTOFILL_FOR_COLUMN]: primary?.shouldAIAutofill === true,
    [ENABLE_TEXT_TO_SPEECH_FOR_COLUMN]: primary?.shouldEnableTTS === true,
    ...(primary?.shouldEnableCards && { [GENERATE_CARDS_FOR_COLUMN]: directionOf(primary) }),
  });
  const byName = new Map((await tag.slotsOfThisTagAsync()).map((column) => [column.getKeyAsString(), column]));
  // Pairs each column of the card with its slot by name. One without a slot is left out of the
  // order, the card settings and the cells.
  const made = others.flatMap((column) => {
    const zib = byName.get(column.name);
    return zib ? [{ column, zib }] : [];
  });
  await tag.setColumnOrderInTable([tag, ...made.map(({ zib }) => zib)]);
  // Cells take it over when they are made.
  for (const { column, zib } of made) {
    if (column.shouldEnableCards) await table.setCardsOfTableColumn(zib, directionOf(column));
  }
  // Row n of the card is matched with lines[n] from here on, so both must stay in the same order.
  const lines = await createRows(tag, rows.length, (ids) => orderRows(table, ids, ids));
  const names = await Promise.all(rows.map(({ name }) => readCell(name, knowledgeBaseId)));
  const cells = names.map((text, row) => ({ rowId: lines[row]!._id, columnId: tag._id, text }));
  for (const { column, zib } of made) {
    for (const [row, { cells: given }] of rows.entries()) {
      // A cell may be missing, one text or a list. [" Anna ", ""] becomes ["Anna"], and a missing
      // cell an empty list.
      const values = [given[column.name] ?? []]
        .flat()
        .map((value) => value.trim())
        .filter(Boolean);
      // Before a ";", "Berg, Anna" is one option, also where it stands alone.
      const options = column.type === "multi_select" && values.map((value) => `${value};`).join("");
      // For "multi_select", "Berg, Anna" and "Li" become "Berg, Anna;Li;". For "single_select"
      // only the first value counts, and the other types get all values joined.
      const text = column.type === "single_select" ? values[0] : options || joinNames(values);
      if (!text) continue;
      // A column without a type is treated as text, so its cells go through readCell and can name
      // notes.
      const isChoice = column.type !== undefined && column.type !== "text";
      const value = isChoice ? await valueFromText(text, zib) : await readCell(text, knowledgeBaseId);
      cells.push({ rowId: lines[row]!._id, columnId: zib._id, text: value });
    }
  }
  await writeCellsOfTag(tag, cells, new Set(lines.map(({ _id }) => _id)));
  return table;
}

/**
 * Passes a column on with its options renamed to options_for_select, as a copy. The key is absent
 * when there are none.
 */
const asSuggested = ({ options, ...column }: TableColumn) => ({
  ...column,
  ...(options && { options_for_select: [...options] }),
});

/**
 * A column with no direction gets forward cards.
 */
const directionOf = ({ cardDirection }: TableColumn) =>
  cardDirection === "backward"
    ? GenerateCards.BACKWARD
    : cardDirection === "both"
      ? GenerateCards.BOTH
      : GenerateCards.FORWARD;
