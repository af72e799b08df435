/*
 * Keeps one collection of Zibs for each knowledge base and connects it with the code that reads
 * Zibs. Loading the module does the wiring: it registers the methods of Zibs, sets the getters
 * that `getZibCollection` goes through, and provides `zibTexts`. A collection is made by the
 * cache's factory when its knowledge base is first looked up, unless one was put there by hand.
 * Rich text code then uses `load` to bring Zibs and their parents into memory, and `find` to read
 * their text without waiting.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys, ZibFieldSchema } from "#client/records/zib_fields.ts";
import { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { ClientCollectionCache } from "#client/storage/documents/client_collection_cache.ts";
import { setZibCollectionCacheGetter, setZibCollectionGetter } from "#client/storage/documents/collection_accessors.ts";
import { OwnershipLevel } from "#client/storage/ids/ownership.ts";
import { getZibBackgroundJobManager } from "#client/storage/jobs/background_jobs.ts";
import { createZibLinker } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { provide } from "#libs/shared/service.ts";
import { learnedHere } from "../payloads/needs.ts";
import { powerupSlotStoreKey } from "../powerups/registry.ts";
import { namedByKey } from "../properties/property_reading.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { mendLostTexts } from "../rich_text/lost_texts.ts";
import { zibTexts } from "../rich_text/zib_texts.ts";
import { getZibCollection } from "./zib_lookup.ts";
import "./zib_methods.ts";
import { MakeZibObject, type ZibObject } from "./zib_object.ts";

export { createZib, makeNewZibDocument } from "./new_zib.ts";
export { asyncGetOrCreateZibWithKey, findZibWithKey } from "./zib_by_key.ts";
export { getZibCollection };

export const ZIB_COLLECTION_NAME = "quanta";

/**
 * Worked out once; `find` looks up the date under this key in the map of powerup slots.
 */
const DATE_OF_DAILY_DOCUMENT = powerupSlotStoreKey(
  BuiltInPowerupCode.DailyDocument,
  PowerupSlotCodes.DailyDocument.Date,
);

/**
 * Keyed by each field's stored key instead of its name in `ZibFieldSchema`: an entry `{ key: "x"
 * }` named `FOO` ends up under `x`.
 */
const zibSchema = Object.fromEntries(Object.values(ZibFieldSchema).map((field) => [field.key, field]));

/** Fields by which Zibs in memory are looked up. */
export const indexedZibFields: string[] = [
  ZibFieldKeys.REPRESENTS_POWERUP,
  ZibFieldKeys.SINGLETON_KEY,
  ZibFieldKeys.DUPLICATE_KEY_STRING,
  ZibFieldKeys.NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING,
  ZibFieldKeys.SRC_ZIB_ID,
];

const collections = new ClientCollectionCache<ClientCollection<ZibObject>>(
  ZIB_COLLECTION_NAME,
  OwnershipLevel.KNOWLEDGEBASE,
  (owner) =>
    new ClientCollection<ZibObject>({
      collectionName: ZIB_COLLECTION_NAME,
      owner,
      ownershipLevel: OwnershipLevel.KNOWLEDGEBASE,
      transformFunction: MakeZibObject,
      schema: zibSchema,
      mend: mendLostTexts,
      indexedFields: indexedZibFields,
      sharedTexts: [ZibFieldKeys.KEY, ZibFieldKeys.VALUE],
      lazyLoadFromDatabaseStore: true,
      constructTinyGraphLinker: createZibLinker,
      getBackgroundJobManager: getZibBackgroundJobManager,
      // Windows don't settle them.
      settleCrossed: async (...crossed) => (await import("../moves/crossed_moves.ts")).settleCrossedEdits(...crossed),
      // Imported only when there is something to settle, so loading this module doesn't wait for
      // it.
      settleReceived: async (...received) =>
        (await import("../moves/crossed_moves.ts")).settleReceivedEdits(...received),
      // `learnedHere()` is asked anew each time, not when the collection is made.
      keepOwn: (own, received) => learnedHere().missingIn(own, received),
    }),
);

// Must have run before anyone calls `getZibCollection`.
setZibCollectionGetter((knowledgeBaseId) => collections.lookup(knowledgeBaseId));
setZibCollectionCacheGetter(() => collections as unknown as ClientCollectionCache);

/** Asking for the collection itself would make one. What somebody has shared has none any more when it is closed. */
export const hasZibCollection = (knowledgeBaseId: string): boolean => !!collections.getIfExists(knowledgeBaseId);

/** For knowledge bases that live in memory only. */
export function addZibCollectionToCollectionCache(knowledgeBaseId: string, collection: object): void {
  // Later lookups get this collection instead of a new one. The cast checks nothing at run time,
  // so the caller must pass an object that can do what a `ClientCollection` does.
  collections.setCollection(knowledgeBaseId, collection as ClientCollection<ZibObject>);
}

provide(zibTexts, {
  // Answers from memory at once. The parent is among the fields because it decides whether key or
  // value is the name: a cell with the value "Ada" in a nameless row gives "Ada", any other Zib
  // its own key, or an empty list without one.
  find(id, knowledgeBaseId) {
    const { ALIASES, KEY, PARENT, VALUE } = ZibFieldKeys;
    const fields = { [KEY]: 1, [ALIASES]: 1, [VALUE]: 1, [PARENT]: 1 };
    const zib = getZibCollection(knowledgeBaseId).findOne(id, { fields });
    if (!zib) return undefined;
    const isoDate = zib[ZibFieldKeys.POWERUP_SLOTS]?.[DATE_OF_DAILY_DOCUMENT]?.v?.s;
    const isFile = zib[ZibFieldKeys.APPLIED_POWERUPS]?.[BuiltInPowerupCode.UploadedFile]?.v;
    const key = (standsForItsRow(zib) ? zib.value : zib.key) ?? [];
    return { key, aliases: zib[ALIASES] ?? [], isoDate, isFile };
  },
  // Fetches what `find` can't wait for. Only Zibs that may stand for their row need their parent,
  // which `standsForItsRow` reads synchronously.
  async load(ids, knowledgeBaseId) {
    const zibs = await getZibCollection(knowledgeBaseId).findManyAsync(ids);
    const passages = zibs.filter((zib) => zib.isSourceHighlight() || zib.hasPowerup(BuiltInPowerupCode.AudioHighlight));
    await Promise.all([
      ...zibs.filter(mayStandForItsRow).map((zib) => zib.parentZibAsync()),
      // A copied quotation names its source, and can't wait for that.
      ...passages.map((zib) => zib.zibsBeingReferencedInPowerupSlotsAsync()),
    ]);
  },
});

/**
 * The rows of a pasted table have no names: who refers to a person there has found the cell with the name. Its key is the column. The
 * notes in a cell of options or days may not be in memory.
 */
export function standsForItsRow(zib: ZibObject): boolean {
  // Naming the row changes the answer, so its key is the field asked for. With the value "Ada", a
  // row whose key is empty gives true if the cell has a slot; a row called "Staff" gives false.
  const row = mayStandForItsRow(zib) && zib.parentZib({ fields: { [ZibFieldKeys.KEY]: 1 } });
  return !!row && !row.key?.length && !!zib.getSlotThisRepresentsId();
}

/**
 * The part that can be told before the parent is loaded, which is why `load` filters by it. A
 * single reference anywhere in the value rules the Zib out.
 */
const mayStandForItsRow = (zib: ZibObject): boolean =>
  !!zib.value?.length && !zib.value.some(isRichTextZibReferenceItem) && !!namedByKey(zib);
