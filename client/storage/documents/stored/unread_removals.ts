/*
 * Fills in removal records that carry a set of changes: the record is laid over the document still
 * in the store, and what the filter leaves of the set is applied on top. Records without a set
 * pass through as they are.
 */
import { type StoredDocument, U_LAST_UPDATE_TIME } from "#client/records/document_fields.ts";
import type { ClientCollection } from "../client_collection.ts";
import { SET_IN_REMOVED } from "../made_changes.ts";
import { filterCollectionChanges } from "../merging/change_filter.ts";
import { EDIT_TIME, latestEditOf } from "../merging/edit_times.ts";
import { applySetChanges } from "../nested_fields.ts";

/** For the trash: the removed documents with all that they held. Of those that are gone already it has that. */
export function withWhatTheyHeld(collection: ClientCollection, removed: readonly StoredDocument[]): StoredDocument[] {
  return removed.flatMap((document) => {
    const { [SET_IN_REMOVED]: set, ...known } = document;
    if (!set) return document;
    const stored = collection.findOneRaw(document._id);
    if (!stored) return [];
    // The removal is never dated before an edit it covers: removed at 100, last edited at 120,
    // gives 120.
    const removedAt = Math.max(known[U_LAST_UPDATE_TIME], latestEditOf(stored));
    const edit = { editedAt: removedAt, ofAllFields: collection.enableSyncing };
    const { changes } = filterCollectionChanges(stored, set, collection.options.schema, edit);
    const held: StoredDocument = { ...stored, ...known, [U_LAST_UPDATE_TIME]: removedAt };
    // The spread copies only the top level, so without this `held` would share its edit times with
    // `stored`.
    if (stored[EDIT_TIME]) held[EDIT_TIME] = { ...stored[EDIT_TIME] };
    return applySetChanges(held, changes);
  });
}
