import { Cards } from "#client/cards/card/card_collection.ts";
import type { Card } from "#client/cards/card/card_object.ts";
import { withAnswersOf } from "#client/cards/card/unheard_answers.ts";
import { allCardsOf, ensureCardsExistForZibs } from "#client/cards/card_set/ensure_cards.ts";
import { SpacedRepetitionSchedulerCollection } from "#client/cards/schedulers/scheduler_collection.ts";
import { findNamedNotes } from "#client/editor/clipboard/named_notes.ts";
import { namedByKey } from "#client/model/properties/property_reading.ts";
import { duplicateKeyStringFor } from "#client/model/zib/derived_fields.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { CardFields } from "#client/records/card_fields.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { SchedulerDocument } from "#client/records/scheduler_fields.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getDatabaseForOwner } from "#client/storage/documents/database.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import type { DocumentCollection, InsertOptions } from "#client/storage/documents/document_collection.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import {
  setBlockBroadcastAndForceReloadAfterEndWriteGuarantee,
  writeGuarantee,
} from "#client/storage/locks/write_guarantee.ts";
import type { FileLines } from "../markdown/file_documents.ts";

/** Finished documents, each with its id. What one refers to comes with it, came before it or was there already. */
export interface ImportBatch {
  notes: readonly ZibDocument[];
  cards?: readonly ImportedCard[];
  schedulers?: readonly SchedulerDocument[];
  /** Lines of documents that the import has made. */
  files?: readonly FileLines[];
  /** Notes that were here before, and whose answer may stand in a property of theirs. */
  backs?: readonly { zibId: string; slotId: string }[];
}

export type ImportedCard = Omit<CardFields, "owner">;

export interface ImportResult {
  addedNotes: number;
  addedCards: number;
  /** Pictures in new notes that still lie on other computers. */
  webImages?: { zibId: string; urls: string[] }[];
}

/** From so many notes on, the windows read everything anew afterwards instead of being told of each. */
export const LARGE_IMPORT = 20_000;

/** After so many documents, memory lets go of what is written. */
const KEPT_DOCUMENTS = 5000;

interface ImportRunOptions {
  /** Windows reload at the end. */
  isLarge?: boolean;
  /** The documents say when they were made and edited. */
  keepsTimes?: boolean;
  /** When all of it is stored, and before the windows load anew. */
  afterwards?(): Promise<void>;
}

/**
 * Runs an import in one transaction: a failure, or a kill, leaves the knowledge base as it was. In the heavy worker only,
 * which ends after a failure, and another one takes its place.
 */
export async function runImport<T>(
  knowledgeBaseId: string,
  { isLarge = false, keepsTimes = false, afterwards }: ImportRunOptions,
  write: (writer: ImportWriter) => Promise<T>,
): Promise<T> {
  for (const collection of [getZibCollection(knowledgeBaseId), Cards(knowledgeBaseId)]) {
    await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  }
  // What a name stood for in the last import may be called otherwise by now.
  await findNamedNotes([], knowledgeBaseId);
  const database = getDatabaseForOwner(knowledgeBaseId)!;
  const options = { pauseUndoRedo: true, allowClearingDocsFromMemoryStoreDuringRun: true };
  return writeGuarantee("import", options, async () => {
    if (isLarge) setBlockBroadcastAndForceReloadAfterEndWriteGuarantee();
    await getDatabaseCache().releaseUnusedDocsFromMemory("beforeImport");
    const result = await database
      .withLongRunningImportTransaction(() => write(new ImportWriter(knowledgeBaseId, keepsTimes)))
      .catch((failure) => {
        // Nothing has changed. Loaded anew, the window that imports could not say why.
        setBlockBroadcastAndForceReloadAfterEndWriteGuarantee(false);
        throw failure;
      });
    await afterwards?.();
    return result;
  });
}

/** Writes the documents of one import. A note that is there already stays as it is, and so does a card that was practised. */
export class ImportWriter {
  readonly result: ImportResult = { addedNotes: 0, addedCards: 0 };
  /** What this import has made: a document that comes twice is written once. */
  private readonly newIds = new Set<string>();
  private readonly cardIds = new Set<string>();
  private written = 0;

  constructor(
    readonly knowledgeBaseId: string,
    private readonly keepsTimes = false,
  ) {}

