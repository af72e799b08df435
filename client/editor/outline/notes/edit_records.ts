/*
 * Records which documents were edited and how often certain outline actions were used.
 * recordEditedDocument awaits three writes in turn: the time on the document, the list of recent
 * ids, and the count for the day. The other record functions choose a usage event and hand it to
 * recordRun, which drops repeats that come too soon. Its memory is a map of this module, so all
 * callers share it and it starts empty on each load.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createNestedSetting, createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getStoredUsageDataItem, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const MOST_RECENT_DOCUMENTS = 100;
const DAYS_KEPT = 30;

/** Ids, the newest first. */
const recentlyEditedDocuments = createSetting<readonly string[]>({
  key: "recentlyEditedDocuments",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/** By the number of the day: how often each document was left with changes. */
const frequentlyEditedDocumentsNested = createNestedSetting<Record<string, number>>({
  key: "frequentlyEditedDocumentsNested",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

/** The user leaves a document after writing in it. */
export async function recordEditedDocument(document: ZibObject): Promise<void> {
  const { _id } = document;
  const now = currentTimeMs();
  // The Set keeps the first occurrence, so a known id moves to the front: b edited in [a, b, c]
  // gives [b, a, c]. The slice then drops the oldest beyond the limit.
  const putFirst = (ids: readonly string[]) => [...new Set([_id, ...ids])].slice(0, MOST_RECENT_DOCUMENTS);
  // Works from nothing as well: without counts for the day, or without this id in them, the result
  // is 1.
  const countOne = (counts?: Record<string, number>) => ({ ...counts, [_id]: (counts?.[_id] ?? 0) + 1 });
  await document.update({ [ZibFieldKeys.DOC_UPDATED]: now }, { dontAddToUndoRedo: true });
  await recentlyEditedDocuments.set(putFirst, NOT_FOR_UNDO);
  // Days are whole numbers, used as string keys. On day 20000, emptyBefore is "19970".
  const day = Math.floor(now / ONE_DAY_MS);
  // With each document all of them are written.
  const options = { ...NOT_FOR_UNDO, emptyBefore: String(day - DAYS_KEPT) };
  await frequentlyEditedDocumentsNested.setNested(String(day), countOne, options);
}

/** Writes of outlines that tips and tutorials count, by their names. */
const usageByWrite: Readonly<Record<string, string>> = {
  collapseZib: Trackables.ZibChildrenCollapsed,
  expandZib: Trackables.ZibChildrenExpanded,
  outdentZib: Trackables.outdentZib,
  insertColumns: Trackables.addColumns,
  insertMultiLineCard: Trackables.createMultiLineCard,
  insertMultiChoiceCard: Trackables.createMultipleChoiceCard,
  pressedEnterAfterDelimiter: Trackables.createMultiLineCard,
};

export function recordWrite(name: string): void {
  // Names without an entry are ignored, so callers may pass the name of any write.
  if (name in usageByWrite) recordRun(usageByWrite[name]);
}

export function recordIndentIntoPortal(): void {
  recordRun(Trackables.PORTAL_CHILDREN_INDENT);
}

export function recordOutdentOfAnswer(): void {
  recordRun(Trackables.MultiLineCardOutdent);
}

export function recordIndent(newParent: ZibObject | undefined): void {
  recordRun(newParent?.type === ZibType.CONCEPT ? Trackables.indentZibUnderConcept : Trackables.indentZib);
}

const RUN_MS = 10_000;
const recordedAtByEvent = new Map<string, number>();

/** A run of the same key counts once: storing a count takes longer than the edit itself. */
function recordRun(event: string): void {
  const now = performance.now();
  // The default makes the first event count even when performance.now() is still near 0. The time
  // is stored only for counted events, so of events at 0, 6 and 12 seconds the first and the last
  // count.
  if (now - (recordedAtByEvent.get(event) ?? -RUN_MS) < RUN_MS) return;
  recordedAtByEvent.set(event, now);
  void recordUsage(event);
}

export function hasEverAddedOption(): boolean {
  return getStoredUsageDataItem(Trackables.addedMultipleChoiceOption).getNonReactive().count > 0;
}
