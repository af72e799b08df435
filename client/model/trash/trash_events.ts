import { REMOVED_AS_DESCENDANT } from "#client/records/remove_reason.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { toSearchable } from "#client/runtime/values/remove_diacritics.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { toDayText } from "../todos/calendar_days.ts";
import { getZibCollection } from "../zib/zib_collection.ts";
import { type DeletedZib, isRestorable, minuteOfRemoval } from "./deleted_zibs.ts";

const { APPLIED_POWERUPS, DELETION_REASON, PORTAL_DIRECTLY_INCLUDED_ZIB, TYPE } = ZibFieldKeys;

/** One action of the user, as people remember it: what was removed within the same minute. */
export interface TrashEvent {
  /** The beginning of the minute. */
  time: number;
  zibs: DeletedZib[];
  /** Those that hold the text that is searched for. */
  matching: DeletedZib[];
}

export interface TrashDay {
  /** Such as "2026-03-09". */
  day: string;
  events: TrashEvent[];
}

/** What the user has come for. Without one it is whatever can be restored. */
export type TrashScope = (zib: DeletedZib) => boolean;

const canComeBack: TrashScope = (zib) => isRestorable(zib, zib.owner);

/** Who looks for a note that is gone wants it back; of one that is there, what was deleted from it. */
export async function trashScopeOf(zibId: string, knowledgeBaseId = currentKnowledgeBaseId()): Promise<TrashScope> {
  const document = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
  if (!document) return (zib) => zib._id === zibId && canComeBack(zib);
  const shown = [document, ...(await document.descendantsInViewSortedAsync())];
  const shownIds = new Set(shown.map(({ _id }) => _id));
  const itemIds = new Set(shown.flatMap((zib) => Object.keys(zib[PORTAL_DIRECTLY_INCLUDED_ZIB] ?? {})));
  return (zib) => (shownIds.has(zib.parent ?? "") || itemIds.has(zib._id)) && canComeBack(zib);
}

/** What the scope holds, with all that was deleted below it. */
export function deletedWithin(zibs: readonly DeletedZib[], scope: TrashScope): DeletedZib[] {
  const found = new Set<string>();
  for (let level = zibs.filter(scope); level.length > 0; ) {
    for (const { _id } of level) found.add(_id);
    level = zibs.filter(({ _id, parent }) => found.has(parent ?? "") && !found.has(_id));
  }
  return zibs.filter(({ _id }) => found.has(_id));
}

/** The events that are worth a look, by day, the newest first. */
export function groupZibByDeletedDate(
  zibs: readonly DeletedZib[],
  { searchQuery = "", scope }: { searchQuery?: string; scope?: TrashScope } = {},
): TrashDay[] {
  const wanted = toSearchable(searchQuery.trim());
  const eventsByTime = new Map<number, TrashEvent>();
  for (const zib of zibs) {
    const time = minuteOfRemoval(zib);
    let event = eventsByTime.get(time);
    if (!event) eventsByTime.set(time, (event = { time, zibs: [], matching: [] }));
    event.zibs.push(zib);
    if (!wanted || toSearchable(textOf(zib)).includes(wanted)) event.matching.push(zib);
  }
  const days: TrashDay[] = [];
  for (const event of [...eventsByTime.values()].sort((a, b) => b.time - a.time)) {
    if (!hasZibToIncludeInPreview(event.matching, scope)) continue;
    const day = toDayText(new Date(event.time));
    if (days.at(-1)?.day !== day) days.push({ day, events: [] });
    days.at(-1)!.events.push(event);
  }
  return days;
}

function hasZibToIncludeInPreview(zibs: readonly DeletedZib[], scope: TrashScope = canComeBack): boolean {
  return zibs.some((zib) => hasContent(zib) && scope(zib));
}

/** What comes back with the event: all but the empty lines that went by themselves, such as under a paste. */
export function zibsToRestore({ zibs }: TrashEvent, scope: TrashScope = canComeBack): DeletedZib[] {
  return zibs.filter((zib) => scope(zib) && !wasDroppedEmpty(zib));
}

function wasDroppedEmpty(zib: DeletedZib): boolean {
  const isPlainLine = zib[TYPE] !== ZibType.PORTAL && !hasContent(zib) && isEmptyRecord(zib[APPLIED_POWERUPS]);
  return isPlainLine && !zib[DELETION_REASON]?.endsWith(REMOVED_AS_DESCENDANT);
}

const isEmptyRecord = (record: object | null | undefined) => Object.keys(record ?? {}).length === 0;

function hasContent(zib: DeletedZib): boolean {
  const hasDrawing = Object.values(zib[ZibFieldKeys.DRAWING] ?? {}).some((entry) => entry?.i);
  return hasDrawing || !RichTextStore.empty(zib.key) || !RichTextStore.empty(zib.value);
}

const textOf = ({ key, value, owner }: DeletedZib) =>
  [key, value].map((text) => RichTextStore.toString(text, { knowledgeBaseId: owner, excludeImages: true })).join(" ");
