/*
 * Reduces a document to its name and place, and later completes such a note from the full
 * document. `onlyName` marks the reduced copy by putting a prefix before its source, which
 * `isOnlyName` tests. `fillNamed` finds the note by the same id, replaces the marked source with
 * that of the document and adds what the note lacks.
 */
import { dequal } from "dequal/lite";
import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type StoredDocument, SyncFieldKeys } from "#client/records/document_fields.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isRecord } from "#client/runtime/values/records.ts";

/*
 * Of a note that a document only names, its backup holds no more than the name. Where such a note is here already, an import of
 * the note itself fills it.
 */

const { DailyDocument, Document, Slot, SuperPrivate, UsedAsTag } = BuiltInPowerupCode;
const {
  ALIASES,
  APPLIED_POWERUPS,
  CREATED_AT,
  KEY,
  PARENT,
  PARENT_FRACTIONAL_INDEX,
  POWERUP_SLOTS,
  REPRESENTS_POWERUP,
  SINGLETON_KEY,
  SRC_ZIB_C,
  SRC_ZIB_ID,
  TYPE,
  VALUE,
} = ZibFieldKeys;

const NAMED = "name:";
const keptFields = new Set<string>([
  ...["_id", "owner", CREATED_AT, PARENT, PARENT_FRACTIONAL_INDEX, KEY, ALIASES, TYPE, REPRESENTS_POWERUP],
  ...Object.values(SyncFieldKeys),
]);
/** Where it shows as what, and by what an import knows it. */
const keptPowerups = new Set<string>([DailyDocument, Document, Slot, SuperPrivate, UsedAsTag]);
/**
 * Compared as beginnings of slot keys: the first two let through every slot of their powerup, the
 * others just the slot they name.
 */
const keptSlots = [
  `${DailyDocument}_`,
  `${UsedAsTag}_`,
  `${Document}_${PowerupSlotCodes.Document.IsFolder}`,
  `${Document}_${PowerupSlotCodes.Document.Status}`,
];

export const isOnlyName = ({ srcZibId }: Pick<ZibDocument, "srcZibId">): boolean => !!srcZibId?.startsWith(NAMED);
/** The note itself, by the name of its source. */
export const sourceOfNamed = (source: string): string =>
  source.startsWith(NAMED) ? source.slice(NAMED.length) : source;
/**
 * Adds the prefix without looking for one, so a source that may have it goes through
 * `sourceOfNamed` first.
 */
export const namedSource = (source: string): string => NAMED + source;

/** `isInValue`: for a cell that is called by what it holds. */
export function onlyName(document: StoredDocument, { isInValue = false } = {}): StoredDocument {
  const note = document as ZibDocument;
  const kept = Object.fromEntries(Object.entries(note).filter(([field]) => keptFields.has(field))) as ZibDocument;
  const isDay = note[APPLIED_POWERUPS]?.[DailyDocument]?.v;
  // The order matters: the entries below replace what `kept` brought, such as a key with files in
  // it. The source `file:a` becomes `name:file:a`, and one that is marked already stays as it is.
  // Without a source the id is used.
  return {
    ...kept,
    [KEY]: withoutFiles(note[KEY]),
    ...(isInValue && { [VALUE]: withoutFiles(note[VALUE]) }),
    [APPLIED_POWERUPS]: entriesOf(note[APPLIED_POWERUPS], (code) => keptPowerups.has(code)),
    [POWERUP_SLOTS]: entriesOf(note[POWERUP_SLOTS], (key) => keptSlots.some((start) => key.startsWith(start))),
    ...(isDay && { [SINGLETON_KEY]: note[SINGLETON_KEY] }),
    [SRC_ZIB_ID]: namedSource(sourceOfNamed(note[SRC_ZIB_ID] ?? note._id)),
  };
}

/**
 * An item that mentions a stored file is dropped whole, not just the mention.
 */
const withoutFiles = (text: RichText | null | undefined) =>
  text?.filter((item) => !JSON.stringify(item).includes(LOCAL_FILE_PLACEHOLDER));

const entriesOf = <T>(map: Record<string, T> | null | undefined, isKept: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(map ?? {}).filter(([key]) => isKept(key)));

const ownFields = new Set<string>(["_id", "owner", PARENT, PARENT_FRACTIONAL_INDEX, ...Object.values(SyncFieldKeys)]);

/** What somebody has written there meanwhile stays. */
export async function fillNamed(knowledgeBaseId: string, documents: readonly ZibDocument[]): Promise<void> {
  const collection = getZibCollection(knowledgeBaseId);
  for (const document of documents) {
    const zib = await collection.findOneAsync(document._id);
    if (!zib) continue;
    const changes: Record<string, unknown> = { [SRC_ZIB_ID]: document[SRC_ZIB_ID], [SRC_ZIB_C]: document[SRC_ZIB_C] };
    // The name here was stored without files, so the comparison leaves them out as well. If it
    // differs, somebody has edited it and it stays.
    if (dequal(zib[KEY], withoutFiles(document[KEY]))) changes[KEY] = document[KEY];
    for (const [field, value] of Object.entries(document)) {
      const own = (zib as unknown as Record<string, unknown>)[field];
      if (ownFields.has(field) || field.endsWith(",u") || field in changes) continue;
      // Just null and undefined count as lacking; an empty text, 0 or false stays.
      if ((own ?? undefined) === undefined) changes[field] = value;
      else if (isRecord(own) && isRecord(value)) {
        // Maps are merged entry by entry, each under its own path: with `{ a: 1 }` here and `{ a:
        // 2, b: 3 }` arriving, only `b` is written.
        for (const [key, entry] of Object.entries(value))
          if (!own[key]) changes[fieldPath(field as typeof KEY, key)] = entry;
      }
    }
    await zib.update(changes);
  }
}
