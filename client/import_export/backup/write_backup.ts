/*
 * Streams the stored documents of a knowledge base into an archive, one JSON member per table,
 * then adds the files those documents name and a small metadata member. Pages of documents pass
 * through async generators that may narrow or strip them, and memberText turns them into text
 * while noting file names in two shared sets. The tables therefore have to be written before the
 * loops over files and words run. With a single document, the notes and cards are narrowed to what
 * it needs and private parts are taken out on the way.
 */
import { allCardsOf } from "#client/cards/card_set/ensure_cards.ts";
import {
  isFileThere,
  isFileWithinReach,
  LOCAL_FILE_PLACEHOLDER,
  readStoredFile,
  wordsFileOf,
} from "#client/model/files/stored_files.ts";
import { withoutErasedItems } from "#client/model/payloads/erased_items.ts";
import type { ExportDepth } from "#client/model/references/export_closure.ts";
import { standsForItsRow } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcGetAppVersionSync } from "#client/runtime/window/desktop_host.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getOrCreateDatabaseForOwner } from "#client/storage/documents/database.ts";
import { findKnowledgeBaseRecord } from "#client/storage/ids/current_knowledge_base.ts";
import type { SqliteCollectionStore } from "#client/storage/local_store/sqlite_collection_store.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { ArchiveFile } from "../export/archive_file.ts";
import { getExportFileBaseName, nameOfKnowledgeBase } from "../export/export_names.ts";
import { CutImages } from "./cut_images.ts";
import { fileNamesIn, filesNamedBy, soundFilesOf } from "./named_files.ts";
import { onlyName } from "./named_notes.ts";

/**
 * Bounds how much is looked up and held at a time: 2500 ids are read as slices of 1000, 1000 and
 * 500.
 */
const IDS_AT_ONCE = 1000;
/** The version of stored documents. */
const EXPORT_VERSION = 1;

interface BackupOptions {
  knowledgeBaseId: string;
  /** Only this document, with all that it needs to read the same elsewhere. */
  document?: ZibObject;
  /** Only how the notes hang together: without their words, files and settings. */
  stripText?: boolean;
  /**
   * Gets a fraction from 0 to 1. A whole backup also reports 0.5 between notes and cards; an
   * export of one document goes from 0 straight to 0.9.
   */
  setProgress?(done: number): void;
}

/**
 * Saves every note, card, scheduler and setting as it is stored, and the files that notes name: all that another computer
 * needs. Answers the folder, or nothing when the user changed their mind.
 */
