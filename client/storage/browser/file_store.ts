import { resultOf } from "./request_result.ts";

/**
 * Where a browser without a SQLite server keeps a database file: as blocks by their place in the file. There are two stores
 * for blocks, so that a long transaction can write beside the file that it will change.
 */
export const FileStores = { FIRST: "blocks", SECOND: "otherBlocks", METADATA: "metadata" } as const;
/** The metadata record that names the store with the file's blocks. */
export const BLOCKS_RECORD = "blocks";

const VERSION = 2;

/**
 * Opens the store of one SQLite database. `onTerminated`: the browser has ended the connection. `onBlocking`: it was closed
 * because somebody wants to delete or to upgrade the store.
 */
export async function openDatabaseFileStore(
  databaseName: string,
  onTerminated: () => void,
  onBlocking: () => void,
): Promise<IDBDatabase> {
  const opening = indexedDB.open(`sqlite-${databaseName}`, VERSION);
  opening.onupgradeneeded = () => createMissingStores(opening.result);
  const store = await resultOf(opening);
  store.onclose = onTerminated;
  store.onversionchange = () => {
    store.close();
    onBlocking();
  };
  return store;
}

function createMissingStores(store: IDBDatabase): void {
  for (const name of [FileStores.FIRST, FileStores.SECOND])
    if (!store.objectStoreNames.contains(name)) store.createObjectStore(name, { keyPath: "offset" });
  if (store.objectStoreNames.contains(FileStores.METADATA)) return;
  store.createObjectStore(FileStores.METADATA, { keyPath: "key" }).put({ key: BLOCKS_RECORD, value: FileStores.FIRST });
}
