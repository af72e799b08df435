import type { StoredDocument } from "#client/records/document_fields.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import type { LinkOptions } from "./linker.ts";
import type { ChangeSet } from "./made_changes.ts";
import type { ReactiveStore } from "./memory/reactive_store.ts";
import type { StoreCursor } from "./memory/store_cursor.ts";

/** An id, or values by top-level field. Field values are compared loosely: the number 5 finds the text "5". */
export type Selector = string | Record<string, unknown> | null | undefined;

export interface FindOptions {
  /** `false`: the reader is not woken when the document changes. */
  reactive?: boolean;
  /** The reader is woken only by changes of these top-level fields. */
  fields?: Record<string, unknown>;
  /** The indexed field through which a selector is looked up. Without one only `find` searches by selector. */
  useIndex?: string;
  /** The first key is the field to sort by; the value -1 sorts descending. */
  sort?: Record<string, 1 | -1>;
}

export interface Modifier {
  $set: ChangeSet;
  /** The key of a setting, for the names of jobs. */
  key?: string;
}

export interface WriteOptions extends LinkOptions {
  /** The change came from the backend: it is not sent back, not undone by the user, and keeps its own times. */
  fromServer?: boolean;
  dontAddToUndoRedo?: boolean;
  /** The change follows from other documents and can be made again anywhere: nobody has edited this one. */
  isComputed?: boolean;
  /** Every number id that the write needs is known already: write without waiting for any. */
  forceSynchronous?: boolean;
  /** Texts that the writer saw, where others may have changed them meanwhile. When not given, those that are there now. */
  writtenOn?: ChangeSet;
}

export interface Update {
  _id: string;
  set: ChangeSet;
}

export interface Removal {
  _id: string;
  /** What is noted in the document as it goes, for those who look at removed ones. Undo brings it back without that. */
  set?: ChangeSet;
  /** With it, a window need not read the document first: thousands take long. Undo reads it from the trash. */
  numberId?: number;
}

export interface InsertOptions<T> extends WriteOptions {
  /** Called with the new object in the same step that stores it. */
  onInserted?(inserted: T): void;
  /** `false` keeps the creation and update times that the document brings. */
  stampTimes?: boolean;
  isImported?: boolean;
}

/**
 * What every collection of a knowledge base offers, whether it is stored or lives in memory only. `T` is what readers
 * get for a stored document: a Zib, a card or the document itself.
 *
 * `findOne` and `findMany` answer from memory. The `Async` forms load what is missing. The `AsyncReactive` forms answer
 * from memory too, start loading what is missing and wake their reader when it has come.
 */
export interface DocumentCollection<T = any> {
  readonly collectionName: string;
  readonly owner: KnowledgeBaseId;
  readonly ReactiveStore: ReactiveStore<T>;

  findOne(selector: Selector, options?: FindOptions): T | undefined;
  findOneRaw(id: string): StoredDocument | undefined;
  findOneAsync(selector: Selector, options?: FindOptions): Promise<T | undefined>;
  findOneAsyncReactive(selector: Selector, options?: FindOptions): T | undefined;
  findMany(ids: string[] | undefined, options?: FindOptions): T[];
  findManyAsync(ids: string[] | undefined, options?: FindOptions): Promise<T[]>;
  findManyAsyncReactive(ids: string[] | undefined, options?: FindOptions): T[];
  findOneFromNumberId(numberId: number | undefined, options?: FindOptions): T | undefined;
  findOneFromNumberIdAsync(numberId: number | undefined, options?: FindOptions): Promise<T | undefined>;
  findOneFromNumberIdAsyncReactive(numberId: number | undefined, options?: FindOptions): T | undefined;
  findManyFromNumberIds(numberIds: number[] | undefined, options?: FindOptions): T[];
  findManyFromNumberIdsAsync(numberIds: number[] | undefined, options?: FindOptions): Promise<T[]>;
  findManyFromNumberIdsAsyncReactive(numberIds: number[] | undefined, options?: FindOptions): T[];
  /** Searches what is in memory. */
  find(selector?: Record<string, unknown>, options?: FindOptions): StoreCursor<T>;
  findAllNonReactive(): T[];

  /** Without an `_id` the document gets a new one. */
  insert(document: Record<string, unknown>, options?: InsertOptions<T>): Promise<T>;
  /** Changes the named fields. Nothing happens when there is no such document. */
  update(id: string, modifier: Modifier, options?: WriteOptions): Promise<void>;
  /** In their order, in one turn: nothing else is written, and nothing painted, in between. */
  updateMany(updates: readonly Update[], options?: WriteOptions): Promise<void>;
  remove(id: string, options?: WriteOptions): Promise<void>;
  /** In their order, in one turn: nothing else is written, and nothing painted, in between. */
  removeMany(removals: readonly Removal[], options?: WriteOptions): Promise<void>;

  /** Refuses writes from now on. */
  close(): void;
  /** Whether the document was removed since the start, and has not come back. */
  isStagedForDeletion(id: string): boolean;
  /** The same, also for what was removed long ago. */
  wasRemoved(id: string): Promise<boolean>;
  /**
   * Whether reads can be trusted: everything is in memory, or the collection finds what is asked for. After a call for all
   * documents it waits for them. Reactive.
   */
  hasLoadedReactiveStore(): boolean;
  /** Reactive, and true at once where nothing is synced. */
  strictHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean;
  /** The same for screens, which do not wait for the sync record of a knowledge base that has been here before. */
  forDisplayHasFinishedFirstSyncAndNotApplyingStagedChanges(): boolean;
  /** Calls the listener, in every thread, when changes of other devices have come. Answers the function that ends that. */
  addReceivedSyncUpdateListener(listener: () => void): () => void;
  /** While a message of the other windows comes in, of which some documents may be missing yet: until all are here. */
  whenReceived(): Promise<void> | undefined;
  waitUntilReactiveStoreLoaded(): Promise<void>;
  waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges(): Promise<void>;
  clearZibFromReactiveStoreToFreeMemory(): number;
}
