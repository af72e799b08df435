import { dequal } from "dequal/lite";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { generateId } from "../../ids/document_id.ts";
import type { FindOptions, Modifier, Selector } from "../document_collection.ts";
import { applySetChanges, assertNoReservedKeys } from "../nested_fields.ts";
import { DocumentReaders } from "./document_readers.ts";
import { looselyEqual, SelectorMatcher } from "./selector_matcher.ts";
import { StoreCursor } from "./store_cursor.ts";
import { StoreIndex } from "./store_index.ts";

export interface DocumentChange {
  _id: string;
  /** The written paths. Nothing when the document came whole, or went. */
  paths?: string[];
  isRemoved?: boolean;
  /** The document is as it was: something that is computed about it has changed. */
  isSame?: boolean;
}

/**
 * The documents of one collection that are in memory. A reader is woken when what it has read changes: a document, some
 * fields of it, or who has a value in an indexed field.
 *
 * Each id keeps one stored object and one view object, what readers get, for as long as it is in memory. Writes change
 * the stored object in place, so that views which somebody holds stay true.
 */
export class ReactiveStore<T = any> {
  readonly docs = new Map<string, StoredDocument>();
  readonly transformedDocs = new Map<string, T>();
  /** Told of every write, for those who would otherwise have to watch each document. Listeners must not write. */
  readonly changes = new EventHub<DocumentChange>("ReactiveStore.changes");

  private readers = new DocumentReaders();
  private readonly readersOfAll = new Tracker.Dependency();
  private readonly indices = new Map<string, StoreIndex>();

  constructor(
    readonly collectionName: string,
    readonly databaseName: string,
    private readonly transformFunction: (document: StoredDocument) => T,
  ) {}

  /** To be called before the first document comes. */
  createIndex(field: string): void {
    if (this.docs.size > 0) console.error("Index created after document exist", this.collectionName, field);
    this.indices.set(field, new StoreIndex(field));
  }

  /** Inserts the very object it is given, or takes its fields over into the one that the id has already. */
  upsert(document: Partial<StoredDocument>, callback?: (stored: StoredDocument) => void, tellReaders = true): string {
    const stored = document._id === undefined ? undefined : this.docs.get(document._id);
    if (stored) this.replace(stored, document as StoredDocument);
    else this.insert(document, callback, tellReaders);
    return document._id!;
  }

  /** Applies the `$set` of the change. An id that is not in memory is ignored. */
  update(id: string, { $set }: Modifier): void {
    const stored = this.docs.get(id);
    if (!$set || !stored) return;
    assertNoReservedKeys($set);
    for (const index of this.indices.values()) {
      if (Object.hasOwn($set, index.field)) this.reindex(index, id, stored[index.field], $set[index.field]);
    }
    applySetChanges(stored, $set);
    this.tell(id, Object.keys($set));
  }

  remove(id: string, callback?: (removed: null) => void): void {
    if (typeof id !== "string") {
      console.error("Error: Can only remove by ID");
      return;
    }
    const stored = this.docs.get(id);
    if (stored) for (const index of this.indices.values()) index.remove(id, stored[index.field]);
    this.docs.delete(id);
    this.transformedDocs.delete(id);
    this.readersOfAll.changed();
    this.readers.changed(id);
    this.changes.dispatchEvent({ _id: id, isRemoved: true });
    callback?.(null);
  }

  /** By id, or by a selector through one index. It never searches all documents. */
  findOne(selector: Selector, options: FindOptions = {}): T | undefined {
    if (!selector) return undefined;
    if (typeof selector !== "string") return this.findOneThroughIndex(selector, options);
    if (isReactive(options)) this.readers.depend(selector, options.fields);
    return this.transformedDocs.get(selector);
  }

  /** Through an index if the options name one, else by looking at every document. */
  find(selector?: Record<string, unknown>, options: FindOptions = {}): StoreCursor<T> {
    const matcher = new SelectorMatcher(selector);
    const viewOf = (id: string) => this.transformedDocs.get(id)!;
    if (options.useIndex === undefined) {
      return new StoreCursor(() => this.everyRawDoc().filter((doc) => matcher.matches(doc)), viewOf, options.sort);
    }
    const index = this.indices.get(options.useIndex);
    const value = selector?.[options.useIndex];
    if (!index || !value) return new StoreCursor<T>(() => [], viewOf, undefined);
    if (isReactive(options)) index.depend(value);
    const found = [...index.idsWithValue(value)].map((id) => this.docs.get(id)!).filter((doc) => matcher.matches(doc));
    return new StoreCursor(() => found, viewOf, options.sort);
  }

  findOneRaw(id: string): StoredDocument | undefined {
    return this.docs.get(id);
  }

