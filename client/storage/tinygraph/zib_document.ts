/*
 * Turns a stored Zib document into what the graph keeps of it: a small record of attributes, and
 * lists of links grouped by type. Both are read from the document alone, without changing it, and
 * absent fields count as empty, 0 or no link. A `$set` record with dotted paths is first rebuilt
 * as a partial document, so that the ids in it are found by the same walk. The fields under
 * `without` are read by none of the functions here; one that is to be read must leave that list.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { LastUpdatedTimeFields, SyncFieldKeys } from "#client/records/document_fields.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { getZibIdsFromRichText } from "#client/records/rich_text_ids.ts";
import { ZibFieldKeys as Z, type ZibDocument } from "#client/records/zib_fields.ts";
import { applySetChanges, unescapeDottedKey } from "../documents/nested_fields.ts";
import type { DocumentPart } from "../local_store/document_part.ts";
import type { ZibAttributes } from "./core/graph.ts";
import { type ZibKind, ZibMark } from "./core/zib_kinds.ts";
import { LinkType, PortalEntry } from "./graph_codes.ts";

/** One list of links of a Zib, with a number or an order key for each target where the type carries one. */
export interface LinkList {
  type: LinkType;
  targets: string[];
  data?: number[];
  /**
   * Like `data`, parallel to `targets`: the entry at an index belongs to the id at that index, and
   * undefined holds the place of a target without a key.
   */
  orderKeys?: (string | undefined)[];
}

/** The first start reads every Zib. What long-lived notes hold most of is nothing that the graph knows. */
export const partOfZibs: DocumentPart = {
  plainTexts: [Z.KEY, Z.VALUE],
  without: [
    "owner",
    SyncFieldKeys.Y_LAST_LOCAL_TIME,
    SyncFieldKeys.O_LAST_LOCAL_TIME_NOT_FIRST_SYNC,
    SyncFieldKeys.B_UNSENT_TEXTS,
    SyncFieldKeys.V_VERSION_KEY,
    SyncFieldKeys.Z_DERIVED_FIELD_VERSIONS,
    Z.DUPLICATE_KEY_STRING,
    Z.CONCEPT_DUPLICATE_KEY_STRING,
    Z.NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
    Z.DRAWING,
    Z.EXTRA_DRAWING_INFO,
    Z.HANDWRITING_TEXT,
    Z.AI_DATA,
    Z.APPLIED_POWERUPS_HISTORY,
    Z.POWERUP_SLOTS_HISTORY,
    Z.SEARCH_RESULTS,
    Z.INTERACTIVE_LEARN_LESSON_CONTENT,
    Z.LEARN_PDF_GENERATION,
    Z.SHARED_ARTICLE_SOURCE_TEXT,
    Z.SUMMARY_CONTENT,
  ],
};

/**
 * Forms the key of a slot in the document's slot map: codes `p` and `s` give `p_s`.
 */
const slotKey = (powerup: string, slot: string) => `${powerup}_${slot}`;

/** The slots whose chosen values the graph's questions ask for. */
export const KeptSlot = {
  DOCUMENT_IS_FOLDER: slotKey(BuiltInPowerupCode.Document, PowerupSlotCodes.Document.IsFolder),
  DOCUMENT_STATUS: slotKey(BuiltInPowerupCode.Document, PowerupSlotCodes.Document.Status),
  DECK_STATUS: slotKey(BuiltInPowerupCode.Deck, PowerupSlotCodes.Deck.Status),
  DECK_COVERS_SOURCES: slotKey(BuiltInPowerupCode.Deck, PowerupSlotCodes.Deck.ExamSchedulerCollection),
  TAG_IS_PINNED: slotKey(BuiltInPowerupCode.UsedAsTag, PowerupSlotCodes.UsedAsTag.Pinned),
} as const;
const SOURCES_SLOT = slotKey(BuiltInPowerupCode.Sources, PowerupSlotCodes.Sources.Sources);

