import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import {
  BROWSER_OWNER,
  CURRENT_KNOWLEDGE_BASE,
  isUserKnowledgeBase,
  type KnowledgeBaseId,
  resolveKnowledgeBaseId,
} from "../ids/knowledge_base_id.ts";
import { OwnershipLevel } from "../ids/ownership.ts";
import { account } from "../needs.ts";
import { ClientCollection } from "./client_collection.ts";
import { ClientCollectionCache } from "./client_collection_cache.ts";
import type { DocumentCollection } from "./document_collection.ts";

/** Where the values of a setting live: on this device or in the account, for all knowledge bases or for one. */
export const SettingSyncType = { Local: "Local", LocalKB: "LocalKB", Sync: "Sync", SyncKB: "SyncKB" } as const;
export type SettingSyncType = keyof typeof SettingSyncType;

/** Each setting is one document {key, value} in the collection of its type. */
const cachesByType: Record<SettingSyncType, ClientCollectionCache> = {
  Local: settingsCache("local_stored_data", OwnershipLevel.BROWSER, false),
  LocalKB: settingsCache("knowledgebase_local_stored_data", OwnershipLevel.KNOWLEDGEBASE, false),
  Sync: settingsCache("user_data", OwnershipLevel.USER, true),
  SyncKB: settingsCache("knowledge_base_data", OwnershipLevel.KNOWLEDGEBASE, true),
};

/** The owner matters only for settings that each knowledge base has; the current one when not given. */
export function getSettingsCollection(
  type: SettingSyncType,
  knowledgeBaseId: KnowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
): DocumentCollection {
  return cachesByType[type].lookup(ownerOf(type, knowledgeBaseId));
}

/** Puts a collection in place of the stored one, for knowledge bases that live in memory. */
export function setSettingsCollection(
  type: SettingSyncType,
  knowledgeBaseId: KnowledgeBaseId,
  collection: DocumentCollection,
): void {
  cachesByType[type].setCollection(knowledgeBaseId, collection);
}

export interface StoresLoadOptions {
  /** All types when not given. */
  stores?: SettingSyncType[];
  knowledgebaseId?: KnowledgeBaseId;
  /** Also waits for the account's values on their first way to this device. */
  strictFirstSignup?: boolean;
}

/** For features that read settings at the start and must not take a default for the user's choice. */
export const storesLoadState = {
  /** Reactive. */
  hasLoaded(options: StoresLoadOptions = {}): boolean {
    return collectionsOf(options).every(
      (collection) =>
        collection.hasLoadedReactiveStore() &&
        (!options.strictFirstSignup || collection.strictHasFinishedFirstSyncAndNotApplyingStagedChanges()),
    );
  },

  async waitUntilLoaded(options: StoresLoadOptions = {}): Promise<void> {
    for (const collection of collectionsOf(options)) {
      if (options.strictFirstSignup) {
        await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
      } else await collection.waitUntilReactiveStoreLoaded();
    }
  },
};

/** Values of this page only. They are neither stored nor shared between windows. */
export const FastSessionStore = new ReactiveMap<string, unknown>("FastSession");

export function clearFastSession(): void {
  FastSessionStore.clearAllIncludingDeps();
}

function settingsCache(collectionName: string, ownershipLevel: OwnershipLevel, syncWithServer: boolean) {
  return new ClientCollectionCache(
    collectionName,
    ownershipLevel,
    (owner): DocumentCollection =>
      new ClientCollection({
        collectionName,
        owner,
        ownershipLevel,
        syncWithServer,
        // Devices that write different entries of one value, each its own count of a day say, lose none.
        schema: { value: { isNested: syncWithServer && isUserKnowledgeBase(owner) } },
        indexedFields: ["key"],
        transformFunction: (document) => document,
      }),
  );
}

function collectionsOf({ stores, knowledgebaseId }: StoresLoadOptions): DocumentCollection[] {
  const types = stores ?? (Object.keys(SettingSyncType) as SettingSyncType[]);
  return types.map((type) => getSettingsCollection(type, knowledgebaseId));
}

function ownerOf(type: SettingSyncType, knowledgeBaseId: KnowledgeBaseId): KnowledgeBaseId {
  if (type === "Local") return BROWSER_OWNER;
  return type === "Sync" ? resolveKnowledgeBaseId(account().userId()) : knowledgeBaseId;
}
