/*
 * Reads the columns proposed in a table's AI data and makes them as properties of the table's tag.
 * The stored data is checked against a zod schema first, and only the parsed result is passed on.
 * Adding runs under a lock for each table, skips names that are there already, and configures the
 * new columns one after another, each with its type, its options and, if asked for, a started
 * autofill.
 */
import { z } from "zod";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FieldLocation, FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { assignUnusedHighlightColor } from "../properties/option_colors.ts";
import { tableAutofill } from "../tags/needs.ts";
import { createChildZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { createPropertyOfTag } from "./new_tables.ts";

const { ENABLE_AI_AUTOFILL_FOR_COLUMN, ENABLE_TEXT_TO_SPEECH_FOR_COLUMN, FIELD_LOCATION, FIELD_TYPE, KEY } =
  ZibFieldKeys;
const { UsedAsTag } = BuiltInPowerupCode;

/**
 * Only the name is required. One column without it makes the whole suggestion fail, not just that
 * column.
 */
const columnSchema = z.object({
  name: z.string(),
  type: z.string().optional(),
  shouldAIAutofill: z.boolean().optional(),
  shouldEnableTTS: z.boolean().optional(),
  options_for_select: z.array(z.string()).optional(),
});
const suggestionSchema = z.object({
  primaryColumnName: z.string().optional(),
  columns: z.array(columnSchema).optional(),
});

export type SuggestedColumn = z.infer<typeof columnSchema>;
export type SuggestedColumns = z.infer<typeof suggestionSchema>;

/** What an AI has proposed for a table. It comes from outside: nothing for any other form. */
export function suggestedColumnsOf(table: ZibObject): SuggestedColumns | undefined {
  // `safeParse` doesn't throw: on a mismatch, or without any AI data, `data` is undefined.
  return suggestionSchema.safeParse(table.getAIData()?.TABLE_COLUMNS).data;
}

/** A column that is there already, as after a double click, is not made again. */
export function addSuggestedColumns(table: ZibObject, { primaryColumnName, columns = [] }: SuggestedColumns) {
  // The lock has to span both reading the present names and making the columns. Otherwise two
  // calls could each find "Genre" missing and both make it.
  return withLock(`suggestedColumns:${table._id}`, () =>
    writeGuarantee("addAISuggestedColumnsForTable", async () => {
      const tag = await table.getTagForSearchPortalAsync();
      if (!tag) return;
      if (primaryColumnName) {
        await tag.setPowerupProperty(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName, [primaryColumnName]);
      }
      const present = new Set((await tag.slotsOfThisTagAsync()).map((column) => column.getKeyAsString()));
      for (const column of columns) if (!present.has(column.name)) await configureSuggestedColumn(tag, column);
    }),
  );
}

export async function configureSuggestedColumn(tag: ZibObject, suggested: SuggestedColumn): Promise<void> {
  const column = await createPropertyOfTag(tag, { key: [suggested.name] });
  const types: Record<string, FieldType> = {
    multi_select: FieldType.MULTI_SELECT,
    single_select: FieldType.SINGLE_SELECT,
  };
  // "multi_select" gives MULTI_SELECT, while "number" or no type gives TEXT. Comparing with `true`
  // stores a missing switch as false.
  await column.update({
    [FIELD_TYPE]: types[suggested.type ?? ""] ?? FieldType.TEXT,
    [ENABLE_AI_AUTOFILL_FOR_COLUMN]: suggested.shouldAIAutofill === true,
    [ENABLE_TEXT_TO_SPEECH_FOR_COLUMN]: suggested.shouldEnableTTS === true,
    [FIELD_LOCATION]: FieldLocation.ONLY_DOCUMENT,
  });
  for (const name of suggested.options_for_select ?? []) {
    // One at a time, so that each option has its color before the next one looks for an unused
    // one.
    await assignUnusedHighlightColor(column, await createChildZib(column, { [KEY]: [name] }));
  }
  if (!suggested.shouldAIAutofill) return;
  // Comes last, when type and options are in place. It isn't awaited, so the lock isn't held until
  // the cells are filled, and a failure is logged without undoing the column.
  tableAutofill()
    .startColumn(column, tag)
    .catch((error) => console.error("Failed to fill a suggested column", error));
}
