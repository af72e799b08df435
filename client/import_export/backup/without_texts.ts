/*
 * Turns one record of a backup into one without the user's words, while structure, links, numbers
 * and study times remain. Notes first pass a list of permitted fields, then those that mix words
 * with structure are put back with filler text. Cards and schedulers go the other way: they keep
 * what isn't taken out. Slots are judged by the powerup registry, which has to be filled before
 * the first call, or chosen values such as colours become filler too.
 */
import {
  parseStoredSlotKey,
  powerupSlotDefinitions,
  powerupSlotKey,
  powerupSlotStoreKey,
} from "#client/model/powerups/registry.ts";
import { remapStringsAndRemovePrivateInfo, withoutWordsInside } from "#client/model/rich_text/private_info.ts";
import type { CardDocument } from "#client/records/card_fields.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { SchedulerDocument } from "#client/records/scheduler_fields.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EDIT_TIME } from "#client/storage/documents/merging/edit_times.ts";

const {
  ALIASES,
  DEPRECATED_POWERUP_CACHE,
  DEPRECATED_REPRESENTS_POWERUP_SLOT,
  DRAWING,
  KEY,
  POWERUP_SLOTS,
  POWERUP_SLOTS_HISTORY,
  REPRESENTS_POWERUP,
  VALUE,
} = ZibFieldKeys;

/**
 * Places, links, kinds and times. Numbers and switches stay as well; whatever else a note holds may be words, also in fields of
 * later.
 */
const FIELDS_WITHOUT_WORDS = [
  "APPLIED_POWERUPS",
  "APPLIED_POWERUPS_HISTORY",
  "DECK_MASTERY_LEVEL_COUNTS",
  "DEPRECATED_REPRESENTS_POWERUP_ENUM",
  "DEPRECATED_REPRESENTS_POWERUP_PROPERTY",
  "DEPRECATED_REPRESENTS_POWERUP_PROPERTY_LIST_ITEM",
  "DEPRECATED_REPRESENTS_POWERUP_SLOT",
  "DISABLED_CLOZE_IDS",
  "EMBEDDED_SEARCH_ID",
  "FIELD_LOCATION",
  "FIELD_TYPE",
  "GENERATE_CARDS_FOR_COLUMN",
  "HIDDEN_COLUMNS",
  "HISTORY",
  "MERGE_HISTORY",
  "MISSING_PARENT_ID",
  "PARENT",
  "PARENT_FRACTIONAL_INDEX",
  "PORTAL_DIRECTLY_INCLUDED_ZIB",
  "PORTAL_EXPANDED_ZIB",
  "PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE",
  "REPRESENTS_PLUGIN_POWERUP_SLOT",
  "SEARCH_PORTAL_ORDER",
  "SEARCH_PORTAL_ORDER_SLOT_ID",
  "SEARCH_RESULTS",
  "SELECT_SOURCE_TYPE",
  "SIMPLE_TABLE_CELL_TEXT_ALIGNMENT",
  "SIMPLE_TABLE_COL_TEXT_ALIGNMENT",
  "SIMPLE_TABLE_COL_TEXT_FORMATTING",
  "SIMPLE_TABLE_ROW_TEXT_ALIGNMENT",
  "SIMPLE_TABLE_ROW_TEXT_FORMATTING",
  "SOURCE_SENTENCE_ZIB_ID",
  "SPACED_REPETITION_SCHEDULER",
  "SPECIAL_PLACEHOLDER_TYPE",
  "TABLE_CELL_HEIGHT",
  "TABLE_COLUMN_ORDER",
  "TABLE_SORT",
  "TABLE_WIDTH",
  "TEMPLATE_SOURCE_ID",
  "TYPE_PARENT_ALIAS_MAP",
  "TYPE_PARENT_DICT",
  "excludedTypeParents",
] as const;
/**
 * A text or object field that is new to notes stays out of the result until its name is added to
 * the list above.
 */
const withoutWordsByKey = new Set<string>([
  "_id",
  "owner",
  EDIT_TIME,
  ...FIELDS_WITHOUT_WORDS.map((name) => ZibFieldKeys[name]),
]);
/**
 * Looks at the outermost value alone: `is_collapsed: true` stays because of its type, while an
 * unlisted object goes even if it holds nothing but numbers.
 */
const isWordless = ([field, value]: [string, unknown]) =>
  withoutWordsByKey.has(field) || value === null || ["number", "boolean"].includes(typeof value);

/** `name`: that of the member of the backup that it stands in. */
export function bareDocument(document: StoredDocument, name: string): StoredDocument {
  if (name === "zib") return noteWithoutTexts(document);
  if (name === "cards") return cardWithoutTexts(document as CardDocument);
  // Whatever is neither note nor card is taken for a scheduler and loses just its name, so another
  // kind of record needs a branch of its own before this.
  const { name: _, ...scheduler } = document as SchedulerDocument;
  return scheduler;
}

