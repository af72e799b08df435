import { dequal } from "dequal/lite";
import {
  DELETED_AT,
  M_CREATION_OR_LAST_UNDELETE_TIME,
  type StoredDocument,
  SyncFieldKeys,
  U_LAST_UPDATE_TIME,
} from "#client/records/document_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import type { ChangeSet } from "../made_changes.ts";
import { isReservedNestedKey } from "../nested_fields.ts";
import { type CollectionSchema, isSyncedSchemaField } from "./change_filter.ts";
import { EDIT_TIME, latestEditOf, timeOfEntry, timeOfField } from "./edit_times.ts";

/**
 * How two devices that have written to one document come to the same one. The result depends on neither the order nor the
 * number of exchanges, and the backend merges by the same rules: what was written later stays, field by field, and in maps
 * whose entries carry their times entry by entry.
 */

/** A document as one side has it. A removed one keeps what it held, for another side may have gone on writing to it. */
export interface DocumentState {
  doc: StoredDocument;
  removedAt?: number;
}

export function mergeStates(own: DocumentState, other: DocumentState): DocumentState {
  const doc = { ...own.doc, ...newerFields(own.doc, other.doc) };
  const removedAt = Math.max(own.removedAt ?? 0, other.removedAt ?? 0);
  return removedAt >= latestEditOf(doc) ? { doc, removedAt } : { doc };
}

/** What `own` has to take over from the other side: new values by field. */
export function newerFields(own: StoredDocument, other: StoredDocument): ChangeSet {
  const changes: ChangeSet = laterTimes(own, other);
  for (const field of new Set([...Object.keys(other), ...Object.keys(own)])) {
    if (!isExchanged(field) || field.endsWith(EDIT_TIME)) continue;
    const merged = mergeField(own, other, field);
    if (!dequal(merged ?? null, own[field] ?? null)) changes[field] = merged ?? null;
  }
  return changes;
}

/** Without what belongs to this device alone, and what every device computes for itself. */
export function exchangedFields(document: StoredDocument, schema: CollectionSchema = {}): StoredDocument {
  const isSynced = (field: string) => isExchanged(field) && isSyncedSchemaField(schema[field] ?? {});
  const kept = Object.entries(document).filter(([field]) => sharedBookkeeping.has(field) || isSynced(field));
  return Object.fromEntries(kept) as StoredDocument;
}

const sharedTimes = [M_CREATION_OR_LAST_UNDELETE_TIME, U_LAST_UPDATE_TIME];
const sharedBookkeeping = new Set<string>(["_id", ...sharedTimes]);
const notExchanged = new Set<string>(["_id", "owner", DELETED_AT, ...Object.values(SyncFieldKeys)]);

/** The other side's texts name the fields: none may reach into the prototype of a document. */
function isExchanged(field: string): boolean {
  return !notExchanged.has(field) && !isReservedNestedKey(field);
}

function laterTimes(own: StoredDocument, other: StoredDocument): ChangeSet {
  const timeFields = Object.keys(other).filter((field) => field.endsWith(EDIT_TIME) && field !== EDIT_TIME);
  const later = laterNumbers(own, other, [...sharedTimes, ...timeFields]);
  const times = laterNumbers(own[EDIT_TIME] ?? {}, other[EDIT_TIME] ?? {}, Object.keys(other[EDIT_TIME] ?? {}));
  if (Object.keys(times).length > 0) later[EDIT_TIME] = { ...own[EDIT_TIME], ...times };
  return later;
}

function laterNumbers(own: Record<string, any>, other: Record<string, any>, names: string[]): ChangeSet {
  const isLaterThere = (name: string) => !isReservedNestedKey(name) && (other[name] ?? 0) > (own[name] ?? 0);
  return Object.fromEntries(names.filter(isLaterThere).map((name) => [name, other[name]]));
}

function mergeField(own: StoredDocument, other: StoredDocument, field: string): unknown {
  const [ownTime, otherTime] = [timeOfField(own, field), timeOfField(other, field)];
  const [ownValue, otherValue] = [own[field], other[field]];
  const later = isLater(otherValue, otherTime, ownValue, ownTime) ? otherValue : ownValue;
  const canBeMaps = [ownValue, otherValue].every((value) => (value ?? null) === null || isRecord(value));
  if (!canBeMaps || ![ownValue, otherValue].some(hasEntryTimes)) return later;
  const merged = mergeEntries(ownValue ?? {}, ownTime, otherValue ?? {}, otherTime);
  return Object.keys(merged).length === 0 ? later : merged;
}

/** A map that was written as a whole stands for the entries that it lacks, too. */
function mergeEntries(
  own: Record<string, unknown>,
  ownTime: number,
  other: Record<string, unknown>,
  otherTime: number,
): Record<string, unknown> {
  const merged: Record<string, unknown> = {};
  for (const name of new Set([...Object.keys(own), ...Object.keys(other)])) {
    if (isReservedNestedKey(name)) continue;
    const ownEntryTime = Math.max(ownTime, timeOfEntry(own[name]));
    const otherEntryTime = Math.max(otherTime, timeOfEntry(other[name]));
    const value = isLater(other[name], otherEntryTime, own[name], ownEntryTime) ? other[name] : own[name];
    if (value !== undefined) merged[name] = value;
  }
  return merged;
}

/** Of equally old values both sides must choose the same, and any rather than none. */
function isLater(value: unknown, time: number, thanValue: unknown, thanTime: number): boolean {
  if (time !== thanTime) return time > thanTime;
  if ((value ?? null) === null || (thanValue ?? null) === null) return (thanValue ?? null) === null;
  return JSON.stringify(value) > JSON.stringify(thanValue);
}

function hasEntryTimes(value: unknown): boolean {
  return isRecord(value) && Object.values(value).some((entry) => timeOfEntry(entry) > 0);
}
