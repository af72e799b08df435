import type { CardDocument } from "#client/records/card_fields.ts";
import { SyncFieldKeys } from "#client/records/document_fields.ts";
import { type ZibDocument, type ZibField, ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import type { ImportedCard } from "../writing/import_writer.ts";

/** What a note of the backup is here; nothing for notes that it doesn't hold. */
export type IdOf = (id: string) => string | undefined;

const { IS_OR_WAS_NEED_TO_LEARN_CARD, PARENT, SPACED_REPETITION_SCHEDULER, SRC_ZIB_C, SRC_ZIB_ID } = ZibFieldKeys;
const { M_CREATION_OR_LAST_UNDELETE_TIME, U_LAST_UPDATE_TIME, V_VERSION_KEY } = SyncFieldKeys;

/** Besides those that the table of fields marks for backups: all name other notes. */
const furtherFields: readonly string[] = [
  PARENT,
  IS_OR_WAS_NEED_TO_LEARN_CARD,
  ZibFieldKeys.KEY,
  ZibFieldKeys.VALUE,
  ZibFieldKeys.TYPE_PARENT_DICT,
  ZibFieldKeys.TYPE_PARENT_ALIAS_MAP,
  ZibFieldKeys.SEARCH_ALIASES,
  ZibFieldKeys.SEARCH_PORTAL_ORDER_SLOT_ID,
  ZibFieldKeys.SOURCE_SENTENCE_ZIB_ID,
  ZibFieldKeys.MISSING_PARENT_ID,
  ZibFieldKeys.TABLE_SORT,
  ZibFieldKeys.HIDDEN_COLUMNS,
  ZibFieldKeys.PORTAL_DIRECTLY_INCLUDED_ZIB,
  ZibFieldKeys.PORTAL_EXPANDED_ZIB,
  ZibFieldKeys.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE,
  ZibFieldKeys.LEARN_PDF_STATE,
  ZibFieldKeys.LEARN_PDF_GENERATION,
  ZibFieldKeys.LEARN_PDF_SOURCE_INFO,
  ZibFieldKeys.LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY,
  ZibFieldKeys.LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY,
  ZibFieldKeys.DEPRECATED_POWERUP_CACHE,
];
const copiedFields = new Set<string>([
  ...(Object.values(ZibFieldSchema) as ZibField[]).flatMap(({ key, importConfig }) => (importConfig ? key : [])),
  ...furtherFields,
  ...["key,u", "value,u", M_CREATION_OR_LAST_UNDELETE_TIME, U_LAST_UPDATE_TIME, V_VERSION_KEY],
]);

interface NoteOptions {
  id: string;
  idOf: IdOf;
  schedulerIdOf: IdOf;
  /** Of the knowledge base that the backup was made of. */
  source: string;
}

/** The note as it is stored here: every id in it, wherever it stands, leads to what the import has made of that note. */
export function translatedNote(record: ZibDocument, { id, idOf, schedulerIdOf, source }: NoteOptions): ZibDocument {
  const copied = Object.fromEntries(Object.entries(record).filter(([field]) => copiedFields.has(field)));
  const scheduler = record[SPACED_REPETITION_SCHEDULER];
  return {
    ...(translateIds(copied, idOf) as ZibDocument),
    _id: id,
    [PARENT]: record[PARENT] ? (idOf(record[PARENT]) ?? record[PARENT]) : null,
    // One that comes back is no copy.
    [SRC_ZIB_ID]: record[SRC_ZIB_ID] ?? (id === record._id ? undefined : record._id),
    [SRC_ZIB_C]: id === record._id ? record[SRC_ZIB_C] : source,
    ...(scheduler && { [SPACED_REPETITION_SCHEDULER]: schedulerIdOf(scheduler) ?? null }),
  };
}

const bookkeeping = new Set<string>(["owner", ...Object.values(SyncFieldKeys)]);

export function translatedCard(card: CardDocument, zibId: string, id: string, idOf: IdOf): ImportedCard {
  const kept = Object.fromEntries(Object.entries(card).filter(([field]) => !bookkeeping.has(field)));
  return { ...(translateIds(kept, idOf) as ImportedCard), _id: id, zibId };
}

/** Some slots hold records as texts. */
const withIdsInJson = (json: string, idOf: IdOf) =>
  json.replace(/"([^"\\]+)"/g, (text, id: string) => (idOf(id) ? `"${idOf(id)}"` : text));

/** Ids are long and random: whatever reads like one is one, in every field of today and of later. */
function translateIds(value: unknown, idOf: IdOf): unknown {
  if (typeof value === "string") return idOf(value) ?? (/^[[{]/.test(value) ? withIdsInJson(value, idOf) : value);
  if (Array.isArray(value)) return value.map((item) => translateIds(item, idOf));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [idOf(key) ?? key, translateIds(item, idOf)]));
}
