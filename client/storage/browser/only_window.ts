import { captureException } from "#client/diagnostics/error_reporter.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { createCollectionsOfKnowledgeBase } from "../documents/client_collection_cache.ts";
import type { Database } from "../documents/database.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import type { MadeChanges } from "../documents/made_changes.ts";
import { toMadeChanges } from "../documents/stored/collection_exchange.ts";
import { BROWSER_OWNER } from "../ids/knowledge_base_id.ts";
import { setDatabaseError } from "../jobs/database_error.ts";
import { runWindowReceiver } from "../locks/window_receivers.ts";
import { serverSync } from "../needs.ts";
import { BackendSync } from "../sync/backend_sync.ts";
import { findCollection } from "../worker/heavy_worker_runtime.ts";
import { takeKeptChanges } from "../worker/kept_changes.ts";
import { onlyWindow } from "../worker/needs.ts";
import { allCollections } from "../worker/worker_writes.ts";

type Message = { event: "closeTabs" | "closing" | "closed" };

const LONGEST_ANSWER_MS = 200;
const LONGEST_FLUSH_MS = 5000;

/** False until no other window writes to the database any more. */
const isOnlyWindowFlag = new WaitableFlag("isOnlyWindow");

/** Called before `startWindowStorage` by a page that cannot have a heavy worker: it does that worker's work itself. */
export function becomeOnlyWindow(): void {
  closeOtherTabs();
  provide(onlyWindow, {
    waitUntilAlone: () => isOnlyWindowFlag.waitUntilTrue(),
    hasUnstoredChanges: () => [...allCollections()].some(({ flush }) => flush.unstoredChanges().length > 0),
    unstoredChanges,
    follow: (database) => void completeStart(database).catch(captureException),
  });
  if (!backendBaseUrl) return;
  const sync = new BackendSync();
  provide(serverSync, sync);
  addEventListener("focus", () => sync.syncAllOnFocusOrReFocusOrReconnect("focus"));
}

function unstoredChanges(): MadeChanges[] {
  return [...allCollections()].flatMap((collection) =>
    collection.flush.unstoredChanges().map((changes) => toMadeChanges(collection, changes, "onlyWindow", 0)),
  );
}

/** Opens the collections that no screen has asked for, which are synced too, and stores what earlier pages could not. */
async function completeStart({ owner, initializedDatabaseStoreFlag }: Database): Promise<void> {
  await initializedDatabaseStoreFlag.waitUntilTrue();
  if (owner !== BROWSER_OWNER) createCollectionsOfKnowledgeBase(owner);
  await takeKeptChanges(owner, async (kept) => {
    for (const changes of kept) {
      const collection = await findCollection(owner, changes.collectionName);
      await collection.hasInitialized.waitUntilTrue();
      await runWindowReceiver(() => collection.applyMadeChanges({ ...changes, isLate: true }));
    }
    await getDatabaseCache().flushToDatabaseStore("kept");
  });
}

/**
 * Where pages have no heavy worker, each would write over what the others hold. So the newest goes on alone: the others store
 * what they have and stop.
 */
function closeOtherTabs(): void {
  const channel = new BroadcastChannel("closeOtherTabsChannel");
  const post = (event: Message["event"]) => channel.postMessage({ event } satisfies Message);
  let closing = 0;
  const goOn = () => isOnlyWindowFlag.set(true);
  channel.addEventListener("message", async ({ data }: MessageEvent<Message>) => {
    if (data.event === "closing") closing++;
    else if (data.event === "closed" && --closing === 0) goOn();
    else if (data.event === "closeTabs") {
      post("closing");
      // A store that fails has said so itself.
      await getDatabaseCache()
        .flushToDatabaseStore("closeTabs")
        .catch(() => {});
      setDatabaseError("Need to refresh tabs broadcast", undefined, undefined, { source: "close_tabs_broadcast" });
      post("closed");
    }
  });
  post("closeTabs");
  setTimeout(() => closing === 0 && goOn(), LONGEST_ANSWER_MS);
  setTimeout(goOn, LONGEST_FLUSH_MS);
}
