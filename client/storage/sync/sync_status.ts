import { getCardCollection, getZibCollection } from "../documents/collection_accessors.ts";
import { getDatabaseForOwner } from "../documents/database.ts";
import { storesLoadState } from "../documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import { isUserKnowledgeBase, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { serverSync } from "../needs.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { onlineFlag } from "./online.ts";

export type SyncTrouble = "signIn" | "noAccess" | "upgrade" | "offline" | "tooLarge" | "clock" | "throttled" | "error";

const NOTICEABLE_WAIT_MS = 60_000;

export interface SyncStatus {
  /** The first of what a person can do something about. */
  trouble?: SyncTrouble;
  isSynced: boolean;
  lastSyncedTime?: number;
}

/** Reactive. Nothing for a knowledge base that stays on this computer. */
export function syncStatusOf(owner: KnowledgeBaseId = currentKnowledgeBaseId()): SyncStatus | undefined {
  if (!serverSync().isConfigured || !isUserKnowledgeBase(owner)) return undefined;
  const ids = syncedCollections(owner).map(({ collectionName }) => `${owner}:${collectionName}`);
  const states = ids.map((id) => TabSyncedSession.syncingStatus(id).get());
  const hasUnsent = ids.some((id) => TabSyncedSession.haveUnsyncedInformation(id).get());
  const isClockWrong = ids.some((id) => TabSyncedSession.futureSyncTimestamps(id).get());
  const times = ids.map((id) => TabSyncedSession.lastSyncedTime(id).get() ?? 0);
  return {
    trouble: troubleOf(states, hasUnsent, isClockWrong),
    isSynced: !hasUnsent && states.every((state) => state === ""),
    lastSyncedTime: Math.min(...times) || undefined,
  };
}

/** Reactive. `loading` while notes and cards are on their way to this device: what is missing may yet come. */
export function knowledgeBaseLoadingState(owner: KnowledgeBaseId = currentKnowledgeBaseId()) {
  const isComplete = [getZibCollection(owner), getCardCollection(owner)].every((collection) =>
    collection.forDisplayHasFinishedFirstSyncAndNotApplyingStagedChanges(),
  );
  const hasSettings = storesLoadState.hasLoaded({ stores: ["Local", "LocalKB"], knowledgebaseId: owner });
  return { loading: !isComplete || !hasSettings, online: onlineFlag.getReactive() };
}

function syncedCollections(owner: KnowledgeBaseId) {
  return getDatabaseForOwner(owner)?.collections.filter(({ enableSyncing }) => enableSyncing) ?? [];
}

function troubleOf(states: string[], hasUnsent: boolean, isClockWrong: boolean): SyncTrouble | undefined {
  if (TabSyncedSession.needToReAuthenticate.get()) return "signIn";
  if (TabSyncedSession.cannotAccessKB.get()) return "noAccess";
  if (TabSyncedSession.needToUpgradeSyncing.get()) return "upgrade";
  if (!TabSyncedSession.isBackendConnected.get()) return "offline";
  if (states.includes("TooLarge")) return "tooLarge";
  const hasToWait = hasUnsent && (TabSyncedSession.syncDataInMemoryTooBig.get() ?? 0) > NOTICEABLE_WAIT_MS;
  if (isClockWrong || hasToWait) return "clock";
  if (states.includes("Throttled")) return "throttled";
  return states.includes("Error") ? "error" : undefined;
}