export async function writeJsonBackup({
  knowledgeBaseId,
  document,
  stripText = false,
  setProgress,
}: BackupOptions): Promise<string | undefined> {
  const archive = await ArchiveFile.ask(
    `${getExportFileBaseName("json", nameOfKnowledgeBase(knowledgeBaseId))}.zib`,
    knowledgeBaseId,
  );
  // Nothing is open yet when the user declines, so this return stands before the try whose end
  // disposes of the archive.
  if (!archive) return undefined;
  try {
    setProgress?.(0);
    // The pages below are read from the store, so changes still on their way there would be
    // missing from the backup.
    await waitUntilChangesAreStored("Export");
    // Filled by memberText as a side effect of writing the tables. Being sets, they hold a file
    // once, however many notes name it.
    const files = new Set<string>();
    const words = new Set<string>();
    const cutImages = new CutImages();
    // The head of a stripped export carries no user id, knowledge base id or name.
    const head = stripText
      ? { exportDate: new Date().toISOString(), exportVersion: EXPORT_VERSION, documentZibToExportId: document?._id }
      : headOf(knowledgeBaseId, document);
    // Each table goes through here, so stripping and the collecting of file names apply to all of
    // them alike.
    const write = (name: string, pages: AsyncIterable<StoredDocument[]>) =>
      archive.addLongText(
        `${name}.json`,
        memberText(stripText ? withoutTexts(pages, name) : pages, head, { files, words }),
      );
    if (document) {
      const { zibs, isOnlyNamed, cellsWithNames } = await collectExportZibs(document);
      // The objects in memory only supply the ids. What is written is the stored form, read anew
      // from the table.
      const stored = documentsOf(
        knowledgeBaseId,
        "quanta",
        zibs.map(({ _id }) => _id),
      );
      // While these pages stream by, cutImages looks at them. It has to see them before
      // blankedFile is asked about the files further down.
      await write("zib", withoutPrivateParts(stored, { isOnlyNamed, cellsWithNames }, cutImages));
      // A note that comes along only by its name travels without its cards.
      await write("cards", cardsOf(zibs.filter(({ _id }) => !isOnlyNamed(_id))));
    } else {
      await write("zib", pagesOf(knowledgeBaseId, "quanta"));
      setProgress?.(0.5);
      await write("cards", pagesOf(knowledgeBaseId, "cards"));
    }
    // Schedulers are written whole, even for a single document.
    await write("spaced_repetition_scheduler", pagesOf(knowledgeBaseId, "spaced_repetition_scheduler"));
    // Settings belong to a whole backup only. The last table is read under the user's id, the
    // others under that of the knowledge base.
    if (!document && !stripText) {
      await write("knowledgebase_local_stored_data", pagesOf(knowledgeBaseId, "knowledgebase_local_stored_data"));
      await write("knowledge_base_data", pagesOf(knowledgeBaseId, "knowledge_base_data"));
      await write("user_data", pagesOf(Accounts.userId()!, "user_data"));
    }
    const missing: string[] = [];
    let numDamaged = 0;
    // A set that grows during for...of also yields the new entries, and a name it already holds is
    // not visited again. So pictures found in an article get their turn, and the loop still ends.
    for (const name of stripText ? [] : files) {
      const address = LOCAL_FILE_PLACEHOLDER + name;
      // A note may name a file that was lost long ago.
      if (!(await isFileWithinReach(address, knowledgeBaseId).catch(() => false))) {
        // A check that throws counts as a missing file too, so one unreachable file does not end
        // the whole backup.
        missing.push(name);
        continue;
      }
      try {
        // Where blankedFile answers nothing, the stored file goes in as it is. Where it throws,
        // the picture is left out and counted, never replaced by the whole one.
        archive.addFile(`files/${name}`, (await cutImages.blankedFile(name, archive, knowledgeBaseId)) ?? address);
      } catch (error) {
        // Whole, a damaged picture could show what was cut off from it.
        console.warn("A picture was left out of a backup", error);
        numDamaged++;
        continue;
      }
      // The pictures of a stored article are named nowhere else. The loop comes to them too.
      if (!name.endsWith(".html")) continue;
      const article = await (await readStoredFile(address, knowledgeBaseId)).text();
      for (const picture of fileNamesIn(article)) files.add(picture);
    }
    // These texts are optional: one that is not here is skipped without being counted as missing.
    for (const name of stripText ? [] : words) {
      const address = LOCAL_FILE_PLACEHOLDER + name;
      if (await isFileThere(address, knowledgeBaseId)) archive.addFile(`files/${name}`, address);
    }
    const version = ipcGetAppVersionSync();
    archive.addText("metadata.json", JSON.stringify({ version, time: Date.now(), date: String(new Date()) }));
    setProgress?.(0.9);
    await archive.save();
    // Being offline explains missing files only to somebody signed in, so the others get no such
    // warning. The state is read without subscribing to it.
    if (missing.length > 0 && SignInStore.get() && !Tracker.nonreactive(isBackendInReach)) {
      const text =
        "You're offline: {{count, number}} files that are only on your other devices are missing in this backup.";
      toast.warning(translate(text, { count: missing.length }), { autoClose: false });
    }
    if (numDamaged > 0) {
      const text = "Damaged pictures that are missing in this backup: {{count, number}}.";
      toast.warning(translate(text, { count: numDamaged }), { autoClose: false });
    }
    setProgress?.(1);
    return archive.folder;
  } finally {
    // Runs after success and after failure. The folder to answer has been read by then, because a
    // return value is worked out before finally.
    await archive.dispose();
  }
}

interface ExportedZibs {
  zibs: ZibObject[];
  /**
   * True for notes that were reached only as a name, not for their content.
   */
  isOnlyNamed(id: string): boolean;
  /** In tables whose rows have none. */
  cellsWithNames: ReadonlySet<string>;
}

/** All that has to travel along with a document. */
async function collectExportZibs(document: ZibObject): Promise<ExportedZibs> {
  // Shared by all the calls below, it remembers how deep each note was reached. It is complete
  // only after the loop, so isOnlyNamed must not be asked earlier.
  const handled = new Map<string, ExportDepth>();
  // Keyed by id, so a note that several descendants need is exported once.
  const zibs = new Map<string, ZibObject>();
  for (const zib of [document, ...(await document.allDescendantsAsync())]) {
    for (const needed of await zib.allZibNeededForExporting(handled)) zibs.set(needed._id, needed);
  }
  return {
    zibs: [...zibs.values()],
    isOnlyNamed: (id: string) => handled.get(id) === "name",
    cellsWithNames: new Set([...zibs.values()].filter(standsForItsRow).map(({ _id }) => _id)),
  };
}

