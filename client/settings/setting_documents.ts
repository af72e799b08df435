import { dequal } from "dequal/lite";
import { type StoredDocument, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { DocumentCollection, WriteOptions } from "#client/storage/documents/document_collection.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { applySetChanges, valueAtPath } from "#client/storage/documents/nested_fields.ts";

/** How a setting is stored: one document for each key of a collection. */
export interface SettingDocument extends StoredDocument {
  key: string;
  value: unknown;
}

/**
 * Reactive, also while there is none. Two windows or devices that write a new setting at the same moment make a document
 * each. Later writes go to the newest one, which comes last here.
 */
export function findSettingDocuments(collection: DocumentCollection, key: string): SettingDocument[] {
  const found = collection.find({ key }, { useIndex: "key" }).fetch();
  const documents = found.map(({ _id }) => collection.findOne(_id) as SettingDocument);
  return documents.sort((a, b) => a[U_LAST_UPDATE_TIME] - b[U_LAST_UPDATE_TIME]);
}

export function findSettingDocument(collection: DocumentCollection, key: string): SettingDocument | undefined {
  return findSettingDocuments(collection, key).at(-1);
}

/** Writes to one key take their turns, and each sees what the one before has stored. */
export async function writeSettingDocument(
  collection: DocumentCollection,
  key: string,
  makeChanges: (stored: SettingDocument | undefined) => ChangeSet,
  options?: WriteOptions,
): Promise<void> {
  await collection.waitUntilReactiveStoreLoaded();
  await withLock(`setting.${collection.collectionName}.${collection.owner}.${key}`, async () => {
    const stored = Tracker.nonreactive(() => findSettingDocument(collection, key));
    const changes = makeChanges(stored);
    if (stored && isAlreadySo(stored, changes)) return;
    if (stored) await collection.update(stored._id, { $set: changes, key }, options);
    else await collection.insert(applySetChanges({ key }, changes), options);
  });
}

/** Counts of use and views that mirror what they show write the same value again and again. */
function isAlreadySo(stored: SettingDocument, changes: ChangeSet): boolean {
  return Object.entries(changes).every(([path, value]) => dequal(valueAtPath(stored, path), value));
}
