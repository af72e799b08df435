/*
 * Checks from which members a file is fetched and which older files are queued for upload, with
 * the server, the stored files and IndexedDB replaced. The mocks say that no file is here and that
 * the members are "ada" and "grace"; each test then signs in as "ada". `written` collects the
 * paths that would have been stored.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { knowledgeBaseLists } from "#client/storage/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { fetchFileOfAccount, filesWaitingForUpload, startBackgroundUploads } from "./background_uploads.ts";

/**
 * `vi.mock` is moved above the imports, so what its factories refer to has to be hoisted as well.
 */
const written = vi.hoisted(() => [] as string[]);
vi.mock("#libs/shared/env.ts", async (original) => ({ ...(await original()), backendBaseUrl: "http://backend" }));
vi.mock("#client/model/files/stored_files.ts", async (original) => ({
  ...(await original<object>()),
  isFileThere: async () => false,
  // Of these three, `enterOlderFiles` keeps only "a.png".
  namesOfFiles: async () => ["a.png", "b-words.json", "c.pdf.unfinished"],
  pathOfFile: (url: string, owner: string) => `${owner} ${url}`,
  writeWhole: async (path: string) => void written.push(path),
}));
vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original<object>()),
  isBackendInReach: () => true,
  callServerApi: async () => ({ users: [{ userId: "ada" }, { userId: "grace" }] }),
}));
afterEach(() => vi.unstubAllGlobals());

test("a file that another member has added is found with that member, and none is looked for of notes that are only here", async () => {
  vi.spyOn(SignInStore, "get").mockReturnValue({ user: { _id: "ada" } } as never);
  vi.stubGlobal(
    "fetch",
    async (url: string) => new Response("picture", { status: url.includes("/grace/") ? 200 : 404 }),
  );
  // Only addresses with "/grace/" answer 200. So "shared" finds the file with the second member,
  // "ada" gets no good answer, and "local-1" is turned down before anything is asked.
  const fetched = ["shared", "ada", "local-1"].map((owner) => fetchFileOfAccount("%LOCAL_FILE%a.png", owner));
  expect(await Promise.all(fetched)).toEqual([true, false, false]);
  expect(written).toEqual(["shared %LOCAL_FILE%a.png"]);
});

test("files of further knowledge bases that an earlier version has kept here are uploaded, too", async () => {
  vi.spyOn(SignInStore, "get").mockReturnValue({ user: { _id: "ada" } } as never);
  vi.spyOn(storesLoadState, "waitUntilLoaded").mockResolvedValue();
  provide(knowledgeBaseLists, { synced: () => [{ _id: "ada" }, { _id: "shared" }], local: () => [] });
  startBackgroundUploads();
  // The queue is filled by a promise that nobody awaits, hence the polling. The account's own
  // "ada" is skipped.
  await expect.poll(filesWaitingForUpload).toEqual(["shared/a.png"]);
});