  findAllReactive(): T[] {
    this.readersOfAll.depend();
    return this.findAllNonReactive();
  }

  findAllNonReactive(): T[] {
    return [...this.transformedDocs.values()];
  }

  /** Takes in the documents that are not in memory yet and leaves the others alone. */
  ensureDocsExist(documents: (StoredDocument | undefined)[], tellReaders = true): void {
    for (const document of documents) {
      if (document && !this.docs.has(document._id)) this.insert(document, undefined, tellReaders);
    }
  }

  everyRawDoc(): StoredDocument[] {
    return [...this.docs.values()];
  }

  forEveryRawDoc(fn: (document: StoredDocument, id: string) => void): void {
    for (const [id, document] of this.docs) fn(document, id);
  }

  numDocs(): number {
    return this.docs.size;
  }

  /** Forgets all documents and readers without waking anybody. The indexes stay defined. */
  clear(): void {
    this.docs.clear();
    this.transformedDocs.clear();
    this.readers = new DocumentReaders();
    for (const index of this.indices.values()) index.clear();
  }

  /** For a document that can be read back from the local store: wakes nobody. */
  unloadDocFromMemory(id: string): void {
    const stored = this.docs.get(id);
    if (!stored) return;
    for (const index of this.indices.values()) index.forget(id, stored[index.field]);
    this.docs.delete(id);
    this.transformedDocs.delete(id);
  }

  docHasActiveTrackerDependents(id: string): boolean {
    if (this.readers.has(id)) return true;
    const stored = this.docs.get(id);
    if (!stored) return false;
    return [...this.indices.values()].some((index) => index.hasReaders(stored[index.field]));
  }

  someoneReadsAll(): boolean {
    return this.readersOfAll.hasDependents();
  }

  /** Wakes the readers of a document for something that is computed from it and not stored in it. */
  externalTriggerDepForDoc(id: string, reason?: unknown): void {
    this.readers.wholeChanged(id, reason);
    this.changes.dispatchEvent({ _id: id, isSame: true });
  }

  externalTriggerDepForDocByKey(id: string, field: string): void {
    this.readers.fieldChanged(id, field);
    this.changes.dispatchEvent({ _id: id, paths: [field], isSame: true });
  }

  /** Lists a document under values that were written into the stored object itself. */
  addToIndicies(document: StoredDocument, fields: Iterable<string> = this.indices.keys()): void {
    for (const field of fields) this.indices.get(field)?.add(document._id, document[field]);
  }

  _generateNewId(): string {
    return generateId();
  }

  private insert(document: Partial<StoredDocument>, callback?: (stored: StoredDocument) => void, tellReaders = true) {
    document._id ??= this._generateNewId();
    const stored = document as StoredDocument;
    this.docs.set(stored._id, stored);
    this.transformedDocs.set(stored._id, this.transformFunction(stored));
    this.addToIndicies(stored);
    if (tellReaders) this.tell(stored._id);
    callback?.(stored);
  }

  /** Touches only fields that differ, so that hearing of one's own write again wakes nobody. */
  private replace(stored: StoredDocument, document: StoredDocument): void {
    if (stored === document) {
      this.tell(stored._id);
      return;
    }
    const changed = Object.keys(document).filter((field) => !dequal(stored[field], document[field]));
    const dropped = Object.keys(stored).filter((field) => !Object.hasOwn(document, field));
    const fields = [...changed, ...dropped];
    if (fields.length === 0) return;
    for (const field of fields) {
      const index = this.indices.get(field);
      if (index) this.reindex(index, stored._id, stored[field], document[field]);
    }
    for (const field of changed) stored[field] = document[field];
    for (const field of dropped) delete stored[field];
    this.tell(stored._id, fields);
  }

  private reindex(index: StoreIndex, id: string, before: unknown, after: unknown): void {
    if (looselyEqual(before, after)) return;
    index.remove(id, before);
    index.add(id, after);
  }

  private findOneThroughIndex(selector: Record<string, unknown>, options: FindOptions): T | undefined {
    const index = options.useIndex === undefined ? undefined : this.indices.get(options.useIndex);
    const value = index && selector[index.field];
    if (!index || !value) return undefined;
    // Even a reader that is not to follow the document must hear when another one takes its place.
    index.depend(value);
    const matcher = new SelectorMatcher(selector);
    for (const id of index.idsWithValue(value)) {
      if (matcher.matches(this.docs.get(id))) return this.findOne(id, options);
    }
    return undefined;
  }

  private tell(id: string, paths?: string[]): void {
    this.readersOfAll.changed();
    this.readers.changed(id, paths);
    this.changes.dispatchEvent({ _id: id, paths });
  }
}

function isReactive(options: FindOptions): boolean {
  return Boolean(options.reactive ?? true);
}