export function zibAttributes(document: ZibDocument): ZibAttributes {
  // Falls back only when the first field is null or missing: a stored 0 stays and gives minute 0.
  const created = document[Z.CREATED_AT] ?? document[SyncFieldKeys.M_CREATION_OR_LAST_UNDELETE_TIME];
  return {
    kind: zibKind(document),
    orderKey: document[Z.PARENT_FRACTIONAL_INDEX] || undefined,
    createdMinutes: toMinutes(created),
    updatedMinutes: toMinutes(lastEditOf(document) ?? created),
  };
}

/** Documents are also written to when somebody practises them: their cards are counted there. Their lines speak for themselves. */
function lastEditOf(document: ZibDocument): number | undefined {
  // Other Zibs take the general update time as it is. When it is missing, the caller uses the
  // creation time.
  if (!document[Z.APPLIED_POWERUPS]?.[BuiltInPowerupCode.Document]?.v)
    return document[SyncFieldKeys.U_LAST_UPDATE_TIME];
  // `U_LAST_UPDATE_TIME` is left out, since practising moves it too. With creation at minute 1, a
  // key edit at 2 and a general update at 9, the answer is minute 2.
  const { KEY_LAST_UPDATED_TIME, VALUE_LAST_UPDATED_TIME } = LastUpdatedTimeFields;
  const times = [Z.CREATED_AT, Z.DOC_UPDATED, KEY_LAST_UPDATED_TIME, VALUE_LAST_UPDATED_TIME].map(
    (field) => document[field] ?? 0,
  );
  // A maximum of 0 means that none of the four times is stored; undefined then lets the caller
  // fall back to the creation or undelete time.
  return Math.max(...times) || undefined;
}

/** The lists of links that a Zib has. Of types that are not there it has none. */
export function zibLinks(document: ZibDocument): LinkList[] {
  const lists: LinkList[] = [];
  const add = (type: LinkType, targets: string[]) => {
    if (targets.length > 0) lists.push({ type, targets });
  };
  const parent = document[Z.PARENT];
  if (parent) lists.push({ type: LinkType.PARENT, targets: [parent] });
  const tags = document[Z.TYPE_PARENT_DICT];
  if (tags)
    add(
      LinkType.TAG,
      keysWhere(tags, (entry) => entry?.t),
    );
  const key = document[Z.KEY];
  // References and text links of the key share one type, while those of the value are kept apart
  // below.
  if (holdsElements(key)) add(LinkType.KEY_REFERENCE, [...referencedIds(key), ...textLinkIds(key)]);
  const value = document[Z.VALUE];
  if (holdsElements(value)) {
    add(LinkType.VALUE_REFERENCE, referencedIds(value));
    add(LinkType.VALUE_TEXT_LINK, textLinkIds(value));
  }
  if (document[Z.PORTAL_DIRECTLY_INCLUDED_ZIB]) addFilled(lists, portalItems(document));
  if (document[Z.PORTAL_EXPANDED_ZIB] || document[Z.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE])
    addFilled(lists, portalEntries(document));
  const slots = document[Z.POWERUP_SLOTS];
  if (slots) {
    add(LinkType.SOURCE, getZibIdsFromRichText(slots[SOURCES_SLOT]?.v?.v));
    // Goes through all slots, the sources slot included, so a source is listed under both types.
    add(
      LinkType.SLOT_REFERENCE,
      Object.values(slots).flatMap((entry) => getZibIdsFromRichText(entry?.v?.v)),
    );
  }
  const templateSource = document[Z.TEMPLATE_SOURCE_ID];
  if (templateSource) lists.push({ type: LinkType.TEMPLATE_SOURCE, targets: [templateSource] });
  const merged = document[Z.MERGE_HISTORY];
  if (merged)
    add(
      LinkType.MERGED,
      keysWhere(merged, (entry) => entry?.m),
    );
  return lists;
}

