/*
 * Checks that `keepWebImages` also fetches an image that is handed in while an earlier one is
 * still on its way. The device store, the fetching and the browser's locks are fakes, and the test
 * itself decides when each fetch ends.
 */
import { expect, test, vi } from "vitest";
import { keepWebImages } from "./web_images.ts";

/**
 * Vitest moves the mocks above the imports, so what their factories use has to be hoisted as well.
 */
const { fetched, finish, stored } = vi.hoisted(() => ({
  stored: new Map<string, unknown>(),
  fetched: [] as string[],
  finish: new Map<string, () => void>(),
}));
vi.mock("#client/storage/local_store/device_key_value_store.ts", () => ({
  getIndexedDBKeysWithPrefix: async (prefix: string) => [...stored.keys()].filter((key) => key.startsWith(prefix)),
  getIndexedDBKeyValue: async (key: string) => stored.get(key) ?? null,
  removeIndexedDBKeyValue: async (key: string) => void stored.delete(key),
  setIndexedDBKeyValue: async (key: string, value: unknown) => void stored.set(key, value),
}));
vi.mock("#client/model/files/stored_images.ts", () => ({
  async keepWebImage(url: string) {
    // Holds the fetch until the test calls the function kept under this address; only then is it
    // recorded as fetched.
    await new Promise<void>((resolve) => finish.set(url, resolve));
    fetched.push(url);
    return `%LOCAL_FILE%${url}`;
  },
}));
vi.mock("#client/model/zib/zib_lookup.ts", () => ({ getZibCollection: () => ({ findOneAsync: async () => ({}) }) }));
vi.mock("./complete_image.ts", () => ({ completeImage: async () => {} }));
vi.mock("./image_words.ts", () => ({ keepImageWords: async () => {} }));

test("an image that comes into a line while another one is fetched for it is kept too", async () => {
  let last: Promise<unknown> = Promise.resolve();
  // Imitates an exclusive lock: each callback starts after the one before it has ended.
  const request = (_: string, run: () => Promise<void>) => (last = last.then(run));
  vi.stubGlobal("navigator", { locks: { request } });
  await keepWebImages("line", ["a"]);
  await expect.poll(() => finish.has("a")).toBe(true);
  await keepWebImages("line", ["b"]);
  finish.get("a")!();
  await expect.poll(() => finish.has("b")).toBe(true);
  finish.get("b")!();
  // The size of 0 shows that no entry is left behind in the store.
  await expect.poll(() => [...fetched, stored.size]).toEqual(["a", "b", 0]);
  vi.unstubAllGlobals();
});
