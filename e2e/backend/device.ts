import { vi } from "vitest";
import { WebSocket } from "ws";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { TestBackend } from "./test_backend.ts";

/** The storage engine of one device. Each call is a new start; end the one before first. */
export async function openDevice(server: TestServer, backend: TestBackend, userId = "userA") {
  vi.stubEnv("KESSARO_BACKEND", backend.url);
  vi.stubGlobal("WebSocket", WebSocket);
  const storage = await openStorage(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { account, serverSync } = await import("#client/storage/needs.ts");
  const { SignInStore } = await import("#client/storage/backend/sign_in.ts");
  const { BackendSync } = await import("#client/storage/sync/backend_sync.ts");
  const { setSqliteServerState } = await import("#client/storage/sqlite/server_state.ts");
  SignInStore.set(backend.addAccount(userId));
  provide(account, { userId: () => userId });
  const sync = new BackendSync();
  provide(serverSync, sync);

  return {
    ...storage,
    sync,
    syncAll: () => storage.getDatabaseCache().syncAll(true, "test"),
    haveUnsynced: () => storage.getOrCreateDatabaseForOwner(userId).haveUnsyncedInformationAsync(),
    /** As a crash would: what is not stored by now never will be. */
    kill(): void {
      setSqliteServerState({ type: "exited", managerId: "" });
      for (const database of storage.getDatabaseCache().knowledgeBaseIdToDatabaseMap.values()) database.deleted = true;
    },
  };
}
