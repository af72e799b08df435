/**
 * One store of records by `key` in a database that the browser keeps for this device. It is opened at the first use, and
 * again after it was closed or its opening has failed.
 */
export class BrowserStore<Entry extends { key: string }> {
  private opening?: Promise<IDBDatabase>;
  /** The last attempt to open it. */
  hasFailedToOpen = false;

  constructor(
    private readonly databaseName: string,
    private readonly storeName: string,
    private readonly version: number,
  ) {}

  get isOpen(): boolean {
    return this.opening !== undefined;
  }

  async get(key: string): Promise<Entry | undefined> {
    return this.run("readonly", (store) => store.get(key));
  }

  async put(entry: Entry): Promise<void> {
    await this.run("readwrite", (store) => store.put(entry));
  }

  async delete(key: string): Promise<void> {
    await this.run("readwrite", (store) => store.delete(key));
  }

  async clear(): Promise<void> {
    await this.run("readwrite", (store) => store.clear());
  }

  async keysWithPrefix(prefix: string): Promise<string[]> {
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`);
    return (await this.run("readonly", (store) => store.getAllKeys(range))) as string[];
  }

  /** Changes the record's key in one transaction. Does nothing when `mayMove` refuses it or it isn't there. */
  async move(from: string, to: string, mayMove: (entry: Entry) => boolean): Promise<void> {
    await this.run("readwrite", (store) => {
      const reading = store.get(from);
      reading.onsuccess = () => {
        const entry: Entry | undefined = reading.result;
        if (!entry || !mayMove(entry)) return;
        store.put({ ...entry, key: to });
        store.delete(from);
      };
      return reading;
    });
  }

  close(): void {
    // What could not be opened needs no closing.
    this.opening?.then((database) => database.close()).catch(() => {});
    this.opening = undefined;
  }

  /** Resolves when the transaction is on disk, not before. */
  private async run<T>(mode: IDBTransactionMode, act: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    const database = await this.open();
    return new Promise((resolve, reject) => {
      const transaction = database.transaction(this.storeName, mode);
      const request = act(transaction.objectStore(this.storeName));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () =>
        reject(transaction.error ?? new Error(`${this.databaseName}: the write was given up`));
    });
  }

  private open(): Promise<IDBDatabase> {
    this.opening ??= new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(this.databaseName, this.version);
      request.onupgradeneeded = () => {
        const { objectStoreNames } = request.result;
        if (!objectStoreNames.contains(this.storeName))
          request.result.createObjectStore(this.storeName, { keyPath: "key" });
      };
      request.onerror = () => {
        this.hasFailedToOpen = true;
        this.opening = undefined;
        reject(request.error);
      };
      request.onsuccess = () => {
        this.hasFailedToOpen = false;
        request.result.onversionchange = () => this.close();
        request.result.onclose = () => {
          this.opening = undefined;
        };
        resolve(request.result);
      };
    });
    return this.opening;
  }
}