/** The ids that a Zib document, or a `$set` record for one, names: they need numbers before the graph can link them. */
export function getZibOutgoingLinkedIds(documentOrChanges: Record<string, unknown>): string[] {
  // A single dotted path marks the record as changes. Without one, its top-level fields already
  // have the shape of a document.
  const isChangeSet = Object.keys(documentOrChanges).some((path) => path.includes("."));
  const document = (isChangeSet ? nested(documentOrChanges) : documentOrChanges) as ZibDocument;
  return [...new Set(zibLinks(document).flatMap((list) => list.targets))];
}

/**
 * Rounds down: 119999 ms is minute 1. Zero, negative times and values that are no number give 0,
 * which thus also stands for an unknown time.
 */
export function toMinutes(time: unknown): number {
  return typeof time === "number" && time > 0 ? Math.floor(time / 60_000) : 0;
}

/** The changed fields as a document of their own. */
function nested(changes: Record<string, unknown>): Record<string, unknown> {
  // Copied one level deep: a path may lead into a record that came as a whole.
  const copies = Object.entries(changes).map(([path, value]) => [
    path,
    value !== null && typeof value === "object" && !Array.isArray(value) ? { ...value } : value,
  ]);
  return applySetChanges({}, Object.fromEntries(copies));
}

function portalItems(document: ZibDocument): LinkList {
  const entries = document[Z.PORTAL_DIRECTLY_INCLUDED_ZIB];
  const targets = keysWhere(entries, (entry) => entry?.d);
  // `d` is either the order key itself or another truthy value that only says that the item
  // belongs here. Such an item gets undefined, which keeps both arrays in step.
  const orderKeys = targets.map((id) => {
    const key = entries![id]!.d;
    return typeof key === "string" ? key : undefined;
  });
  return { type: LinkType.PORTAL_ITEM, targets, orderKeys };
}

function portalEntries(document: ZibDocument): LinkList {
  const expanded = document[Z.PORTAL_EXPANDED_ZIB] ?? {};
  const states = document[Z.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE] ?? {};
  const targets: string[] = [];
  const data: number[] = [];
  for (const id of new Set([...Object.keys(expanded), ...Object.keys(states)])) {
    // Packs two facts into one number: the expanded flag and the shifted state. The shift must
    // keep the state clear of the flag, or the two could not be told apart.
    const datum = (expanded[id]?.e ? PortalEntry.EXPANDED : 0) | ((states[id]?.h ?? 0) << PortalEntry.STATE_SHIFT);
    // Neither expanded nor in a state other than 0: the entry says nothing, so it makes no link.
    if (datum === 0) continue;
    targets.push(id);
    data.push(datum);
  }
  return { type: LinkType.PORTAL_ENTRY, targets, data };
}

/**
 * Absent numbers become 0, the slots are read in a fixed order and the powerup codes are sorted,
 * so documents that differ only in the order of their stored keys come out the same.
 */
function zibKind(document: ZibDocument): ZibKind {
  const slotValues: Record<string, string> = {};
  for (const slot of Object.values(KeptSlot)) {
    const text = document[Z.POWERUP_SLOTS]?.[slot]?.v?.s;
    if (text) slotValues[slot] = text;
  }
  return {
    type: document[Z.TYPE] ?? 0,
    portalType: document[Z.PORTAL_TYPE] ?? 0,
    hiddenState: document[Z.HIDDEN_EXPLICTLY_INCLUDED_STATE] ?? 0,
    viewType: document[Z.VIEW_TYPE] ?? 0,
    embeddedSearch: document[Z.EMBEDDED_SEARCH_ID] ?? 0,
    marks: zibMarks(document),
    powerups: keysWhere(document[Z.APPLIED_POWERUPS], (entry) => entry?.v).sort(),
    slotValues,
    representsPowerup: document[Z.REPRESENTS_POWERUP] ?? "",
  };
}

/**
 * Packs yes-or-no facts into one number by OR, which needs a separate bit for each mark. A truthy
 * value of whatever type sets its bit: of a scheduler, for example, only its presence remains.
 */
