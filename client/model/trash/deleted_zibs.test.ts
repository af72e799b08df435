import { expect, test, vi } from "vitest";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { fetchTrashRestoreData } from "./deleted_zibs.ts";

vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));
vi.mock("#client/storage/backend/backend_request.ts");

test("a synced knowledge base asks the backend, for a hundred notes at a time", async () => {
  const sizes: number[] = [];
  vi.mocked(callServerApi).mockImplementation(async (_path, options) => {
    const { zibIds } = options!.data as { zibIds: string[] };
    sizes.push(zibIds.length);
    return { deletedZib: zibIds.map((_id) => ({ _id })), deletedCards: [] };
  });
  const ids = Array.from({ length: 250 }, (_, i) => `z${i}`);
  const { deletedZib } = await fetchTrashRestoreData("userA", ids, true);
  expect([sizes, deletedZib.map(({ _id }) => _id)]).toEqual([[100, 100, 50], ids]);
});
