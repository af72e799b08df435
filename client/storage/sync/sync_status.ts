import { getCardCollection, getZibCollection } from "../documents/collection_accessors.ts";
import { getDatabaseForOwner } from "../documents/database.ts";
import { storesLoadState } from "../documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "../ids/current_knowledge_base.ts";
import { isUserKnowledgeBase, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { serverSync } from "../needs.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { onlineFlag } from "./online.ts";

export type SyncTrouble =
  "signIn" | "noAccess" | "upgrade" | "blocked" | "offline" | "tooLarge" | "clock" | "throttled" | "error";

const NOTICEABLE_WAIT_MS = 60_000;

export interface SyncStatus {
  /** The first of what a person can do something about. */
  trouble?: SyncTrouble;
  isSynced: boolean;
  /** Nothing is left to send. What is under way comes from other devices. */
  isSent: boolean;
  /** Of the documents that have come from there, in all collections. */
  received: { done: number; total: number };
  lastSyncedTime?: number;
}

/** Reactive. Nothing for a knowledge base that stays on this computer. */
export function syncStatusOf(owner: KnowledgeBaseId = currentKnowledgeBaseId()): SyncStatus | undefined {
  if (!serverSync().isConfigured || !isUserKnowledgeBase(owner)) return undefined;
  const names = syncedCollections(owner).map(({ collectionName }) => collectionName);
  const ids = names.map((name) => `${owner}:${name}`);
  const sumOf = (counts: { get(): number }[]) => counts.reduce((sum, count) => sum + count.get(), 0);
  const states = ids.map((id) => TabSyncedSession.syncingStatus(id).get());
  const hasUnsent = ids.some((id) => TabSyncedSession.haveUnsyncedInformation(id).get());
  const isClockWrong = ids.some((id) => TabSyncedSession.futureSyncTimestamps(id).get());
  const times = ids.map((id) => TabSyncedSession.lastSyncedTime(id).get() ?? 0);
  return {
    trouble: troubleOf(states, hasUnsent, isClockWrong),
    isSent: !hasUnsent,
    received: {
      done: sumOf(names.map((name) => TabSyncedSession.docsSyncedInCurrentBatchForDisplay(name, owner))),
      total: sumOf(names.map((name) => TabSyncedSession.lastTotalDocsToSyncReactiveVar(name, owner))),
    },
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
  // It stops all that would tell whether the backend is there.
  if (states.includes("Blocked")) return "blocked";
  if (!TabSyncedSession.isBackendConnected.get()) return "offline";
  if (states.includes("TooLarge")) return "tooLarge";
  const hasToWait = hasUnsent && (TabSyncedSession.syncDataInMemoryTooBig.get() ?? 0) > NOTICEABLE_WAIT_MS;
  if (isClockWrong || hasToWait) return "clock";
  if (states.includes("Throttled")) return "throttled";
  return states.includes("Error") ? "error" : undefined;
}
