/*
 * Checks the IndexedDB key-value functions against the in-memory database that the first import
 * installs globally. One test covers writing, overwriting, listing by prefix and removal, with a
 * reopening in between; the other makes reads fail on purpose and drives the retries with a faked
 * clock.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import {
  getIndexedDBFailureInfo,
  getIndexedDBKeysWithPrefix,
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  reopenKeyValueStore,
  setIndexedDBKeyValue,
} from "./device_key_value_store.ts";

afterEach(() => vi.restoreAllMocks());

test("values of the device are kept by key", async () => {
  for (const [key, value] of Object.entries({ "a.1": "x", "a.2": null, b: [1] }))
    await setIndexedDBKeyValue(key, value);
  await setIndexedDBKeyValue("b", [2]);
  await reopenKeyValueStore();
  expect(await getIndexedDBKeyValue("b")).toEqual([2]);
  expect(await getIndexedDBKeysWithPrefix("a.")).toEqual(["a.1", "a.2"]);
  await removeIndexedDBKeyValue("b");
  expect(await getIndexedDBKeyValue("b")).toBeNull();
});

test("a store that fails is tried three times, and its last failure tells what was tried", async () => {
  await setIndexedDBKeyValue("k", 1);
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const get = vi.spyOn(IDBObjectStore.prototype, "get");
  const fail = () => {
    throw new DOMException("no luck", "UnknownError");
  };

  // Two failures, then the real method again: the third try finds the 1 stored above.
  get.mockImplementationOnce(fail).mockImplementationOnce(fail);
  const twice = getIndexedDBKeyValue("k");
  // Only setTimeout is faked, so its clock must be moved by hand before the promise is awaited, or
  // a pause between tries would never end.
  await vi.advanceTimersByTimeAsync(2500);
  expect(await twice).toBe(1);

  get.mockImplementation(fail);
  const failure = getIndexedDBKeyValue("k").catch((error) => error);
  await vi.advanceTimersByTimeAsync(2500);
  expect(getIndexedDBFailureInfo(await failure)).toMatchObject({ idbOperation: "read", idbAttempts: 3, idbOpen: true });
  vi.useRealTimers();
});
