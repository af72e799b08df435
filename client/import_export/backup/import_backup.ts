import { Cards } from "#client/cards/card/card_collection.ts";
import { cardIdFor } from "#client/cards/card_set/ensure_cards.ts";
import { SpacedRepetitionSchedulerCollection } from "#client/cards/schedulers/scheduler_collection.ts";
import { toasts } from "#client/model/needs.ts";
import { findExistingZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { upgradeZib } from "#client/model/upgrades/powerup_format.ts";
import { isOfOlderVersion } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type CardDocument, CardFieldKeys, type CardType } from "#client/records/card_fields.ts";
import { type StoredDocument, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import type { SchedulerDocument } from "#client/records/scheduler_fields.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { getSettingsCollection } from "#client/storage/documents/settings_stores.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import type { SqliteCollectionStore } from "#client/storage/local_store/sqlite_collection_store.ts";
import { stopImports } from "../writing/import_sessions.ts";
import { type ImportWriter, LARGE_IMPORT, runImport } from "../writing/import_writer.ts";
import { endImportingState, setImportProgress } from "../writing/importing_state.ts";
import { type Backup, openBackup } from "./backup_reader.ts";
import { DifferingNotes } from "./differing_notes.ts";
import { importSchedulersFromBackup } from "./import_schedulers.ts";
import { type ListedNote, placeBesideKnown } from "./known_places.ts";
import { addUnheardAnswers, addUnheardLearning } from "./learning_of_backup.ts";
import { holdsNotes } from "./listed_notes.ts";
import { MissingFiles } from "./named_files.ts";
import { fillNamed, isOnlyName, namedSource, sourceOfNamed } from "./named_notes.ts";
import { findHiddenPlaces, hideInOpenPlaces, keepPrivate } from "./private_notes.ts";
import { ReadableRecords } from "./readable_records.ts";
import { withoutRightsOfPlugins } from "./restored_plugins.ts";
import { addSettings, hasOtherKnowledgeBases, restoreSettings, restoreSettingsOfAccount } from "./restored_settings.ts";
import { findStylePages, tickOff } from "./styles_of_backup.ts";
import { translatedCard, translatedNote } from "./translated_documents.ts";
import { removeUnpackedDatabase } from "./unpacked_database.ts";

/* Both ways run in the heavy worker. The window has written the files of the backup before. */

export interface BackupImportResult {
  added: number;
  /** All notes of the backup that are here now. */
  remapped: number;
  goToDocument?: string;
  /** All windows load anew. */
  isLarge: boolean;
  /** How many notes and cards of the backup nothing here can read. */
  unreadable: number;
  /** The names of those that came back switched off. */
  plugins?: string[];
  /** How many files that these notes name are not here. */
  missingFiles: number;
  /** How many cards that were here got answers. */
  practised?: number;
  /** It brought styles, which change nothing until somebody wants them. */
  hasStylesOff?: boolean;
  /** Notes that are here, and say something else in the backup. */
  differing?: Pick<DifferingNotes, "count" | "names">;
}

export interface BackupImportOptions {
  /** Of what was written since then there is no copy. */
  copiedAt?: number;
  /** The names of all files of the knowledge base, for a backup that brings none. */
  filesHere?: string[];
}

const { SuperPrivate } = BuiltInPowerupCode;
const { APPLIED_POWERUPS, PARENT, PARENT_FRACTIONAL_INDEX, REPRESENTS_POWERUP, SINGLETON_KEY, SRC_ZIB_ID } =
  ZibFieldKeys;
const GROUP = 1000;
/** The stored key of the setting that names it. */
const GLOBAL_SCHEDULER = "spacedRepetitionSchedulerIdKb";

interface Contents {
  notes: ListedNote[];
  /** Those that are private themselves. */
  hidden: ReadonlySet<string>;
  source: string;
  /** To be opened afterwards. */
  firstDocument?: string;
}

/** By the ids that their windows gave them. */
const cancelled = new Set<string>();

/** What was written is taken back. */
export function cancelBackupImport(id: string): void {
  cancelled.add(id);
}

/** `id` also names the lock that the window holds as long as it waits for the import. */
async function untilEnd<T>(id: string, run: (throwIfCancelled: () => void) => Promise<T>): Promise<T> {
  let isOver = false;
  // Its window has closed, or loads anew.
  if (id) void navigator.locks.request(id, () => isOver || stopImports());
  try {
    return await run(() => {
      if (cancelled.has(id)) throw new Error("The import was cancelled");
    });
  } finally {
    isOver = true;
    // The window may be gone, or load anew before it hears of the end.
    endImportingState();
    // Nor may it wait for this before it notes what to tell on its next page.
    void removeUnpackedDatabase();
  }
}

/** Reads the backup to its end, so that a damaged one changes nothing. */
async function readContents(backup: Backup): Promise<Contents> {
  const notes: Contents["notes"] = [];
  const hidden = new Set<string>();
  let source = "";
  let firstDocument: string | undefined;
  for await (const batch of backup.documents("zib.json")) {
    for (const document of batch as ZibDocument[]) {
      if (typeof document._id !== "string" || !document._id) throw new Error("A note of this backup has no id.");
      source ||= document.owner ?? "";
      const { _id, srcZibId, rcrt, singleton_key, parent } = document;
      notes.push({ _id, srcZibId, rcrt, singleton_key, parent });
      if (document[APPLIED_POWERUPS]?.[SuperPrivate]?.v) hidden.add(_id);
      const isDocument = document.applied_powerups?.[BuiltInPowerupCode.Document]?.v;
      if (isDocument && !document.parent && !rcrt) firstDocument ??= _id;
    }
  }
  if (notes.length === 0 || !backup.has("cards.json")) {
    throw new Error("This Kessaro backup contains no bullets or cards.");
  }
  for await (const _ of backup.documents("cards.json"));
  return { notes, hidden, source, firstDocument: backup.exportedDocumentId ?? firstDocument };
}

/** Brings the notes of a backup in beside those that are here. Those that came before stay as they are. */
export function mergeBackup(
  file: Blob,
  knowledgeBaseId: string,
  id = "",
  { filesHere }: BackupImportOptions = {},
): Promise<BackupImportResult> {
  return untilEnd(id, (throwIfCancelled) => merge(file, knowledgeBaseId, filesHere, throwIfCancelled));
}

async function merge(
  file: Blob,
  knowledgeBaseId: string,
  filesHere: string[] | undefined,
  throwIfCancelled: () => void,
): Promise<BackupImportResult> {
  const backup = new ReadableRecords(await openBackup(file));
  const { notes, hidden, source, firstDocument } = await readContents(backup);
  const isLarge = notes.length > LARGE_IMPORT;
  const missing = new MissingFiles(comesWithItsFiles(source, knowledgeBaseId) ? undefined : filesHere);
  const settings = await backup.allDocuments("knowledge_base_data.json");
  const globalId = settings.find(({ key }) => key === GLOBAL_SCHEDULER)?.value;
  const schedulers = (await backup.allDocuments("spaced_repetition_scheduler.json")) as SchedulerDocument[];
  await getZibCollection(knowledgeBaseId).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  const wasEmpty = !(await holdsNotes(knowledgeBaseId));
  const plan = await importSchedulersFromBackup(knowledgeBaseId, schedulers, wasEmpty ? undefined : globalId);
  const found = await matchNotes(knowledgeBaseId, notes);
  const { matched, onlyNamed } = found;
  const ids = new Map<string, string>();
  const idOf = (id: string) => ids.get(id);

  const newIds = new Set<string>();
  const own = ownNotes(notes, found, { isWhole: !backup.exportedDocumentId });
  /** With the ids of here. */
  const answeredOf = (batch: readonly StoredDocument[]) =>
    (batch as CardDocument[]).flatMap((card) => {
      if (!card.h?.length || !own.has(card.zibId)) return [];
      const zibId = matched.get(card.zibId)!;
      return translatedCard(card, zibId, zibId === card.zibId ? card._id : cardIdFor(zibId, card.cardType), idOf);
    });
  let practised = 0;
  const afterwards = async () => {
    await unlessItFails(() =>
      addSettings(settings, {
        knowledgeBaseId,
        idOf: (id) => ids.get(id) ?? plan.idsHere.get(id),
        isNew: (id) => newIds.has(id),
        wasEmpty,
      }),
    );
    // The stick with the backup may be gone by now.
    await unlessItFails(async () => {
      for await (const batch of backup.documents("cards.json")) {
        practised += await addUnheardAnswers(knowledgeBaseId, answeredOf(batch));
        if (isLarge) await getDatabaseCache().releaseUnusedDocsFromMemory("mergeBackup");
      }
    }, translate("The notes are restored, but not all answers to cards that were here."));
  };
  const cardIds = new Set<string>();
  /** Merged notes have several cards of one type. Upkeep finds the one that goes on. */
  const idOfCard = (zibId: string, cardType: CardType) => {
    const id = cardIdFor(zibId, cardType);
    if (cardIds.has(id)) return generateId();
    cardIds.add(id);
    return id;
  };
  const stoodInHidden = findHiddenPlaces(notes, hidden);
  const differing = new DifferingNotes(knowledgeBaseId, await storeOf(getZibCollection(knowledgeBaseId)));
  /** What came here from somebody else is meant to be changed. Its name alone says nothing of a note. */
  const isComparable = ({ _id, srcZibId }: ZibDocument) =>
    (own.has(_id) || (srcZibId !== undefined && matched.get(_id) === srcZibId)) && !isOnlyName({ srcZibId });
  let hasStylesOff = false;
  const added = await runImport(knowledgeBaseId, { isLarge, keepsTimes: true, afterwards }, async (writer) => {
    const orderKeys = await placeBesideKnown({ backup, notes, matched, knowledgeBaseId });
    // What was removed since comes back as what it was: references and tags still mean it.
    const isFromHere = source === knowledgeBaseId;
    for (const { _id } of notes) ids.set(_id, matched.get(_id) ?? (isFromHere ? _id : generateId()));
    await writer.add({ notes: [], schedulers: plan.added });
    let done = 0;
    const older: string[] = [];
    const styles: string[] = [];
    const cameFromHidden: string[] = [];
    const stylePages = await findStylePages(knowledgeBaseId, notes, idOf);
    for await (const batch of backup.documents("zib.json")) {
      const fresh = (batch as ZibDocument[]).filter(({ _id }) => !matched.has(_id));
      const schedulerIdOf = (id: string) => plan.idsHere.get(id);
      const translated = (note: ZibDocument) =>
        translatedNote(note, { id: ids.get(note._id)!, idOf, schedulerIdOf, source });
      const made = fresh.map((note) => {
        const orderKey = orderKeys.get(note._id);
        return { ...translated(note), ...(orderKey && { [PARENT_FRACTIONAL_INDEX]: orderKey }) };
      });
      await differing.lookIn((batch as ZibDocument[]).filter(isComparable).map(translated));
      await fillNamed(
        knowledgeBaseId,
        (batch as ZibDocument[]).filter(({ _id }) => onlyNamed.has(_id)).map(translated),
      );
      const learnt = (batch as ZibDocument[]).filter(({ _id }) => own.has(_id));
      const known = (batch as ZibDocument[]).flatMap(({ _id }) => (hidden.has(_id) && matched.get(_id)) || []);
      await keepPrivate(knowledgeBaseId, known);
      await addUnheardLearning(knowledgeBaseId, learnt.map(translated));
      missing.lookIn(made);
      for (const { _id } of made) newIds.add(_id);
      older.push(...made.filter(isOfOlderVersion).map(({ _id }) => _id));
      styles.push(...made.flatMap(({ _id, parent }) => (parent && stylePages.has(parent) ? _id : [])));
      await writer.add({ notes: made });
      const besideKnown = fresh.filter(({ parent }) => parent && matched.has(parent) && stoodInHidden(parent));
      cameFromHidden.push(...besideKnown.map(({ _id }) => ids.get(_id)!));
      done += batch.length;
      setImportProgress("writing", done / notes.length);
      throwIfCancelled();
    }
    await hideInOpenPlaces(knowledgeBaseId, cameFromHidden);
    for await (const batch of backup.documents("cards.json")) {
      // New ones take over the whole card.
      const here = await Cards(knowledgeBaseId).findManyAsync(answeredOf(batch).map(({ _id }) => _id));
      practised += here.filter(({ h, takenBack }) => !h?.length && !takenBack?.length).length;
      const cards = (batch as CardDocument[]).flatMap((card) => {
        const zibId = ids.get(card.zibId);
        return zibId ? translatedCard(card, zibId, idOfCard(zibId, card.cardType), idOf) : [];
      });
      await writer.add({ notes: [], cards });
      throwIfCancelled();
    }
    await upgradeNotes(knowledgeBaseId, older);
    hasStylesOff = await tickOff(knowledgeBaseId, styles);
    return writer.result.addedNotes;
  });
  await backup.close();
  const goToDocument = ids.get(firstDocument ?? "");
  const { leftOut: unreadable } = backup;
  return {
    added,
    remapped: notes.length,
    goToDocument,
    isLarge,
    unreadable,
    missingFiles: missing.count,
    practised,
    hasStylesOff,
    differing: { count: differing.count, names: differing.names },
  };
}

/** An account's own files are fetched from its backend as soon as somebody looks at them. */
const comesWithItsFiles = (source: string, knowledgeBaseId: string) =>
  source === knowledgeBaseId && accountKnowledgeBases().some(({ _id }) => _id === knowledgeBaseId);

/** A copy that is made afterwards has all that was written before the answered time. */
export async function timeBeforeCopy(knowledgeBaseId: string): Promise<number> {
  await flushAllBackgroundJobs("timeBeforeCopy");
  const time = getOrCreateDatabaseForOwner(knowledgeBaseId).storeClock.seal();
  await getDatabaseCache().flushToDatabaseStore("timeBeforeCopy", [knowledgeBaseId]);
  return time;
}

/**
 * Puts a backup in the place of all that is here. What was written since `copiedAt` is in no copy, and stays: other programs and
 * devices may write at any time.
 */
export function replaceWithBackup(
  file: Blob,
  knowledgeBaseId: string,
  id = "",
  { copiedAt, filesHere }: BackupImportOptions = {},
): Promise<BackupImportResult> {
  return untilEnd(id, async (throwIfCancelled) =>
    replace(
      file,
      knowledgeBaseId,
      { copiedAt: copiedAt ?? (await timeBeforeCopy(knowledgeBaseId)), filesHere },
      throwIfCancelled,
    ),
  );
}

async function replace(
  file: Blob,
  knowledgeBaseId: string,
  { copiedAt, filesHere }: BackupImportOptions & { copiedAt: number },
  throwIfCancelled: () => void,
): Promise<BackupImportResult> {
  const backup = new ReadableRecords(await openBackup(file));
  const { notes, source, firstDocument } = await readContents(backup);
  const missing = new MissingFiles(comesWithItsFiles(source, knowledgeBaseId) ? undefined : filesHere);
  const ids = new Set(notes.map(({ _id }) => _id));
  const { settings: ofAccount, plugins } = await withoutRightsOfPlugins(
    await backup.allDocuments("user_data.json"),
    await hasOtherKnowledgeBases(knowledgeBaseId),
  );
  const ofKnowledgeBase = await backup.allDocuments("knowledge_base_data.json");
  const schedulers = (await backup.allDocuments("spaced_repetition_scheduler.json")) as SchedulerDocument[];
  const replaceNotes = async (writer: ImportWriter) => {
    const kept = await notesSince(copiedAt, knowledgeBaseId);
    const keptCards = await cardsOf(kept, knowledgeBaseId);
    await removeAll(Cards(knowledgeBaseId), keptCards);
    await removeAll(getZibCollection(knowledgeBaseId), kept);
    await removeAll(SpacedRepetitionSchedulerCollection(knowledgeBaseId));
    await writer.add({ notes: [], schedulers: schedulers.map(withoutBookkeeping) });
    let done = 0;
    const older: string[] = [];
    for await (const batch of backup.documents("zib.json")) {
      missing.lookIn(batch);
      older.push(...(batch as ZibDocument[]).filter(isOfOlderVersion).map(({ _id }) => _id));
      await writer.add({ notes: batch.map(withoutBookkeeping) as ZibDocument[] });
      done += batch.length;
      setImportProgress("writing", done / notes.length);
      throwIfCancelled();
    }
    for await (const batch of backup.documents("cards.json")) {
      const cards = (batch as CardDocument[]).filter(({ zibId }) => ids.has(zibId)).map(withoutBookkeeping);
      await writer.add({ notes: [], cards: cards as CardDocument[] });
      throwIfCancelled();
    }
    await upgradeNotes(knowledgeBaseId, older);
  };
  const afterwards = () =>
    unlessItFails(async () => {
      await restoreSettingsOfAccount(ofAccount, knowledgeBaseId, ids);
      await restoreSettings(getSettingsCollection("SyncKB", knowledgeBaseId), ofKnowledgeBase);
    });
  await runImport(knowledgeBaseId, { isLarge: true, keepsTimes: true, afterwards }, replaceNotes);
  await backup.close();
  return {
    added: notes.length,
    remapped: notes.length,
    goToDocument: firstDocument,
    isLarge: true,
    unreadable: backup.leftOut,
    plugins,
    missingFiles: missing.count,
  };
}

/** The notes are stored by then: the import has not failed. */
async function unlessItFails(
  restore: () => Promise<void>,
  warning = translate("The notes are restored, but not all settings of the backup."),
): Promise<void> {
  try {
    await restore();
  } catch (error) {
    console.error("A part of a backup was not restored", error);
    toasts().warning(warning);
  }
}

interface MatchedNotes {
  /** What notes of the backup are here, by their ids there. */
  matched: Map<string, string>;
  /** Those of which only the name is here. */
  onlyNamed: Set<string>;
  /** How many notes began here. */
  ownCount: number;
}

/** By its own id, by where an earlier import had it from, or because there can be only one such note. */
async function matchNotes(knowledgeBaseId: string, notes: Contents["notes"]): Promise<MatchedNotes> {
  await getDatabaseCache().flushToDatabaseStore("matchNotes", [knowledgeBaseId]);
  const store = await storeOf(getZibCollection(knowledgeBaseId));
  const [bySource, bySingleton] = [
    new Map(await store.idsByText(SRC_ZIB_ID)),
    new Map(await store.idsByText(SINGLETON_KEY)),
  ];
  const matched = new Map<string, string>();
  const namesHere = new Set<string>();
  for (const [srcZibId, id] of bySource) if (isOnlyName({ srcZibId })) namesHere.add(id);
  const onlyNamed = new Set<string>();
  for (let at = 0; at < notes.length; at += GROUP) {
    const group = notes.slice(at, at + GROUP);
    const named = group.flatMap(({ _id, srcZibId }) => (srcZibId ? [_id, sourceOfNamed(srcZibId)] : _id));
    const missing = new Set(await store.idsWithoutRow(named));
    // It may also have gone from here to another computer, and comes back.
    const idOfSource = (source: string) => (missing.has(source) ? bySource.get(source) : source);
    for (const { _id, srcZibId, rcrt, singleton_key } of group) {
      const id = missing.has(_id)
        ? (bySource.get(_id) ??
          (srcZibId ? idOfSource(sourceOfNamed(srcZibId)) : undefined) ??
          bySource.get(namedSource(sourceOfNamed(srcZibId ?? _id))) ??
          (singleton_key ? bySingleton.get(singleton_key) : undefined) ??
          (rcrt ? (await findExistingZibForPowerup(rcrt, knowledgeBaseId))?._id : undefined))
        : _id;
      if (id) matched.set(_id, id);
      if (id && namesHere.has(id) && !isOnlyName({ srcZibId })) onlyNamed.add(_id);
    }
  }
  return { matched, onlyNamed, ownCount: (await store.count()) - bySource.size - bySingleton.size };
}

/**
 * Those that the same person has here and in the backup. What an import has brought from elsewhere may come back from somebody
 * else, with that person's answers. But where notes have the same ids on both sides, one computer began with those of the other,
 * and a whole backup that has most notes of here is of a computer that got them all: what both have under different ids is that
 * person's too. Somebody with whom a few documents were shared may give away all of their notes.
 */
function ownNotes(
  notes: Contents["notes"],
  { matched, onlyNamed, ownCount }: MatchedNotes,
  { isWhole }: { isWhole: boolean },
): ReadonlySet<string> {
  const isSame = ({ _id }: ListedNote) => matched.get(_id) === _id;
  const cameFromHere = ({ _id, srcZibId }: ListedNote) => srcZibId !== undefined && matched.get(_id) === srcZibId;
  const hasMost = isWhole && notes.filter(cameFromHere).length > ownCount / 2;
  if (!hasMost && !notes.some(isSame)) return new Set();
  // Every knowledge base has made its own pages of days and powerups.
  const isWritten = ({ _id, rcrt, singleton_key }: ListedNote) => !rcrt && !singleton_key && !onlyNamed.has(_id);
  return new Set(notes.flatMap((note) => (isSame(note) || (matched.has(note._id) && isWritten(note)) ? note._id : [])));
}

/** Which notes came or were changed since then, with all that they stand in. The program's own are no loss. */
async function notesSince(time: number, knowledgeBaseId: string): Promise<Set<string>> {
  await getDatabaseCache().flushImportBatchToDatabaseStore("replaceWithBackup");
  const store = await storeOf(getZibCollection(knowledgeBaseId));
  const kept = new Set<string>();
  const changed = await store.wherePropertyIsGreaterThan(Y_LAST_LOCAL_TIME, time, true);
  // The page of a day is no loss by itself, but what was written on it needs it.
  let found = changed.filter((note) => !note[SINGLETON_KEY]);
  while (found.length > 0) {
    const written = found.filter((note) => !note[REPRESENTS_POWERUP]);
    for (const { _id } of written) kept.add(_id);
    const parents = written.flatMap(({ [PARENT]: parent }) => (parent && !kept.has(parent) ? parent : []));
    found = await store.bulkGet([...new Set(parents)]);
  }
  return kept;
}

async function cardsOf(notes: ReadonlySet<string>, knowledgeBaseId: string): Promise<Set<string>> {
  if (notes.size === 0) return new Set();
  const pairs = await (await storeOf(Cards(knowledgeBaseId))).idsByText(CardFieldKeys.ZIB_ID);
  return new Set(pairs.flatMap(([note, card]) => (notes.has(note) ? card : [])));
}

const storeOf = async (collection: unknown) =>
  (await (collection as ClientCollection).getDatabaseStore()) as unknown as SqliteCollectionStore;

async function removeAll(collection: Pick<ClientCollection, "remove">, kept?: ReadonlySet<string>): Promise<void> {
  const ids = (await (await storeOf(collection)).primaryKeys()).filter((id) => !kept?.has(id));
  for (let at = 0; at < ids.length; at += GROUP) {
    await Promise.all(ids.slice(at, at + GROUP).map((id) => collection.remove(id)));
    await getDatabaseCache().releaseUnusedDocsFromMemory("replaceWithBackup");
  }
}

async function upgradeNotes(knowledgeBaseId: string, ids: readonly string[]): Promise<void> {
  for (let at = 0; at < ids.length; at += GROUP) {
    setImportProgress("upgrading", at / ids.length);
    const zibs = await getZibCollection(knowledgeBaseId).findManyAsync(ids.slice(at, at + GROUP));
    for (const zib of zibs) await upgradeZib(zib);
  }
}

/** Their numbers and times of storing are those of another database. */
function withoutBookkeeping<D extends StoredDocument>({ owner, b, x, y, o, p, s, z, ...document }: D): StoredDocument {
  return document as unknown as StoredDocument;
}
