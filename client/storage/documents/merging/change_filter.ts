import { dequal } from "dequal/lite";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { ChangeSet } from "../made_changes.ts";
import { topLevelField, valueAtPath } from "../nested_fields.ts";
import { editTimesOf } from "./edit_times.ts";

export interface FieldDescription {
  /** Computed from other fields, so that every device can compute it again. */
  isDerived?: boolean;
  /** A derived field that is sent to the backend all the same. */
  syncDerivedProperty?: boolean;
  /** Only the backend writes it. */
  isOwnedByServer?: boolean;
  /** A field that holds when this one was last edited. */
  updateTimeField?: string;
  /** A map that is written entry by entry. Each entry holds under ",u" when it was last edited. */
  isNested?: boolean;
}

/** Descriptions by stored field. Fields without one are plain. */
export type CollectionSchema = Record<string, FieldDescription | undefined>;

export interface FilteredChanges {
  changes: ChangeSet;
  changesWithoutDerived: ChangeSet;
  changedFieldNotOwnedByServer: boolean;
  changedNonDerivedField: boolean;
}

/** Drops what changes nothing and tells edits of the user from what follows from them. */
export function filterCollectionChanges(
  before: StoredDocument,
  changes: ChangeSet,
  schema: CollectionSchema = {},
  edit?: { editedAt: number; ofAllFields: boolean },
): FilteredChanges {
  const differing = Object.entries(changes).filter(([path, value]) => differs(before, path, value));
  const nonDerived = differing.filter(([path]) => !schema[topLevelField(path)]?.isDerived);
  const times = nonDerived.flatMap(([path]) => (edit && editTimesOf(before, path, { schema, ...edit })) ?? []);
  return {
    changes: Object.fromEntries([...differing, ...times]),
    changesWithoutDerived: Object.fromEntries([...nonDerived, ...times]),
    changedFieldNotOwnedByServer: differing.some(([path]) => !schema[topLevelField(path)]?.isOwnedByServer),
    changedNonDerivedField: nonDerived.length > 0,
  };
}

export function isSyncedSchemaField(field: FieldDescription): boolean {
  return !field.isDerived || Boolean(field.syncDerivedProperty);
}

function differs(before: StoredDocument, path: string, value: unknown): boolean {
  const current = valueAtPath(before, path);
  // A top-level field that is cleared holds null.
  const isCleared = !path.includes(".") && value === undefined;
  return isCleared ? current !== undefined && current !== null : !dequal(current, value);
}
