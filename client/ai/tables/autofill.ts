import { AiPromptBucket } from "#client/ai_calls/calls/ai_call.ts";
import type { AiCallError, AiErrorHandlers } from "#client/ai_calls/calls/ai_call_error.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { writeAllEdits } from "#client/editor/outline/notes/write_queue.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { isSelectProperty } from "#client/model/properties/property_writing.ts";
import { writeCellsOfTag } from "#client/model/tables/row_writing.ts";
import { isDefinition, noteOfCell, writeCell } from "#client/model/tables/table_data.ts";
import { autofillOptionBudget, optionsForCells } from "#client/model/tables/table_options.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature } from "#client/settings/ai_features.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { readReplyLines, toNewLine } from "../ask/reply_lines.ts";
import { cleanCellReply, instructionsForSelect, readSelectReply, type SelectRules } from "./cell_reply.ts";

const {
  AI_DATA,
  ENABLE_AI_AUTOFILL_FOR_COLUMN: IS_FILLED,
  ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG: CONFIG,
  FIELD_TYPE,
  SELECT_SOURCE_TYPE,
} = ZibFieldKeys;

const isAutofillColumnType = (column: ZibObject): boolean => columnKindOf(column[FIELD_TYPE]).canBeFilled === true;

interface Cell {
  row: ZibObject;
  column: ZibObject;
  tag: ZibObject;
  /** Somebody waits for it, and hears of failures. What runs by itself asks once for each cell. */
  isAskedFor: boolean;
}

interface FilledCell extends Pick<Cell, "row" | "column"> {
  content: string;
}

/** After many rows, whoever has asked may look elsewhere. */
const LONG_ENOUGH_TO_READ_MS = 20_000;
/** Who waits longer than this has to see that something happens. */
const SEEMS_AT_ONCE_MS = 300;

/** The cells of one note that are empty, in all columns that are to be filled. Nobody has asked for it, so nobody hears of it. */
export async function autofillZibColumns(row: ZibObject): Promise<void> {
  for (const tag of await row.typeParentZibAsync()) {
    const columns = (await tag.slotsOfThisTagAsync()).filter((column) => column[IS_FILLED]);
    for (const column of columns) await fillCell({ row, column, tag, isAskedFor: false });
  }
}

/** One row after the other. Undo is for what people write meanwhile: all that was filled is taken back at once. */
export async function autofillColumn(column: ZibObject, tag: ZibObject): Promise<void> {
  const rows = await tag.typeChildrenZibAsync();
  let id: string | undefined;
  const timer = setTimeout(() => {
    const text = translate("“{{columnName}}” is being filled…", { columnName: nameOf(column) });
    id = toast.info(text, { autoClose: false });
  }, SEEMS_AT_ONCE_MS);
  const filled = await fillRows(rows, column, tag);
  clearTimeout(timer);
  const { length: count } = filled;
  if (count === 0) {
    if (id) toast.dismiss(id);
    return;
  }
  toast.info(
    count === 1 ? translate("1 cell was filled.") : translate("{{count, number}} cells were filled.", { count }),
    {
      id,
      action: { label: translate("Undo"), run: () => void emptyCells(filled, tag) },
      autoClose: LONG_ENOUGH_TO_READ_MS,
    },
  );
}

/** Until something fails that would fail again. */
async function fillRows(rows: readonly ZibObject[], column: ZibObject, tag: ZibObject): Promise<FilledCell[]> {
  const filled: FilledCell[] = [];
  for (const [i, row] of rows.entries()) {
    try {
      const cell = await fillCell({ row, column, tag, isAskedFor: true });
      if (cell) filled.push(cell);
    } catch (error) {
      const { type = "unknown" } = error as Partial<AiCallError>;
      if (type === "input-length") continue;
      console.warn("AI autofill stopped the column after a failure", type, rows.length - i);
      break;
    }
  }
  return filled;
}

/** Only those that are still as they were filled. */
async function emptyCells(filled: readonly FilledCell[], tag: ZibObject): Promise<void> {
  await writeAllEdits();
  await writeGuarantee("emptyFilledCells", { isUserEdit: true }, async () => {
    const unchanged: FilledCell[] = [];
    for (const cell of filled) if (isThere(cell) && (await contentOf(cell)) === cell.content) unchanged.push(cell);
    const cells = unchanged.map(({ row, column }) => ({ rowId: row._id, columnId: column._id, text: [] }));
    await writeCellsOfTag(tag, cells, new Set());
  });
}

const underWay = new Set<string>();

