import { vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";

/**
 * For tests: the storage engine as one thread has it, with registries and memory of its own. Each call makes another
 * thread, so two of them can be a window and its heavy worker, or one application before and after a restart.
 */
export async function openStorage(server: TestServer, role?: { ownsLocalStore: boolean; hasOtherThreads: boolean }) {
  vi.resetModules();
  const { provide } = await import("#libs/shared/service.ts");
  const needs = await import("../needs.ts");
  const { setSqliteServerState } = await import("../sqlite/server_state.ts");
  const { ClientCollection } = await import("./client_collection.ts");
  const { getDatabaseCache } = await import("./database_cache.ts");
  const { getOrCreateDatabaseForOwner } = await import("./database.ts");
  const settings = await import("./settings_stores.ts");
  const { hasDatabaseError } = await import("../jobs/database_error.ts");
  const { writeGuarantee } = await import("../locks/write_guarantee.ts");
  const { Tracker } = await import("#client/runtime/signals/tracker.ts");

  const tellServer = () =>
    setSqliteServerState({
      type: "started",
      port: server.port,
      authToken: server.authToken,
      pid: server.port,
      managerId: "",
    });
  tellServer();
  if (role) provide(needs.storageRole, role);
  provide(needs.account, { userId: () => "userA" });

  return {
    ...settings,
    Tracker,
    writeGuarantee,
    tellServer,
    hasDatabaseError,
    getOrCreateDatabaseForOwner,
    getDatabaseCache,
    flush: () => getDatabaseCache().flushToDatabaseStore("test"),
    /** A collection of plain documents that are read on demand, as notes are. */
    notes: (collectionName = "notes", options = {}) =>
      new ClientCollection<StoredDocument>({
        collectionName,
        owner: "userA",
        ownershipLevel: 1,
        lazyLoadFromDatabaseStore: true,
        indexedFields: ["title"],
        transformFunction: (document) => document,
        ...options,
      }),
  };
}
