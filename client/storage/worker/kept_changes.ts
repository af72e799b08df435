import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import { BrowserStore } from "../local_store/browser_store.ts";

interface KeptChanges {
  /** Names the window that kept them. */
  key: string;
  madeChanges: MadeChanges[];
}

/** Spares every start the look into a store that is nearly always empty. */
const MARK = "hasKeptChanges";
const store = new BrowserStore<KeptChanges>("keptChanges", "keptChanges", 1);

/**
 * What windows had not stored when their database failed. The browser keeps it, apart from the database, until a window can
 * hand it over again. Fails when the browser has no room for it.
 */
export async function keepChanges(key: string, madeChanges: MadeChanges[]): Promise<void> {
  await store.put({ key, madeChanges });
  localStorageIfAny()?.setItem(MARK, "true");
}

export async function readKeptChanges(): Promise<KeptChanges[]> {
  if (readLocalStorage(MARK) !== "true") return [];
  const keys = await store.keysWithPrefix("");
  const found = await Promise.all(keys.map((key) => store.get(key)));
  return found.filter((kept) => kept !== undefined);
}

export async function forgetKeptChanges(keys: string[]): Promise<void> {
  for (const key of keys) await store.delete(key);
  if ((await store.keysWithPrefix("")).length === 0) localStorageIfAny()?.removeItem(MARK);
}