/** A named note may be somebody's phone number, and what was erased from a canvas or cut off from an image a password. */
async function* withoutPrivateParts(
  pages: AsyncIterable<StoredDocument[]>,
  { isOnlyNamed, cellsWithNames }: Pick<ExportedZibs, "isOnlyNamed" | "cellsWithNames">,
  cutImages: CutImages,
): AsyncGenerator<StoredDocument[]> {
  // Either the bare name is kept, or the whole note minus its erased items. A page keeps its
  // length and order.
  const seenPart = (each: StoredDocument) =>
    isOnlyNamed(each._id) ? onlyName(each, { isInValue: cellsWithNames.has(each._id) }) : withoutErasedItems(each);
  for await (const page of pages) yield cutImages.lookIn(page.map(seenPart));
}

async function* withoutTexts(pages: AsyncIterable<StoredDocument[]>, name: string): AsyncGenerator<StoredDocument[]> {
  // Loaded on first use, since only stripped exports need it.
  const { bareDocument } = await import("./without_texts.ts");
  for await (const page of pages) yield page.map((document) => bareDocument(document, name));
}

/**
 * Without a document, documentZibToExportId is undefined and JSON.stringify drops the key, so a
 * whole backup does not have it.
 */
function headOf(knowledgebaseId: string, document: ZibObject | undefined) {
  return {
    userId: Accounts.userId(),
    knowledgebaseId,
    name: findKnowledgeBaseRecord(knowledgebaseId)?.name,
    exportDate: new Date().toISOString(),
    exportVersion: EXPORT_VERSION,
    documentZibToExportId: document?._id,
  };
}

interface NamedFiles {
  files: Set<string>;
  /** What was said in recordings. Only those are there that somebody has read here. */
  words: Set<string>;
}

/** One JSON value, piece by piece. The names of the files in it are added to `files` and `words`. */
async function* memberText(
  pages: AsyncIterable<StoredDocument[]>,
  head: Record<string, unknown>,
  { files, words }: NamedFiles,
): AsyncGenerator<string> {
  // Cuts the closing brace off and goes on inside the object: {"exportVersion":1} becomes
  // {"exportVersion":1,"docs":[. The head must have at least one key, or the comma would follow
  // the opening brace.
  yield `${JSON.stringify(head).slice(0, -1)},"docs":[`;
  let isFirst = true;
  for await (const page of pages) {
    // An empty page would leave a comma with nothing beside it and make the JSON invalid.
    if (page.length === 0) continue;
    // Takes the brackets off, so that the pages join into one array: [{"_id":"a"},{"_id":"b"}]
    // gives {"_id":"a"},{"_id":"b"}.
    const text = JSON.stringify(page).slice(1, -1);
    for (const name of filesNamedBy(page, text)) files.add(name);
    for (const name of page.flatMap(soundFilesOf)) words.add(wordsFileOf(name));
    // The comma goes before each page except the first, so no page has to know whether another
    // follows.
    yield isFirst ? text : `,${text}`;
    isFirst = false;
  }
  yield "]}";
}

async function storeOf(owner: string, table: string): Promise<SqliteCollectionStore> {
  const store = await getOrCreateDatabaseForOwner(owner).getClientDatabaseStore(table);
  // An unchecked cast: pages and bulkGet, used below, are reached through this narrower type.
  return store as unknown as SqliteCollectionStore;
}

async function* pagesOf(owner: string, table: string): AsyncGenerator<StoredDocument[]> {
  yield* (await storeOf(owner, table)).pages();
}

async function* documentsOf(owner: string, table: string, ids: readonly string[]): AsyncGenerator<StoredDocument[]> {
  const store = await storeOf(owner, table);
  // In an async generator, yield waits for the promise, so the reader gets the page itself. The
  // next slice is read only when it is asked for.
  for (let at = 0; at < ids.length; at += IDS_AT_ONCE) yield store.bulkGet(ids.slice(at, at + IDS_AT_ONCE));
}

async function* cardsOf(zibs: readonly ZibObject[]): AsyncGenerator<StoredDocument[]> {
  for (let at = 0; at < zibs.length; at += IDS_AT_ONCE) {
    const cards = (await Promise.all(zibs.slice(at, at + IDS_AT_ONCE).map(allCardsOf))).flat();
    // The owner of the first card is used for the whole slice, so its cards have to share one. A
    // slice of notes without cards yields nothing.
    const [first] = cards;
    if (first)
      yield* documentsOf(
        first.owner,
        "cards",
        cards.map(({ _id }) => _id),
      );
  }
}
