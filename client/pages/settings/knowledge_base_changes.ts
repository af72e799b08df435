import { z } from "zod";
import { translate } from "#client/runtime/translate.ts";
import { ipcExists, ipcRenameFile, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getDatabaseName } from "#client/storage/ids/database_name.ts";
import {
  getDatabasesFolderPath,
  getKnowledgeBaseFolderPath,
  getListedFolder,
} from "#client/storage/ids/knowledge_base_folder.ts";
import type { KnowledgeBaseId, KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { desktopFolders } from "#client/storage/needs.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { messageOf } from "#client/window/errors/error_kinds.ts";
import { makeKnowledgeBase } from "#client/window/knowledge_base_folders.ts";
import {
  beginAnewWith,
  knownKnowledgeBases,
  lostKnowledgeBases,
  whenNoWindowShows,
} from "#client/window/open_knowledge_base.ts";
import { deletedKnowledgeBases } from "./deleted_knowledge_bases.ts";

const { localKnowledgeBases } = knowledgeBaseListSettings;

export interface KnowledgeBaseLook {
  name: string;
  emoji?: string;
}

/** All open windows show it. */
export async function renameLocalKnowledgeBase(id: KnowledgeBaseId, look: KnowledgeBaseLook): Promise<void> {
  const renamed = (known: KnowledgeBaseRecord[]) =>
    known.map((record) => (record._id === id ? { ...record, ...look } : record));
  await localKnowledgeBases.set(renamed, NOT_FOR_UNDO);
  await waitUntilChangesAreStored("renameKnowledgeBase");
}

export async function renameSyncedKnowledgeBase(
  id: KnowledgeBaseId,
  { name, emoji }: KnowledgeBaseLook,
): Promise<void> {
  await callServerApi("/knowledgebases/rename", { method: "POST", data: { knowledgeBaseId: id, name, emoji } });
  await syncAccount();
}

const madeKnowledgeBase = z.object({ _id: z.string().min(1) });

/** Its list names all of them. One that is gone would never end an exchange of its own. */
async function syncAccount(): Promise<void> {
  const ofAccount = getDatabaseCache().knowledgeBaseIdToDatabaseMap.get(Accounts.userId()!);
  await ofAccount?.waitForSync("knowledgeBases");
}

/** The account has it on all its devices. */
export async function makeSyncedKnowledgeBase(name: string): Promise<KnowledgeBaseId> {
  const made = { method: "POST", data: { name }, schema: madeKnowledgeBase } as const;
  const { _id } = await callServerApi("/knowledgebases/create", made);
  await syncAccount();
  return _id;
}

const memberList = z.object({
  users: z.array(z.object({ userId: z.string(), role: z.string(), name: z.string().optional() })),
  invitedEmails: z.array(z.string()),
});
export type KnowledgeBaseMembers = z.infer<typeof memberList>;

export function getMembers(id: KnowledgeBaseId): Promise<KnowledgeBaseMembers> {
  return callServerApi("/knowledgebases/members", {
    method: "POST",
    data: { knowledgeBaseId: id },
    schema: memberList,
  });
}

export async function deleteSyncedKnowledgeBase(id: KnowledgeBaseId): Promise<void> {
  await callServerApi("/knowledgebases/delete", { method: "POST", data: { knowledgeBaseId: id } });
  await syncAccount();
  await stopShowing(id);
}

export async function leaveKnowledgeBase(id: KnowledgeBaseId): Promise<void> {
  await callServerApi("/knowledgebases/leave", { method: "POST", data: { knowledgeBaseId: id } });
  await syncAccount();
  await stopShowing(id);
}

/** What somebody went on writing there would reach nobody. */
async function stopShowing(id: KnowledgeBaseId): Promise<void> {
  lostKnowledgeBases.add(id);
  refreshOtherTabs("knowledgeBaseIsGone");
  if (id !== currentKnowledgeBaseId()) return;
  const next = knownKnowledgeBases().find(({ _id }) => _id !== id);
  await beginAnewWith(next?._id, "/", { force: false });
}

/** All notes go to the trash of that knowledge base, whichever one the window shows. */
export const deleteAllZib = registerHeavyFunction<[KnowledgeBaseId], void>("deleteAllZib", {
  mayRepeat: true,
  waitForWorkerWrites: true,
});

/**
 * Off the list, and its folder aside: nothing is erased. The folder can only move once no window shows the knowledge base
 * any more, so a note stays until that has happened, if need be at the next start.
 */
export async function deleteLocalKnowledgeBase(record: KnowledgeBaseRecord): Promise<void> {
  const isShownHere = record._id === currentKnowledgeBaseId();
  // With an empty list, the next start would look for folders and find this one.
  const next =
    knownKnowledgeBases().find(({ _id }) => _id !== record._id) ?? (await makeKnowledgeBase(translate("My notes")));
  deletedKnowledgeBases.add(record);
  try {
    await localKnowledgeBases.set((known) => known.filter(({ _id }) => _id !== record._id), NOT_FOR_UNDO);
    await waitUntilChangesAreStored("deleteKnowledgeBase");
  } catch (error) {
    await listAgain(record);
    throw error;
  }
  refreshOtherTabs("deleteKnowledgeBase");
  await (isShownHere ? beginAnewWith(next._id, "/", { force: false }) : putDeletedFoldersAside());
}

/** Does what is left to do of earlier deletions, and tells where the notes are now. */
export async function putDeletedFoldersAside(): Promise<void> {
  await navigator.locks.request("putDeletedFoldersAside", async () => {
    for (const record of deletedKnowledgeBases.list()) await whenNoWindowShows(record._id, () => putAside(record));
  });
}

async function putAside(record: KnowledgeBaseRecord): Promise<void> {
  const { _id, name = _id } = record;
  // The application ended before the shorter list was stored: nothing was deleted, and the folder is needed.
  if (localKnowledgeBases.getNonReactive().some((known) => known._id === _id)) return deletedKnowledgeBases.remove(_id);
  const databaseName = getDatabaseName(_id);
  const folder = getListedFolder(record);
  try {
    const aside = `${getDatabasesFolderPath()}${desktopFolders().separator}deleted-${databaseName}`;
    // A folder that the user chose elsewhere stays where it is.
    const isMoved = folder === getKnowledgeBaseFolderPath(databaseName) && (await ipcExists(folder));
    if (isMoved) await ipcRenameFile(folder, aside);
    deletedKnowledgeBases.remove(_id);
    const place = isMoved ? aside : folder;
    toast.info(translate("“{{name}}” is deleted. Its notes are still in this folder: {{place}}", { name, place }), {
      autoClose: 20_000,
      action: { label: translate("Show"), run: () => sendToHost("revealItemInFolder", place) },
    });
  } catch (error) {
    await listAgain(record);
    const reason = messageOf(error);
    toast.error(translate("“{{name}}” could not be deleted, and is in your list again: {{reason}}", { name, reason }));
  }
}

async function listAgain(record: KnowledgeBaseRecord): Promise<void> {
  deletedKnowledgeBases.remove(record._id);
  await localKnowledgeBases.set((known) => [...known.filter(({ _id }) => _id !== record._id), record], NOT_FOR_UNDO);
}
