import { translate } from "#client/runtime/translate.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { accountKnowledgeBases } from "#client/storage/backend/sign_in.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId, setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId, KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { navigateWithUnload } from "./leaving/reload.ts";

const LAST_KNOWLEDGE_BASE = "lastKnowledgeBaseId";
/** In the place of an id: the window begins with a knowledge base that it makes, or with that of the folder whose path follows. */
const NEW_ONE = "new";
const IN_FOLDER = "folder:";
const { knowledgeBases, localKnowledgeBases } = knowledgeBaseListSettings;

/** Makes the knowledge base current that this window had, or that was last in use on this computer. The very first start makes one. */
export async function openLastKnowledgeBase(): Promise<void> {
  const { Local, Sync } = SettingSyncType;
  await UserDataStoreUtils.waitUntilLoaded({ stores: accountKnowledgeBases().length > 0 ? [Local, Sync] : [Local] });
  if (accountKnowledgeBases().length > 0) lostKnowledgeBases.keep(knowledgeBases.getNonReactive());
  const known = knownKnowledgeBases();
  const shownId = sessionStorage.getItem(LAST_KNOWLEDGE_BASE);
  const lastId = shownId ?? readLocalStorage(LAST_KNOWLEDGE_BASE);
  const listed = known.find((record) => record._id === lastId);
  const wished = lastId && !listed ? await openWished(lastId) : undefined;
  const _id = wished ?? (listed ?? known[0] ?? (await (await loadFolders()).findFirstKnowledgeBase(lastId)))._id;
  if (shownId && !wished && shownId !== _id) {
    // It was deleted, or its account has signed out. This window's address and its way back lead into it.
    sessionStorage.clear();
    rememberAsLast(_id);
    location.replace("/");
    return new Promise(() => {});
  }
  setCurrentKnowledgeBaseId(_id);
  void navigator.locks.request(shownLock(_id), { mode: "shared" }, () => new Promise(() => {}));
  rememberAsLast(_id);
  // "New window" and the next start go on where somebody was last. What this window comes back with is not touched.
  addEventListener("focus", () => localStorageIfAny()?.setItem(LAST_KNOWLEDGE_BASE, _id));
  sendToHost("reportOpenKnowledgeBase");
}

const loadFolders = () => import("./knowledge_base_folders.ts");

async function openWished(wish: string): Promise<KnowledgeBaseId | undefined> {
  if (wish === NEW_ONE) return (await (await loadFolders()).makeKnowledgeBase())._id;
  if (!wish.startsWith(IN_FOLDER)) return undefined;
  // Its disk may have gone since it was chosen.
  return (await loadFolders()).listFolder(wish.slice(IN_FOLDER.length)).catch(() => undefined);
}

const shownLock = (id: KnowledgeBaseId) => `shownKnowledgeBase:${id}`;

/** A window that goes lets go of its lock. Until the body has ended, none that begins with this knowledge base counts. */
export function whenNoWindowShows(id: KnowledgeBaseId, run: () => Promise<void>): Promise<void> {
  return navigator.locks.request(shownLock(id), run);
}

export const isKnownKnowledgeBase = (id: KnowledgeBaseId): boolean =>
  knownKnowledgeBases().some((record) => record._id === id);

/** Asks about a recording or a half-filled form. */
export async function mayLeave(): Promise<boolean> {
  return (await import("./leaving/leaving.ts")).mayEndWork(translate("Leave"));
}

/**
 * The window begins anew with the other one, whose tabs come back. Answers false when this computer has none with the id, or
 * when the user stays for what would go with the page.
 */
export async function switchKnowledgeBase(id: KnowledgeBaseId, path = "/"): Promise<boolean> {
  if (id === currentKnowledgeBaseId()) return true;
  if (!isKnownKnowledgeBase(id) || !(await mayLeave())) return false;
  await beginAnewWith(id, path, { force: false });
  return true;
}

/**
 * Without waiting for the database: for a window whose present knowledge base cannot be used. Without an id it begins with
 * a new one.
 */
export async function beginAnewWith(
  id: KnowledgeBaseId = NEW_ONE,
  path = "/",
  options = { force: true },
): Promise<void> {
  FastSession.switchingKnowledgebase.set(true);
  await navigateWithUnload(path, options);
  // The page lives on until this turn has ended.
  sessionStorage.clear();
  sessionStorage.setItem(LAST_KNOWLEDGE_BASE, id);
}

/** The list of knowledge bases, which may lack it, is changed by the page that begins: this one may not be able to write. */
export const beginAnewIn = (folder: string): Promise<void> => beginAnewWith(IN_FOLDER + folder);

/** Reactive. The account's own one first. */
export function knownKnowledgeBases(): KnowledgeBaseRecord[] {
  const ofAccount = knowledgeBases.get();
  // Once it has been renamed, the account's list names it too.
  const own = accountKnowledgeBases().map((record) => {
    const listed = ofAccount.find(({ _id }) => _id === record._id);
    return { ...record, ...listed, name: listed?.name || record.name };
  });
  const lost = lostKnowledgeBases.list();
  const others = own.length > 0 ? ofAccount.filter(({ _id }) => _id !== own[0]._id && !lost.includes(_id)) : [];
  return [...own, ...others, ...localKnowledgeBases.get()];
}

const LOST = "lostKnowledgeBases";
const storeLost = (ids: KnowledgeBaseId[]) => localStorageIfAny()?.setItem(LOST, JSON.stringify(ids));

/** The account has deleted or left them, but its list may name them until it has come anew. No window may open them. */
export const lostKnowledgeBases = {
  list: (): KnowledgeBaseId[] => JSON.parse(readLocalStorage(LOST) ?? "[]"),
  add: (id: KnowledgeBaseId) => storeLost([...lostKnowledgeBases.list(), id]),
  /** One that the list has named no more can come back, by an invitation. */
  keep(listed: readonly KnowledgeBaseRecord[]): void {
    const lost = lostKnowledgeBases.list();
    if (lost.length > 0) storeLost(lost.filter((id) => listed.some(({ _id }) => _id === id)));
  },
};

function rememberAsLast(id: KnowledgeBaseId): void {
  sessionStorage.setItem(LAST_KNOWLEDGE_BASE, id);
  localStorageIfAny()?.setItem(LAST_KNOWLEDGE_BASE, id);
}