/** A new row and its column may ask at the same time. */
async function fillCell(cell: Cell): Promise<FilledCell | undefined> {
  const key = [cell.row.owner, cell.row._id, cell.column._id].join();
  if (underWay.has(key)) return undefined;
  underWay.add(key);
  try {
    return await fillEmptyCell(cell);
  } finally {
    underWay.delete(key);
  }
}

/** What is noted beside a cell. Definitions stand in the row itself, which has suggestions of other features, too. */
const notedOf = (column: ZibObject) =>
  isDefinition(column)
    ? { text: "FILLED_DEFINITION", isNotFound: "FILLED_DEFINITION_NOT_FOUND", rules: "FILLED_DEFINITION_RULES" }
    : { text: "SUGGESTED_DEFINITION", isNotFound: "SUGGESTED_DEFINITION_NOT_FOUND", rules: "SUGGESTED_BY_RULES" };

/** Empty for a column without any, as for what was found before they were noted. Where only its options may stand, one more is a new rule. */
async function rulesAsText(column: ZibObject): Promise<string> {
  const { customInstructions = "", preventAiFromAddingNewOptions: isRestricted = false } = column[CONFIG] ?? {};
  const instructions = customInstructions.trim();
  if (!isRestricted) return instructions && JSON.stringify([instructions, false]);
  return JSON.stringify([instructions, true, (await optionsForCells(column)).length]);
}

async function fillEmptyCell(cell: Cell): Promise<FilledCell | undefined> {
  const { row, column, tag, isAskedFor } = cell;
  if (!isThere(cell)) return undefined;
  const front = row.getKeyAsString().trim();
  // A model gets it without the names of private notes.
  const isNamed = [row, column].every((zib) => sharedName(zib).trim());
  if (!isNamed || !isAutofillColumnType(column) || (await isFilled(row, column))) return undefined;
  const known = (await noteOfCell(row, column))?.getAIData() ?? {};
  const noted = notedOf(column);
  const rulesNow = await rulesAsText(column);
  // Who asks after the rules have changed wants what follows from the new ones.
  const counts = !isAskedFor || (known[noted.rules] ?? "") === rulesNow;
  // Who has cleared a cell wants it empty.
  const wasFilled = known[noted.text] !== undefined && !isAskedFor;
  if (wasFilled || (counts && known[noted.isNotFound] === true)) return undefined;
  if (!Tracker.nonreactive(() => mayUseAi([row, column, tag], AiFeature.TabTables))) return undefined;

  const rules = isSelectProperty(column) ? await rulesOf(column) : undefined;
  if (rules?.isRestricted && rules.options.length === 0) {
    if (isAskedFor) warnOfMissingOptions(column);
    return undefined;
  }
  const kept = counts ? (known[noted.text] as RichText | undefined) : undefined;
  if (kept?.length) {
    // It goes with the name of the row, so there is nothing new to pay for.
    return writeInto(cell, async () => {
      const text = isOfLines(kept) && !rules && !isDefinition(column) ? kept[0] : undefined;
      if (text) await writeLines(await row.getOrCreateSlotChildAsync(column._id), text, column);
      else await writeCell(row, column, kept);
      return true;
    });
  }
  const output = await ask(cell, rules);
  if (output === undefined) return undefined;
  const values = rules ? readSelectReply(output, rules) : [cleanCellReply(output)].filter(Boolean);
  // What somebody is typing into the cell may be no note yet.
  await writeAllEdits();
  return writeInto(cell, async () => {
    // Somebody may have typed meanwhile, or meant another row.
    if ((await isFilled(row, column)) || row.getKeyAsString().trim() !== front) return false;
    const isOwnText = isDefinition(column);
    const written = isOwnText ? row : await row.getOrCreateSlotChildAsync(column._id);
    const hasLines = !rules && !isOwnText && isOfLines(values);
    if (hasLines) await writeLines(written, values[0]!, column);
    else if (values.length > 0) await writeCell(row, column, await textOf(column, values, rules !== undefined));
    // Lines are notes of their own, and the cell itself has no text then.
    const found = { [noted.text]: hasLines ? values : (written.value ?? []), [noted.isNotFound]: undefined };
    const result = values.length > 0 ? found : { [noted.isNotFound]: true };
    await written.update({ [AI_DATA]: { ...written.getAIData(), ...result, [noted.rules]: rulesNow } });
    return values.length > 0;
  });
}

/** What is written below a note that was removed meanwhile would bring it back. */
const isThere = ({ row, column }: Pick<Cell, "row" | "column">) =>
  [row, column].every((zib) => zib.refind({ reactive: false }));

