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

/** Fields with words of the user, or made from them, that say nothing of how notes hang together. */
const FIELDS_WITH_WORDS = [
  "AI_DATA",
  "BACKUP_POWERUP_CACHE",
  "CONCEPT_DUPLICATE_KEY_STRING",
  "DEBUG_TEXT",
  "DEBUG_TOOLTIP",
  "DUPLICATE_KEY_STRING",
  "ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG",
  "GENERATED_FLASHCARDS",
  "INTERACTIVE_LEARN_LESSON_CONTENT",
  "INTERACTIVE_LEARN_LESSON_PROGRESS",
  "INTERACTIVE_LEARN_LESSON_RUN",
  "INTERACTIVE_LEARN_LESSON_SOURCE",
  "INTERACTIVE_LEARN_SAVED_CARD",
  "INTERACTIVE_LEARN_SCOPE_RULES",
  "LEARN_PDF_CLASSIFICATION",
  "LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY",
  "LEARN_PDF_GENERATION",
  "LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY",
  "LEARN_PDF_SOURCE_INFO",
  "LEARN_PDF_STATE",
  "LESSON_SOURCE_INFO",
  "MISSING_PARENT_DEBUG_INFO",
  "NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING",
  "SEARCH_ALIASES",
  "SHARED_ARTICLE_SOURCE_TEXT",
  "SOURCE_SENTENCE",
  "SRC_ZIB_ID",
  "SUMMARY_CONTENT",
] as const;

/** `name`: that of the member of the backup that it stands in. */
export function bareDocument(document: StoredDocument, name: string): StoredDocument {
  if (name === "zib") return noteWithoutTexts(document);
  if (name === "cards") return cardWithoutTexts(document as CardDocument);
  const { name: _, ...scheduler } = document as SchedulerDocument;
  return scheduler;
}

/** The note with its place, links, tags and settings, and other words in place of its own. Powerups keep theirs. */
function noteWithoutTexts(note: ZibDocument): ZibDocument {
  const slot = powerupSlotDefinitions.get(note[DEPRECATED_REPRESENTS_POWERUP_SLOT] ?? "");
  if (note[REPRESENTS_POWERUP] || slot?.allowInNoTextGraphExport) return note;
  const bare: ZibDocument = { ...note };
  for (const name of FIELDS_WITH_WORDS) delete bare[ZibFieldKeys[name]];
  bare[KEY] = remapStringsAndRemovePrivateInfo(note[KEY] ?? []);
  if (note[VALUE]) bare[VALUE] = remapStringsAndRemovePrivateInfo(note[VALUE]);
  if (note[ALIASES]) bare[ALIASES] = note[ALIASES].map((alias) => ({ ...alias, alias: withoutWords(alias.alias) }));
  if (note[DRAWING]) {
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
    bare[DEPRECATED_POWERUP_CACHE] = mapEntries(note[DEPRECATED_POWERUP_CACHE], (slots, code) =>
      mapEntries(slots, (value, slotCode) => slotValue(value as SlotValue, powerupSlotStoreKey(code, slotCode))),
    );
  }
  return bare;
}

/** What was typed, chosen and judged is left out. When and how well it was answered stays. */
function cardWithoutTexts(card: CardDocument): CardDocument {
  const { nextTimeExplanation, h, ...rest } = card;
  const history = h?.map(({ date, score, responseTime, revealTime, scheduled, isCram, forceNextRevealDate }) => ({
    date,
    score,
    responseTime,
    revealTime,
    scheduled,
    isCram,
    forceNextRevealDate,
  }));
  return { ...rest, ...(history && { h: history }) };
}

interface SlotValue {
  v?: unknown;
  s?: unknown;
}

/** One of a fixed choice, such as a colour, is no word of the user's. */
function slotValue<T extends SlotValue | null>(value: T, storeKey: string): T {
  if (!value) return value;
  const key = parseStoredSlotKey(storeKey);
  const slot = key && powerupSlotDefinitions.get(powerupSlotKey(key.powerupCode, key.slotCode));
  if (slot?.enumValues || slot?.allowInNoTextGraphExport) return value;
  return {
    ...value,
    v: withoutWords(value.v as RichText | string | undefined),
    ...(value.s !== undefined && { s: PLACEHOLDER }),
  };
}

const PLACEHOLDER = "Lorem Ipsum";

const withoutWords = (text: RichText | string | null | undefined): RichText =>
  remapStringsAndRemovePrivateInfo(typeof text === "string" ? [text] : (text ?? []));

/** Handwriting is words too. */
const itemWithoutTexts = (item: DrawingItem): DrawingItem | null =>
  item.type === "squiggle" || item.type === "line_segments"
    ? null
    : { ...withoutWordsInside(item), ...(item.text && { text: withoutWords(item.text) }) };

const mapEntries = <T, U>(map: Record<string, T>, change: (entry: T, key: string) => U): Record<string, U> =>
  Object.fromEntries(Object.entries(map).map(([key, entry]) => [key, change(entry, key)]));
