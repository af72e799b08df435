/*
 * Checks how `fetchTrashRestoreData` cuts its ids into requests and joins the replies with the
 * local rows; the backend and the local database are both mocked.
 */
import { expect, test, vi } from "vitest";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { fetchTrashRestoreData } from "./deleted_zibs.ts";

// An address that is not empty is needed for `userA` to count as synced; otherwise only the local
// tables would answer.
vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));
vi.mock("#client/storage/backend/backend_request.ts");
vi.mock("#client/storage/sqlite/databases.ts");

test("a synced knowledge base asks the backend, for a hundred notes at a time, and has itself what that does not know yet", async () => {
  const sizes: number[] = [];
  vi.mocked(callServerApi).mockImplementation(async (_path, options) => {
    const { zibIds } = options!.data as { zibIds: string[] };
    sizes.push(zibIds.length);
    return { deletedZib: zibIds.filter((_id) => _id !== "new").map((_id) => ({ _id })), deletedCards: [] };
  });
  vi.mocked(execQuery).mockImplementation(async (_owner, { text }) =>
    text.includes("quanta") ? ["z0", "new"].map((_id) => ({ doc: JSON.stringify({ _id }) })) : [],
  );
  // 251 ids give requests of 100, 100 and 51. `z0` is in both answers but must come once, and
  // `new` is added from here.
  const ids = [...Array.from({ length: 250 }, (_, i) => `z${i}`), "new"];
  const { deletedZib } = await fetchTrashRestoreData("userA", ids, true);
  expect([sizes, deletedZib.map(({ _id }) => _id)]).toEqual([[100, 100, 51], ids]);
});
