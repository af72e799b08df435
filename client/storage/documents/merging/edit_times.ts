import { M_CREATION_OR_LAST_UNDELETE_TIME, type StoredDocument } from "#client/records/document_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import { topLevelField, valueAtPath } from "../nested_fields.ts";
import type { CollectionSchema } from "./change_filter.ts";

/**
 * When each field was last edited, for devices that write to one document without knowing of each other: of two values the
 * one that was written later stays. Some fields name a time field of their own, and entries of maps carry theirs; those of
 * all others stand in one map.
 */

/** Ends the names of time fields, and is the whole name of the time in an entry and of the map of times in a document. */
export const EDIT_TIME = ",u";
/** In the map of times: all fields were written then, those that are absent too. For a document that was removed before. */
const ALL_FIELDS = "*";

export interface EditTimeOptions {
  schema: CollectionSchema;
  editedAt: number;
  /** Whether fields without a time field of their own are noted too. Documents that stay on this device need no more. */
  ofAllFields: boolean;
}

/** What to write with a change of the path, as further changes: none or one. */
export function editTimesOf(
  before: StoredDocument,
  path: string,
  { schema, editedAt, ofAllFields }: EditTimeOptions,
): [path: string, time: number][] {
  const field = topLevelField(path);
  if (field.endsWith(EDIT_TIME)) return [];
  const timePath = timePathOf(path, field, schema, ofAllFields);
  if (!timePath) return [];
  const previous = Math.max(timeOfField(before, field), Number(valueAtPath(before, timePath)) || 0);
  // Also when the clock was set back, the new value is the later one.
  return [[timePath, Math.max(editedAt, previous + 1)]];
}

export function markAllFieldsAsEdited(document: StoredDocument, editedAt: number): void {
  document[EDIT_TIME] = { [ALL_FIELDS]: editedAt };
}

/** 0 for a field that was never edited since its document was made. */
export function timeOfField(document: StoredDocument, field: string): number {
  const times = document[EDIT_TIME];
  return Math.max(document[field + EDIT_TIME] ?? times?.[field] ?? 0, times?.[ALL_FIELDS] ?? 0);
}

export function timeOfEntry(entry: unknown): number {
  return isRecord(entry) && typeof entry[EDIT_TIME] === "number" ? entry[EDIT_TIME] : 0;
}

/** When the document was made, brought back or edited last. What is computed from other fields doesn't count. */
export function latestEditOf(document: StoredDocument): number {
  let latest = document[M_CREATION_OR_LAST_UNDELETE_TIME] ?? 0;
  for (const [field, value] of Object.entries(document)) {
    if (field === EDIT_TIME) latest = Math.max(latest, ...(Object.values(value ?? {}) as number[]));
    else if (field.endsWith(EDIT_TIME)) latest = Math.max(latest, value);
    else if (isRecord(value)) for (const entry of Object.values(value)) latest = Math.max(latest, timeOfEntry(entry));
  }
  return latest;
}

function timePathOf(path: string, field: string, schema: CollectionSchema, ofAllFields: boolean): string | undefined {
  const { updateTimeField, isNested } = schema[field] ?? {};
  if (updateTimeField) return updateTimeField;
  const entry = path.split(".", 2).join(".");
  if (isNested && entry !== field) return `${entry}.${EDIT_TIME}`;
  return ofAllFields ? `${EDIT_TIME}.${field}` : undefined;
}
