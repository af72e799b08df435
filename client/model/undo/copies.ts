import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";

/** The document as it can be inserted again. It gets a new number then. */
export function copyOf(document: ChangeSet): ChangeSet {
  const { [X_NUMBER_ID]: _, ...fields } = document;
  return structuredClone(fields);
}

/** Most changes are marks and times, thousands of them in one step perhaps, and `structuredClone` is slow to begin. */
export function copyOfChanges(changes: ChangeSet): ChangeSet {
  return Object.values(changes).some((value) => typeof value === "object") ? structuredClone(changes) : { ...changes };
}
