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
import { isSelectProperty, selectTagIdOf } from "#client/model/properties/property_writing.ts";
import { isDefinition, noteOfCell, writeCell } from "#client/model/tables/table_data.ts";
import { autofillOptionBudget, optionsBelow } from "#client/model/tables/table_options.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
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

/** The cells of one note that are empty, in all columns that are to be filled. Nobody has asked for it, so nobody hears of it. */
export async function autofillZibColumns(row: ZibObject): Promise<void> {
  for (const tag of await row.typeParentZibAsync()) {
    const columns = (await tag.slotsOfThisTagAsync()).filter((column) => column[IS_FILLED]);
    for (const column of columns) await fillCell({ row, column, tag, isAskedFor: false });
  }
}

/** One row after the other, until something fails that would fail again. */
export async function autofillColumn(column: ZibObject, tag: ZibObject): Promise<void> {
  const rows = await tag.typeChildrenZibAsync();
  for (const [i, row] of rows.entries()) {
    try {
      await fillCell({ row, column, tag, isAskedFor: true });
    } catch (error) {
      const { type = "unknown" } = error as Partial<AiCallError>;
      if (type === "input-length") continue;
      console.warn("AI autofill stopped the column after a failure", type, rows.length - i);
      return;
    }
  }
}

const underWay = new Set<string>();

/** A new row and its column may ask at the same time. */
async function fillCell(cell: Cell): Promise<void> {
  const key = [cell.row.owner, cell.row._id, cell.column._id].join();
  if (underWay.has(key)) return;
  underWay.add(key);
  try {
    await fillEmptyCell(cell);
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
  return JSON.stringify([instructions, true, (await optionsOf(column)).length]);
}

async function fillEmptyCell(cell: Cell): Promise<void> {
  const { row, column, tag, isAskedFor } = cell;
  const front = row.getKeyAsString().trim();
  // A model gets it without the names of private notes.
  const isNamed = [row, column].every((zib) => sharedName(zib).trim());
  if (!isNamed || !isAutofillColumnType(column) || (await isFilled(row, column))) return;
  const known = (await noteOfCell(row, column))?.getAIData() ?? {};
  const noted = notedOf(column);
  const rulesNow = await rulesAsText(column);
  // Who asks after the rules have changed wants what follows from the new ones.
  const counts = !isAskedFor || (known[noted.rules] ?? "") === rulesNow;
  // Who has cleared a cell wants it empty.
  const wasFilled = known[noted.text] !== undefined && !isAskedFor;
  if (wasFilled || (counts && known[noted.isNotFound] === true)) return;
  if (!Tracker.nonreactive(() => mayUseAi([row, column, tag], AiFeature.TabTables))) return;

  const rules = isSelectProperty(column) ? await rulesOf(column) : undefined;
  if (rules?.isRestricted && rules.options.length === 0) {
    if (isAskedFor) warnOfMissingOptions(column);
    return;
  }
  const kept = counts ? (known[noted.text] as RichText | undefined) : undefined;
  if (kept?.length) {
    // It goes with the name of the row, so there is nothing new to pay for.
    await writeGuarantee("updateCellForAIAutofill", async () => {
      const text = isOfLines(kept) && !rules && !isDefinition(column) ? kept[0] : undefined;
      if (text) await writeLines(await row.getOrCreateSlotChildAsync(column._id), text, column);
      else await writeCell(row, column, kept);
    });
    return;
  }
  const output = await ask(cell, rules);
  const values = rules ? readSelectReply(output, rules) : [cleanCellReply(output)].filter(Boolean);
  // What somebody is typing into the cell may be no note yet.
  await writeAllEdits();
  await writeGuarantee("updateCellForAIAutofill", { pauseUndoRedo: !isAskedFor }, async () => {
    // Somebody may have typed meanwhile, or meant another row.
    if ((await isFilled(row, column)) || row.getKeyAsString().trim() !== front) return;
    const isOwnText = isDefinition(column);
    const written = isOwnText ? row : await row.getOrCreateSlotChildAsync(column._id);
    const hasLines = !rules && !isOwnText && isOfLines(values);
    if (hasLines) await writeLines(written, values[0]!, column);
    else if (values.length > 0) await writeCell(row, column, await textOf(column, values, rules !== undefined));
    // Lines are notes of their own, and the cell itself has no text then.
    const found = { [noted.text]: hasLines ? values : (written.value ?? []), [noted.isNotFound]: undefined };
    const result = values.length > 0 ? found : { [noted.isNotFound]: true };
    await written.update({ [AI_DATA]: { ...written.getAIData(), ...result, [noted.rules]: rulesNow } });
  });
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

async function ask({ row, column, tag, isAskedFor }: Cell, rules: SelectRules | undefined): Promise<string> {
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
  // Nobody would see that it is half an answer.
  return wasCut ? "" : output;
}

async function rulesOf(column: ZibObject): Promise<SelectRules> {
  const all = (await optionsOf(column)).map((option) => ({ name: option.getKeyAsString(), told: sharedName(option) }));
  // A reply is looked up by the whole name.
  const options = all.flatMap(({ name, told }) => (name === told ? name : []));
  return {
    isSingle: column[FIELD_TYPE] === FieldType.SINGLE_SELECT,
    options: options.slice(0, autofillOptionBudget(column)?.sentCount),
    isRestricted:
      column[CONFIG]?.preventAiFromAddingNewOptions === true && column[SELECT_SOURCE_TYPE] !== SelectSourceType.AnyZib,
  };
}

/** Where the values are notes with a tag, these. Where any note may be one, nobody could list them. */
async function optionsOf(column: ZibObject): Promise<ZibObject[]> {
  const source = column[SELECT_SOURCE_TYPE] ?? SelectSourceType.Enum;
  if (source === SelectSourceType.AnyZib) return [];
  if (source === SelectSourceType.Relation) {
    const tag = await getZibCollection(column.owner).findOneAsync(selectTagIdOf(column));
    return (await tag?.typeChildrenZibAsync()) ?? [];
  }
  await column.childrenZibAsync();
  return optionsBelow(column);
}

async function textOf(column: ZibObject, values: readonly string[], isSelect: boolean): Promise<RichText> {
  if (!isSelect) return richTextOfReply(values.join("\n"));
  const options: RichText[] = [];
  for (const value of values) options.push(await column.getOrCreatePropertyOptionWithText([value]));
  return options.flat();
}

function warnOfMissingOptions(column: ZibObject): void {
  const columnName = column.getKeyAsString().trim() || translate("Untitled Property");
  const text =
    column[SELECT_SOURCE_TYPE] === SelectSourceType.Relation
      ? 'The AI can\'t fill the "{{columnName}}" column: it isn\'t allowed to add new options, and no bullets are tagged with the column\'s tag yet. Tag some bullets, or turn on "Allow the AI to Add New Options".'
      : 'The AI can\'t fill the "{{columnName}}" column: it isn\'t allowed to add new options, and the column doesn\'t have any options yet. Add some options, or turn on "Allow the AI to Add New Options".';
  toast.warning(translate(text, { columnName }), { id: `ai-autofill-no-options-${column._id}` });
}