/** The note with its place, links, tags and settings, and other words in place of its own. Powerups keep theirs. */
function noteWithoutTexts(note: ZibDocument): ZibDocument {
  const slot = powerupSlotDefinitions.get(note[DEPRECATED_REPRESENTS_POWERUP_SLOT] ?? "");
  // These come back as the very same object, not as a copy.
  if (note[REPRESENTS_POWERUP] || slot?.allowInNoTextGraphExport) return note;
  // Key, value, aliases, drawing and slots are not on the list, so they are gone after this step
  // and return below only in their changed form.
  const bare = Object.fromEntries(Object.entries(note).filter(isWordless)) as ZibDocument;
  bare[KEY] = remapStringsAndRemovePrivateInfo(note[KEY] ?? []);
  if (note[VALUE]) bare[VALUE] = remapStringsAndRemovePrivateInfo(note[VALUE]);
  if (note[ALIASES]) bare[ALIASES] = note[ALIASES].map((alias) => ({ ...alias, alias: withoutWords(alias.alias) }));
  if (note[DRAWING]) {
    // The wrapper and its key stay even where the item becomes null, as it does for a squiggle.
    bare[DRAWING] = mapEntries(note[DRAWING], (entry) => ({ ...entry, i: entry.i && itemWithoutTexts(entry.i) }));
  }
  if (note[POWERUP_SLOTS]) {
    bare[POWERUP_SLOTS] = mapEntries(note[POWERUP_SLOTS], (entry, key) => ({ ...entry, v: slotValue(entry.v, key) }));
  }
  if (note[POWERUP_SLOTS_HISTORY]) {
    bare[POWERUP_SLOTS_HISTORY] = mapEntries(note[POWERUP_SLOTS_HISTORY], (entry, key) => ({
      ...entry,
      v: entry.v.map((value) => slotValue(value, key)),
    }));
  }
  if (note[DEPRECATED_POWERUP_CACHE]) {
    // The cache is nested by powerup and then by slot; joining both codes gives the kind of key
    // that slotValue can parse.
    bare[DEPRECATED_POWERUP_CACHE] = mapEntries(note[DEPRECATED_POWERUP_CACHE], (slots, code) =>
      mapEntries(slots, (value, slotCode) => slotValue(value as SlotValue, powerupSlotStoreKey(code, slotCode))),
    );
  }
  return bare;
}

/** What was typed, chosen and judged is left out. When and how well it was answered stays. */
function cardWithoutTexts(card: CardDocument): CardDocument {
  const { nextTimeExplanation, h, ...rest } = card;
  // Answers are rebuilt from named fields, so a chosen option falls away without being mentioned,
  // and so would a field added to answers later.
  const history = h?.map(({ date, score, responseTime, revealTime, scheduled, isCram, forceNextRevealDate }) => ({
    date,
    score,
    responseTime,
    revealTime,
    scheduled,
    isCram,
    forceNextRevealDate,
  }));
  // A card without a history gets no `h` at all, and an empty history stays an empty list.
  return { ...rest, ...(history && { h: history }) };
}

interface SlotValue {
  v?: unknown;
  s?: unknown;
}

/** Also of slots that stay: names of notes, filters and addresses stand in their texts. */
const SWITCH_NUMBER_OR_TIME = /^(true|false|[-+.:TZ\d]+)$/;

/** One of a fixed choice, such as a colour, is no word of the user's. */
function slotValue<T extends SlotValue | null>(value: T, storeKey: string): T {
  if (!value) return value;
  const key = parseStoredSlotKey(storeKey);
  const slot = key && powerupSlotDefinitions.get(powerupSlotKey(key.powerupCode, key.slotCode));
  // A choice stays whatever it is. Other permitted slots stay only if the whole of `s` fits the
  // pattern: “true” does, `query: "secret"` doesn't. A slot that the registry doesn't know counts
  // as words.
  if (slot?.enumValues || (slot?.allowInNoTextGraphExport && SWITCH_NUMBER_OR_TIME.test(String(value.s)))) return value;
  // Links inside `v` outlive this: “secret” followed by a link to d becomes “Lorem Ipsum” followed
  // by that link.
  return {
    ...value,
    v: withoutWords(value.v as RichText | string | undefined),
    ...(value.s !== undefined && { s: PLACEHOLDER }),
  };
}

/**
 * The remapping of rich text puts in the same words, so `v` and `s` of a slot still agree.
 */
const PLACEHOLDER = "Lorem Ipsum";

/**
 * The remapping takes a list, so a plain string is wrapped in one, and a missing text counts as an
 * empty list.
 */
const withoutWords = (text: RichText | string | null | undefined): RichText =>
  remapStringsAndRemovePrivateInfo(typeof text === "string" ? [text] : (text ?? []));

/** Handwriting is words too. */
const itemWithoutTexts = (item: DrawingItem): DrawingItem | null =>
  item.type === "squiggle" || item.type === "line_segments"
    ? null
    : { ...withoutWordsInside(item), ...(item.text && { text: withoutWords(item.text) }) };

/**
 * The key goes along to `change`, since slotValue can't tell choices from words without it.
 */
const mapEntries = <T, U>(map: Record<string, T>, change: (entry: T, key: string) => U): Record<string, U> =>
  Object.fromEntries(Object.entries(map).map(([key, entry]) => [key, change(entry, key)]));
