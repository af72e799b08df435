import { vi } from "vitest";
import { openStorage } from "#client/storage/documents/test_storage.ts";
import type { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { TestBackend } from "./test_backend.ts";

/** The storage engine of one device, which exchanges with the backend when the test says so. Each call is a new start. */
export async function openDevice(server: TestServer, backend: TestBackend, userId = "userA") {
  vi.stubEnv("KESSARO_BACKEND", backend.url);
  const storage = await openStorage(server);
  const { provide } = await import("#libs/shared/service.ts");
  const { account, serverSync } = await import("#client/storage/needs.ts");
  const { SignInStore } = await import("#client/storage/backend/sign_in.ts");
  const { BackendSync } = await import("#client/storage/sync/backend_sync.ts");
  SignInStore.set(backend.addAccount(userId));
  provide(account, { userId: () => userId });
  const sync = new BackendSync();
  provide(serverSync, sync);
  return { ...storage, sync };
}
