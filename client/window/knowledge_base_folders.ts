import { translate } from "#client/runtime/translate.ts";
import { ipcExists, ipcOwnerOfNotes, ipcReadDir, ipcWriteFile } from "#client/runtime/window/desktop_host.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getDatabaseName, getKnowledgeBaseIdFromDatabaseName } from "#client/storage/ids/database_name.ts";
import { generateId, isDocumentId } from "#client/storage/ids/document_id.ts";
import {
  getDatabasesFolderPath,
  getKnowledgeBaseFolderPath,
  getListedFolder,
} from "#client/storage/ids/knowledge_base_folder.ts";
import {
  addKnowledgeBaseIdPrefix,
  type KnowledgeBaseId,
  KnowledgeBaseKind,
  type KnowledgeBaseRecord,
  LOCAL_KNOWLEDGE_BASE_PREFIX,
  stripKnowledgeBaseIdPrefix,
} from "#client/storage/ids/knowledge_base_forms.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { closeDatabaseFile } from "#client/storage/sqlite/damaged_database.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { NEW_DATABASE_FILE } from "#libs/shared/sqlite_wire.ts";

/* The knowledge bases that are only on this computer, and the folders in which they lie. */

const DATABASE_FILE = "kessaro.db";
const { knowledgeBases, localKnowledgeBases } = knowledgeBaseListSettings;

const inFolder = (folder: string, name: string) => folder + desktopFolders().separator + name;

/** Its database is made of the empty file when it is first opened. Without a folder of the user's it lies in one of its own. */
export async function makeKnowledgeBase(name = freeName(), chosenFolder?: string): Promise<KnowledgeBaseRecord> {
  if (chosenFolder && (await holdsNotes(chosenFolder))) {
    throw new Error(translate("That folder holds notes already. Please choose another one."));
  }
  const _id = addKnowledgeBaseIdPrefix(generateId());
  const directory = chosenFolder ?? getKnowledgeBaseFolderPath(getDatabaseName(_id));
  await ipcWriteFile(inFolder(directory, NEW_DATABASE_FILE), "");
  return addToList({ _id, name, directory });
}

/** Also one that was made there, and never opened. */
export async function holdsNotes(folder: string): Promise<boolean> {
  if (localKnowledgeBases.getNonReactive().some((record) => getListedFolder(record) === folder)) return true;
  return ipcExists(inFolder(folder, DATABASE_FILE));
}

/**
 * Opens notes where they lie: they were moved, come from another computer, or were taken off the list. They keep their id, which
 * stands in every note.
 */
export async function listFolder(folder: string, name?: string): Promise<KnowledgeBaseId> {
  const known = localKnowledgeBases.getNonReactive();
  const _id = known.find((record) => getListedFolder(record) === folder)?._id ?? (await idOfNotes(folder));
  const listed = known.find((record) => record._id === _id);
  // The usual place moves along with the home folder.
  const isChosenFolder = folder !== getKnowledgeBaseFolderPath(getDatabaseName(_id));
  const record = { _id, directory: folder, isChosenFolder };
  if (!listed) {
    const [folderName = ""] = folder.split(desktopFolders().separator).slice(-1);
    // Names that the application gives to folders say nothing.
    const isOwnName = folderName.includes(getDatabaseName(LOCAL_KNOWLEDGE_BASE_PREFIX));
    await addToList({ ...record, name: name || freeName(isOwnName ? undefined : folderName) });
    return _id;
  }
  const place = getListedFolder(listed);
  if (place === folder) return _id;
  // Two with one id would share their tabs, and what waits to be stored.
  if (await ipcExists(inFolder(place, DATABASE_FILE)).catch(() => false)) {
    throw new Error(
      translate("This is a copy of “{{name}}”, which lies here: {{place}}", { name: listed.name ?? _id, place }),
    );
  }
  await localKnowledgeBases.set(
    (all) => all.map((one) => (one._id === _id ? { ...one, ...record } : one)),
    NOT_FOR_UNDO,
  );
  await waitUntilChangesAreStored("listFolder");
  // It may still be open at its former place.
  await closeDatabaseFile(getDatabaseName(_id));
  refreshOtherTabs("listFolder");
  return _id;
}

/** Fails with a reason for the person when these notes can't be opened where they lie. */
export async function idOfNotes(folder: string): Promise<KnowledgeBaseId> {
  const id = await ipcOwnerOfNotes(folder);
  if (!id) throw new Error(translate("There are no notes in this folder. Choose the one that holds “kessaro.db”."));
  if (id.startsWith(LOCAL_KNOWLEDGE_BASE_PREFIX)) return id;
  throw new Error(
    translate("These notes belong to an account. Sign in to it to get them, or import “kessaro.db” into other notes."),
  );
}

/** The very first start makes one. Two windows that open at once must not make one each. */
export function findFirstKnowledgeBase(lastId: string | null): Promise<KnowledgeBaseRecord> {
  return navigator.locks.request("firstKnowledgeBase", async () => {
    if (localKnowledgeBases.getNonReactive().length === 0) await listFoldersOnDisk();
    const known = localKnowledgeBases.getNonReactive();
    return known.find(({ _id }) => _id === lastId) ?? known[0] ?? makeKnowledgeBase();
  });
}

/** Those that were copied beside the others, or whose list was lost with the settings. Their names were too. */
export async function listFoldersOnDisk(isLeftOut = (_id: KnowledgeBaseId) => false): Promise<void> {
  const names = await ipcReadDir(getDatabasesFolderPath()).catch(() => []);
  for (const databaseName of names.sort()) {
    const _id = getKnowledgeBaseIdFromDatabaseName(databaseName);
    const isListed = () => localKnowledgeBases.getNonReactive().some((known) => known._id === _id);
    // "… (copy)" would open empty: its notes have the id of the folder that was copied.
    const isOne = databaseName === getDatabaseName(_id) && isLocalId(_id);
    if (!isOne || isListed()) continue;
    const directory = getKnowledgeBaseFolderPath(databaseName);
    const files = await ipcReadDir(directory).catch(() => []);
    // One whose database was lost can be had back from its backups. Nothing else is left of one that was deleted.
    const hasNotes = files.some((file) => file.startsWith(DATABASE_FILE) || file === "backups");
    if (hasNotes && !isListed() && !isLeftOut(_id)) await addToList({ _id, name: freeName(), directory });
  }
}

const isLocalId = (id: KnowledgeBaseId) =>
  id.startsWith(LOCAL_KNOWLEDGE_BASE_PREFIX) && isDocumentId(stripKnowledgeBaseIdPrefix(id));

async function addToList(added: Omit<KnowledgeBaseRecord, "type">): Promise<KnowledgeBaseRecord> {
  const record = { ...added, type: KnowledgeBaseKind.LOCAL_ONLY };
  await localKnowledgeBases.set((known) => [...known, record], NOT_FOR_UNDO);
  // The SQLite server looks the folder up in the stored list.
  await waitUntilChangesAreStored("listKnowledgeBase");
  return record;
}

/** With a number behind it where another one has the name. */
function freeName(name = translate("My notes")): string {
  const taken = new Set(
    [...knowledgeBases.getNonReactive(), ...localKnowledgeBases.getNonReactive()].map((one) => one.name),
  );
  let free = name;
  for (let number = 2; taken.has(free); number++) free = `${name} ${number}`;
  return free;
}