/** `write` answers whether it has filled the cell. Undo leaves that alone: it comes between what people write themselves. */
function writeInto(cell: Cell, write: () => Promise<boolean>): Promise<FilledCell | undefined> {
  return writeGuarantee("updateCellForAIAutofill", { pauseUndoRedo: true }, async () =>
    isThere(cell) && (await write()) ? { ...cell, content: await contentOf(cell) } : undefined,
  );
}

/** The text of a cell and the lines in it, to be compared. */
async function contentOf({ row, column }: Pick<Cell, "row" | "column">): Promise<string> {
  const cell = await noteOfCell(row, column);
  const lines = cell && cell !== row ? await cell.allDescendantsAsync() : [];
  return JSON.stringify([cell?.value, lines.map(({ _id, key, value }) => [_id, key, value])]);
}

async function isFilled(row: ZibObject, column: ZibObject): Promise<boolean> {
  const cell = await noteOfCell(row, column);
  if (!cell || cell.value?.length) return cell !== undefined;
  if (cell !== row) return cell.isCellInListMode();
  // Its answers may stand in the lines below it.
  await row.childrenZibAsync();
  return !!row.getValueOrChildrenCardItemsAsText()?.trim();
}

const isOfLines = (text: RichText): text is [string] => typeof text[0] === "string" && text[0].includes("\n");

/** A cell with several lines has notes of its own. */
async function writeLines(cell: ZibObject, text: string, column: ZibObject): Promise<void> {
  const kind = { isCardItem: !!column[ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN] };
  const lines = readReplyLines(text).map((line) => ({ ...toNewLine(line), kind }));
  await createLines(getZibNotes(cell.owner), lines, { portalId: cell._id, parentId: cell._id });
}

/** Nothing for half an answer: nobody would see what it lacks, and the whole one may come another time. */
async function ask(
  { row, column, tag, isAskedFor }: Cell,
  rules: SelectRules | undefined,
): Promise<string | undefined> {
  const instructions = column[CONFIG]?.customInstructions?.trim();
  const errorHandlers: AiErrorHandlers = isAskedFor ? { "input-length": null } : silentAiErrors;
  const { output, wasCut } = await runAIPromptCallAsync({
    promptName: "fill_out_table_cell",
    promptVersion: 2,
    args: {
      context: sharedName(tag),
      concept: sharedName(row),
      descriptor: sharedName(column),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
      instructionsForColumnType: rules ? instructionsForSelect(rules) : "",
      customInstructions: instructions
        ? `<custom_instructions>You must also follow these instructions from the user: ${instructions}</custom_instructions>`
        : "",
    },
    aiArea: "Other",
    bucket: AiPromptBucket.TAB_COMPLETION,
    about: [row, column, tag],
    errorHandlers,
  });
  return wasCut ? undefined : output;
}

async function rulesOf(column: ZibObject): Promise<SelectRules> {
  const found = await optionsForCells(column);
  const sent = found.slice(0, autofillOptionBudget(found)?.sentCount);
  const names = sent.map((option) => ({ name: option.getKeyAsString(), told: sharedName(option) }));
  // A reply is looked up by the whole name.
  return {
    isSingle: column[FIELD_TYPE] === FieldType.SINGLE_SELECT,
    options: names.flatMap(({ name, told }) => (name === told ? name : [])),
    isRestricted:
      column[CONFIG]?.preventAiFromAddingNewOptions === true && column[SELECT_SOURCE_TYPE] !== SelectSourceType.AnyZib,
  };
}

async function textOf(column: ZibObject, values: readonly string[], isSelect: boolean): Promise<RichText> {
  if (!isSelect) return richTextOfReply(values.join("\n"));
  const options: RichText[] = [];
  for (const value of values) options.push(await column.getOrCreatePropertyOptionWithText([value]));
  return options.flat();
}

const nameOf = (column: ZibObject) => column.getKeyAsString().trim() || translate("Untitled Property");

function warnOfMissingOptions(column: ZibObject): void {
  const columnName = nameOf(column);
  const text =
    column[SELECT_SOURCE_TYPE] === SelectSourceType.Relation
      ? 'The AI can\'t fill the "{{columnName}}" column: it isn\'t allowed to add new options, and no bullets are tagged with the column\'s tag yet. Tag some bullets, or turn on "Allow the AI to Add New Options".'
      : 'The AI can\'t fill the "{{columnName}}" column: it isn\'t allowed to add new options, and the column doesn\'t have any options yet. Add some options, or turn on "Allow the AI to Add New Options".';
  toast.warning(translate(text, { columnName }), { id: `ai-autofill-no-options-${column._id}` });
}