function zibMarks(document: ZibDocument): number {
  const key = document[Z.KEY];
  let marks = 0;
  const mark = (bit: number, isSo: unknown) => {
    if (isSo) marks |= bit;
  };
  mark(ZibMark.COLLAPSED, document[Z.IS_COLLAPSED]);
  mark(ZibMark.NEED_TO_LEARN, document[Z.IS_OR_WAS_NEED_TO_LEARN_CARD]);
  mark(ZibMark.NOT_SHOWN_IN_EDITOR, document[Z.IS_NOT_SHOWN_IN_EDITOR]);
  mark(ZibMark.SIMPLE_TABLE, document[Z.SIMPLE_TABLE]);
  mark(ZibMark.FOLDER_OPEN, document[Z.FOLDER_OPEN]);
  mark(ZibMark.HAS_SCHEDULER, document[Z.SPACED_REPETITION_SCHEDULER]);
  mark(ZibMark.TRANSIENT_PORTAL, document[Z.TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL]);
  mark(ZibMark.POWERUP_PROPERTY, document[Z.DEPRECATED_REPRESENTS_POWERUP_PROPERTY]);
  mark(ZibMark.EMPTY, isEmptyText(key) && isEmptyText(document[Z.VALUE]));
  mark(ZibMark.KEY_IS_ONE_REFERENCE, isOneReference(key));
  mark(ZibMark.SKIP_LEARNING, document[Z.LEARN_PDF_SKIP_LEARNING]);
  mark(
    ZibMark.REPRESENTS_POWERUP_SLOT,
    document[Z.REPRESENTS_PLUGIN_POWERUP_SLOT] || document[Z.DEPRECATED_REPRESENTS_POWERUP_SLOT],
  );
  mark(ZibMark.COLLAPSED_PORTAL, document[Z.COLLAPSED_PORTAL]);
  return marks;
}

function addFilled(lists: LinkList[], list: LinkList): void {
  if (list.targets.length > 0) lists.push(list);
}

/** Most texts are plain. */
function holdsElements(text: RichText | null | undefined): boolean {
  return itemsOf(text).some((item) => typeof item === "object");
}

/** The keys of a stored map, as the ids that they are. */
function keysWhere<Entry>(map: Record<string, Entry> | null | undefined, test: (entry: Entry) => unknown): string[] {
  if (!map) return [];
  return Object.keys(map)
    .filter((key) => test(map[key]!))
    .map(unescapeDottedKey);
}

function itemsOf(text: RichText | null | undefined): RichText {
  return Array.isArray(text) ? text : [];
}

/**
 * Keeps the order of the text and repeats an id that is referenced twice;
 * `getZibOutgoingLinkedIds` removes such repeats.
 */
function referencedIds(text: RichText | null | undefined): string[] {
  return itemsOf(text).flatMap((item) =>
    typeof item === "object" && item?.i === RichTextElementKind.ZIB && item._id ? [item._id] : [],
  );
}

function textLinkIds(text: RichText | null | undefined): string[] {
  return itemsOf(text).flatMap((item) => {
    const id = typeof item === "object" && item?.i === RichTextElementKind.TEXT && item[RichTextMark.INLINE_LINK];
    return id ? [id] : [];
  });
}

/**
 * A text without items is empty, and so is one of blank strings and blank text elements. Another
 * element, such as a reference, makes it not empty.
 */
function isEmptyText(text: RichText | null | undefined): boolean {
  return itemsOf(text).every((item) => {
    if (typeof item === "string") return !item.trim();
    return item?.i === RichTextElementKind.TEXT && !item.text?.trim();
  });
}

function isOneReference(text: RichText | null | undefined): boolean {
  // Blank items do not count: a reference between two spaces is still the only one, but not a
  // reference next to a word or to a second reference.
  const items = itemsOf(text).filter((item) => !isEmptyText([item]));
  const [only] = items;
  return items.length === 1 && typeof only === "object" && only.i === RichTextElementKind.ZIB;
}