  async add({ notes, cards = [], schedulers = [], files = [], backs = [] }: ImportBatch): Promise<void> {
    if (files.length > 0) await (await import("../markdown/file_documents.ts")).writeFileLines(this, files);
    const zibs = getZibCollection(this.knowledgeBaseId) as unknown as ClientCollection;
    const known = await idsThatExist(zibs, notes);
    const newNotes = notes.filter(({ _id }) => !known.has(_id) && !this.newIds.has(_id) && this.newIds.add(_id));
    // Those of a backup may have been removed a moment ago.
    const mayBeRemoved = { dontCheckForExistingIds: false };
    await insertAll(SpacedRepetitionSchedulerCollection(this.knowledgeBaseId), schedulers, mayBeRemoved);
    await insertAll(zibs, newNotes.map(withDerivedFields), { stampTimes: !this.keepsTimes });
    this.result.addedNotes += newNotes.length;
    for (const { slotId, zibId } of backs) await this.giveBack(zibId, slotId);

    const isNew = ({ zibId }: ImportedCard) => this.newIds.has(zibId);
    const isFirst = ({ _id }: ImportedCard) => !this.cardIds.has(_id) && this.cardIds.add(_id);
    const ofNewNotes = cards.filter((card) => isNew(card) && isFirst(card));
    const others = cards.filter((card) => !isNew(card) && isFirst(card));
    await insertAll(Cards(this.knowledgeBaseId), await this.withFreeIds(ofNewNotes), { stampTimes: !this.keepsTimes });
    this.result.addedCards += ofNewNotes.length;
    const changed = await Promise.all(others.map((card) => this.mergeCard(card)));
    // A card may be off here. Their upkeep sees only to notes that are written.
    await ensureCardsExistForZibs([...new Set(changed.flatMap((zib) => zib ?? []))]);
    await this.makeRoom(newNotes.length + cards.length);
  }

  /** An earlier version took answers that are typed for details: without a back, nothing asks the note. */
  private async giveBack(zibId: string, slotId: string): Promise<void> {
    const zib = await getZibCollection(this.knowledgeBaseId).findOneAsync(zibId);
    if (!zib || zib.value) return;
    const below = await zib.childrenZibAsync();
    const detail = below.find((child) => namedByKey(child) === slotId);
    if (!detail?.value?.length || below.some((child) => child.getIsCardItem())) return;
    await zib.update({ [ZibFieldKeys.VALUE]: detail.value });
    if (!detail.hasChildren()) await detail.remove(RemoveReason.MERGE_PROPERTY);
  }

  /** A note that comes back may find that another one has its card: they were merged, and what stayed has taken it over. */
  private async withFreeIds(cards: readonly ImportedCard[]): Promise<ImportedCard[]> {
    const taken = await idsThatExist(Cards(this.knowledgeBaseId) as unknown as ClientCollection, cards);
    return cards.map((card) => (taken.has(card._id) ? { ...card, _id: generateId() } : card));
  }

  /**
   * Of a note that was here before. Its upkeep makes cards without a history: those take over the imported one. Answers the note
   * whose card has changed.
   */
  private async mergeCard(card: ImportedCard): Promise<ZibObject | undefined> {
    const zib = await getZibCollection(this.knowledgeBaseId).findOneAsync(card.zibId);
    if (!zib) return undefined;
    const own: Card | undefined = (await allCardsOf(zib)).find(({ cardType }) => cardType === card.cardType);
    // Answers that were taken back stay so.
    if (own && (own.h?.length || !withAnswersOf(own, card.h ?? []))) return undefined;
    const { _id, ...fields } = card;
    const cards = Cards(this.knowledgeBaseId);
    if (own) await own.update(fields, { dontAddToUndoRedo: true });
    // After a merge of notes, the card of that id may belong to another one.
    else await cards.insert((await cards.findOneAsync(_id)) ? fields : { ...card });
    this.result.addedCards++;
    return zib;
  }

  private async makeRoom(count: number): Promise<void> {
    this.written += count;
    if (this.written < KEPT_DOCUMENTS) return;
    this.written = 0;
    await flushAllBackgroundJobs("import");
    await getDatabaseCache().releaseUnusedDocsFromMemory("import");
  }
}

async function idsThatExist(collection: ClientCollection, documents: readonly { _id: string }[]): Promise<Set<string>> {
  const ids = documents.map(({ _id }) => _id);
  const store = await collection.getDatabaseStore();
  const notStored = new Set(await store!.idsWithoutRow(ids));
  return new Set(ids.filter((id) => !notStored.has(id) || collection.findOneRaw(id)));
}

/** Else every note would be written once more to get them. */
function withDerivedFields(note: ZibDocument): ZibDocument {
  const { KEY, PARENT, DUPLICATE_KEY_STRING } = ZibFieldKeys;
  return { ...note, [DUPLICATE_KEY_STRING]: duplicateKeyStringFor(note[KEY], note[PARENT]) };
}

interface LinkedCollection extends DocumentCollection {
  getTinyGraphLinker?: ClientCollection["getTinyGraphLinker"];
}

/** None of them exists. */
async function insertAll(
  collection: LinkedCollection,
  documents: readonly { _id: string }[],
  options?: InsertOptions<unknown>,
): Promise<void> {
  if (documents.length === 0) return;
  const linker = await collection.getTinyGraphLinker?.();
  // Each insert would look its id up in the database for itself, and wait for the one before it.
  await linker?.allocateNumberIdsAndLoadOutgoingIDsForDocsOrChanges(
    documents.map(({ _id }) => _id),
    documents as unknown as Record<string, unknown>[],
    "Present",
    "mutate",
    { allowAllocateNumberIds: true },
  );
  await Promise.all(
    documents.map((document) => collection.insert({ ...document }, { dontCheckForExistingIds: true, ...options })),
  );
}
