import { service } from "#libs/shared/service.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import type { BackgroundJobManager } from "./background_job_manager.ts";

/** What a window does when its store has failed. */
// Filled in client/start/page_services.ts
export const troubledPage = service<{
  /** Opens the screen that tells of the trouble with the local database. */
  showDatabaseErrorPage(): void;
}>("troubledPage", { showDatabaseErrorPage() {} });

// Filled in client/storage/worker/start_heavy_worker.ts
export const workerLife = service<{
  /** Inside the heavy worker: ends it, so that the windows start a new one. */
  restartHeavyWorker(message: string, details: { restartSource: string }): void;
}>("workerLife", { restartHeavyWorker() {} });

export interface OpenKnowledgeBase {
  owner: KnowledgeBaseId;
  isDeleted(): boolean;
  waitUntilLoaded(): Promise<void>;
}

// Filled in client/storage/worker/start_heavy_worker.ts
// Filled in client/storage/worker/start_window_storage.ts
export const localStore = service<{
  openKnowledgeBases(): OpenKnowledgeBase[];
  /** Resolves when everything that was queued is in the database, of these knowledge bases or of all. */
  flushToDatabaseStore(reason: string, owners?: readonly KnowledgeBaseId[]): Promise<void>;
}>("localStore");

/** The sets of background jobs that derive fields of Zibs and cards. */
// Filled in client/start/shared_services.ts
export const backgroundJobSets = service<{
  createZibBackgroundJobManager(): Promise<BackgroundJobManager>;
  createCardBackgroundJobManager(): Promise<BackgroundJobManager>;
}>("backgroundJobSets");
