import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import type { DocumentCollection, WriteOptions } from "#client/storage/documents/document_collection.ts";
import { escapeDottedKey, unescapeDottedKey } from "#client/storage/documents/nested_fields.ts";
import { getSettingsCollection, type SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { frozen } from "./frozen.ts";
import {
  findSettingDocument,
  findSettingDocuments,
  type SettingDocument,
  writeSettingDocument,
} from "./setting_documents.ts";

export interface SettingDeclaration<T> {
  /** The stored key: it never changes. */
  key: string;
  syncType: SettingSyncType;
  defaultValue?: T;
  /** A value that fails it is not written; one that another device has stored reads as the default. */
  validateFn?: (value: T) => boolean;
}

export interface OwnerOptions {
  /** For settings that each knowledge base has. The current one when not given. */
  owner?: KnowledgeBaseId;
}

export interface SettingReadOptions<T> extends OwnerOptions {
  /** Stands in for the declared default in this read. */
  default?: T;
}

export interface SettingWriteOptions extends OwnerOptions {
  collectionMutationOptions?: Pick<WriteOptions, "dontAddToUndoRedo">;
}

/** For what the program notes by itself: the user has done nothing that could be taken back. */
export const NOT_FOR_UNDO: SettingWriteOptions = { collectionMutationOptions: { dontAddToUndoRedo: true } };

export function createSetting<T>(declaration: SettingDeclaration<T> & { defaultValue: T }): SettingDefinition<T>;
export function createSetting<T>(declaration: SettingDeclaration<T>): SettingDefinition<T | undefined>;
export function createSetting<T>(declaration: SettingDeclaration<T>): SettingDefinition<T | undefined> {
  return new SettingDefinition<T | undefined>(declaration as SettingDeclaration<T | undefined>);
}

/** For a setting whose value is a record with an entry for each day, device, deck and the like. */
export function createNestedSetting<V>(declaration: SettingDeclaration<NestedValue<V>>): NestedSettingDefinition<V> {
  return new NestedSettingDefinition<V>(declaration);
}

/**
 * Values that are on their way into the store. Writing waits for locks, but whoever sets a value reads it back at once:
 * a switch or a text field must not fall back for a moment.
 */
const valuesBeingWritten = new ReactiveMap<string, { value: unknown }>("settingsBeingWritten");

/**
 * One setting: how to read and write its value. It holds none itself, so two definitions of one key and sync type are the
 * same setting. Values are shared: never change one in place, set a new one.
 */
export class SettingDefinition<T> {
  readonly keyInDb: string;
  readonly syncType: SettingSyncType;
  readonly defaultValue: T;
  private readonly validateFn?: (value: T) => boolean;

  constructor({ key, syncType, defaultValue, validateFn }: SettingDeclaration<T>) {
    this.keyInDb = key;
    this.syncType = syncType;
    this.defaultValue = frozen(defaultValue as T);
    this.validateFn = validateFn;
  }

  /** Reactive. The default while nothing is stored, and also until the store has loaded. */
  get(options: SettingReadOptions<T> = {}): T {
    const collection = this.getCollection(options);
    const known = valuesBeingWritten.get(this.idIn(collection)) ?? this.findStored(collection);
    const isUsable = known && (!this.validateFn || this.validateFn(known.value as T));
    if (isUsable) return known.value as T;
    return "default" in options ? (options.default as T) : this.defaultValue;
  }

  getNonReactive(options?: SettingReadOptions<T>): T {
    return Tracker.nonreactive(() => this.get(options));
  }

  /** Readers see the new value at once. Resolves when it is written. */
  async set(next: T | ((current: T) => T), options: SettingWriteOptions = {}): Promise<void> {
    const collection = Tracker.nonreactive(() => this.getCollection(options));
    if (isUpdater(next)) await waitUntilLoaded(collection);
    const value = isUpdater(next) ? next(this.getNonReactive({ owner: collection.owner })) : next;
    if (this.validateFn && !this.validateFn(value)) {
      console.error(`The setting ${this.keyInDb} cannot be ${JSON.stringify(value)}`);
      return;
    }
    const id = this.idIn(collection);
    const beingWritten = { value };
    valuesBeingWritten.set(id, beingWritten);
    try {
      const { collectionMutationOptions } = options;
      await writeSettingDocument(collection, this.keyInDb, () => ({ value }), collectionMutationOptions);
    } finally {
      if (valuesBeingWritten.getNonReactive(id) === beingWritten) valuesBeingWritten.delete(id);
    }
  }

  /** Whether readers have a value that the store lacks, and with it the heavy worker. Reactive. */
  isBeingWritten(options?: OwnerOptions): boolean {
    return valuesBeingWritten.has(this.idIn(this.getCollection(options)));
  }

  /** The value as stored, never one that only stands in while the store loads. */
  async getFromDb(options: SettingReadOptions<T> = {}): Promise<T> {
    const collection = this.getCollection(options);
    await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    return this.getNonReactive({ ...options, owner: collection.owner });
  }

  /** The stored document: tells a setting that was never written from one that was set to its default. */
  getObject(options?: OwnerOptions): SettingDocument | undefined {
    return findSettingDocument(this.getCollection(options), this.keyInDb);
  }

  getCollection({ owner }: OwnerOptions = {}): DocumentCollection {
    return getSettingsCollection(this.syncType, owner);
  }

  /** In a view component: the value, and a new render whenever it changes. */
  useHook(options: SettingReadOptions<T> = {}): T {
    return useTrackerReactive(() => this.get(options), [this, options.owner, options.default], this.keyInDb);
  }

  /** In a view component. The setter is the same function at every render. */
  useAsState(): [T, (next: T | ((current: T) => T)) => Promise<void>] {
    return [this.useHook(), this.setFromView];
  }

  protected findStored(collection: DocumentCollection): { value: unknown } | undefined {
    return findSettingDocument(collection, this.keyInDb);
  }

  private readonly setFromView = (next: T | ((current: T) => T)) => this.set(next);

  private idIn(collection: DocumentCollection): string {
    return `${collection.collectionName}.${collection.owner}.${this.keyInDb}`;
  }
}

export type NestedEntries<V> = Record<string, { v: V }>;
/** Some counters have the default 0 in place of a record. */
type NestedValue<V> = NestedEntries<V> | 0 | null | undefined;

/** Entries are written one by one, so that two devices which write different ones at the same time lose none. */
export class NestedSettingDefinition<V> extends SettingDefinition<NestedValue<V>> {
  /** Reactive, like `getNestedDict`. */
  getNested(subKey: string, options?: OwnerOptions): V | undefined {
    const entries = this.get(options) as NestedEntries<V> | undefined;
    return entries?.[escapeDottedKey(subKey)]?.v;
  }

  getNestedDict(options?: OwnerOptions): NestedEntries<V> | undefined {
    return this.getNestedDictFrom("", options);
  }

  /** Only the entries whose keys begin so: there may be years of them, and most who ask want those of a day. */
  getNestedDictFrom(beginning: string, options?: OwnerOptions): NestedEntries<V> | undefined {
    const entries = this.get(options);
    if (!entries) return undefined;
    const start = escapeDottedKey(beginning);
    const keys = Object.keys(entries).filter((key) => key.startsWith(start));
    return Object.fromEntries(keys.map((key) => [unescapeDottedKey(key), { v: entries[key]?.v as V }]));
  }

  /**
   * An update function gets the stored value of the entry, or nothing while there is none. A new entry may empty those whose keys
   * come before `emptyBefore`.
   */
  async setNested(
    subKey: string,
    next: V | null | ((current: V | undefined) => V | null),
    options: SettingWriteOptions & { emptyBefore?: string } = {},
  ): Promise<void> {
    const collection = Tracker.nonreactive(() => this.getCollection(options));
    const makeChanges = () => {
      const stored = Tracker.nonreactive(() => this.findStored(collection));
      const entries = (stored?.value ?? {}) as NestedEntries<V>;
      const current = entries[escapeDottedKey(subKey)]?.v;
      const { emptyBefore = "" } = options;
      const outdated = current ? [] : Object.keys(entries).filter((key) => key < emptyBefore && entries[key]?.v);
      return {
        ...Object.fromEntries(outdated.map((key) => [`value.${key}.v`, null])),
        [`value.${escapeDottedKey(subKey)}.v`]: isUpdater(next) ? next(current) : next,
      };
    };
    await writeSettingDocument(collection, this.keyInDb, makeChanges, options.collectionMutationOptions);
  }

  protected override findStored(collection: DocumentCollection): { value: unknown } | undefined {
    const documents = findSettingDocuments(collection, this.keyInDb);
    return documents.length < 2 ? documents[0] : { value: Object.assign({}, ...documents.map(({ value }) => value)) };
  }
}

function isUpdater(next: unknown): next is (...args: any[]) => any {
  return typeof next === "function";
}

async function waitUntilLoaded(collection: DocumentCollection): Promise<void> {
  const hasLoaded = Tracker.nonreactive(() => collection.hasLoadedReactiveStore());
  if (!hasLoaded) await collection.waitUntilReactiveStoreLoaded();
}
