import { dequal } from "dequal/lite";
import {
  M_CREATION_OR_LAST_UNDELETE_TIME,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
  Y_LAST_LOCAL_TIME,
} from "#client/records/document_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import type { ChangeSet, MadeChanges, UnheardText } from "../made_changes.ts";
import { newerFields } from "../merging/document_merge.ts";
import { EDIT_TIME, latestEditOf, timeOfEntry, timeOfField } from "../merging/edit_times.ts";
import { valueAtPath } from "../nested_fields.ts";

/** Changes that come from a page that has ended must not undo what was written since. Where no time tells, they count. */
export function withoutWhatIsOutdated(
  made: MadeChanges,
  find: (id: string) => StoredDocument | undefined,
  removalTimes: ReadonlyMap<string, number>,
): MadeChanges {
  const madeAt = (document: StoredDocument) => document[M_CREATION_OR_LAST_UNDELETE_TIME] ?? -1;
  const removedAt = ({ _id }: StoredDocument) => removalTimes.get(_id) ?? -1;
  const isNew = (document: StoredDocument) => {
    const stored = find(document._id);
    if (stored) return madeAt(stored) < madeAt(document);
    // A backup brings back what was made before it was removed.
    return Math.max(latestEditOf(document), document[Y_LAST_LOCAL_TIME] ?? 0) > removedAt(document);
  };
  return {
    ...made,
    whole: made.whole.filter(isNew),
    changed: made.changed.map(({ _id, set }) => ({ _id, set: withoutOutdatedFields(set, find(_id)) })),
    removed: made.removed.filter((removed) => {
      const stored = find(removed._id);
      return (stored ? latestEditOf(stored) : removedAt(removed)) <= removed[U_LAST_UPDATE_TIME];
    }),
  };
}

/** The document, but for what was written later in the other one. Where no time tells, it counts itself. */
export function withWhatIsLater(document: StoredDocument, other?: StoredDocument): StoredDocument {
  if (!other) return document;
  const isLater = (field: string) =>
    isTime(field) || isRecord(other[field]) || timeOfField(other, field) > timeOfField(document, field);
  const later = Object.entries(newerFields(document, other)).filter(([field]) => isLater(field));
  return { ...document, ...Object.fromEntries(later) };
}

/** What gives way to late texts whose writer never saw it: another computer has written it into notes that lie on a stick, perhaps. */
export function findUnseenTexts(
  { changed }: MadeChanges,
  { changed: valid }: MadeChanges,
  find: (id: string) => StoredDocument | undefined,
): UnheardText[] {
  return changed.flatMap(({ _id, writtenOn = {} }, index) => {
    const { set } = valid[index]!;
    const texts = Object.keys(writtenOn).map((field) => ({ _id, field, text: find(_id)?.[field] }));
    const isUnseen = ({ field, text }: UnheardText) =>
      text && field in set && ![writtenOn[field], set[field]].some((seen) => dequal(seen, text));
    return texts.filter(isUnseen);
  });
}

function withoutOutdatedFields(set: ChangeSet, stored: StoredDocument | undefined): ChangeSet {
  if (!stored) return set;
  const isOutdated = (path: string, value: unknown): boolean => {
    if (isTime(path)) return (valueAtPath(stored, path) as number) > (value as number);
    const [field, entry] = path.split(".") as [string, string?];
    const editedAt = set[`${field}.${entry}.${EDIT_TIME}`] ?? set[field + EDIT_TIME] ?? set[`${EDIT_TIME}.${field}`];
    return Math.max(timeOfField(stored, field), timeOfEntry(entry && stored[field]?.[entry])) > (editedAt as number);
  };
  return Object.fromEntries(Object.entries(set).filter(([path, value]) => !isOutdated(path, value)));
}

function isTime(path: string): boolean {
  const isOfDocument = path === M_CREATION_OR_LAST_UNDELETE_TIME || path === U_LAST_UPDATE_TIME;
  return isOfDocument || path.endsWith(EDIT_TIME) || path.startsWith(`${EDIT_TIME}.`);
}
