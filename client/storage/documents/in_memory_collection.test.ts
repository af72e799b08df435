/*
 * Tries `InMemoryCollection` with and without a fallback, and the settings stores that are built
 * from it. Each test uses knowledge base ids of its own, because databases and settings are
 * registered by owner, outside the test.
 */
import { expect, test } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { InMemoryCollection } from "./in_memory_collection.ts";
import { createInMemorySettingsStores, unloadInMemoryKnowledgeBase } from "./in_memory_knowledge_base.ts";
import { getSettingsCollection, storesLoadState } from "./settings_stores.ts";

const transformFunction = (document: StoredDocument) => document;

test("documents of another knowledge base show through as copies that belong here", async () => {
  const original = new InMemoryCollection({ knowledgeBaseId: "a/1", transformFunction, documents: [] });
  await original.insert({ _id: "x", title: "one", key: "k" });
  const copy = new InMemoryCollection({
    knowledgeBaseId: "a/2",
    transformFunction,
    documents: [],
    fallbackCollection: original,
  });
  expect(copy.findOne("x")).toMatchObject({ title: "one", owner: "a/2" });
  // The original keeps its owner, so the copy has not written to the borrowed document.
  expect(original.findOne("x")).toMatchObject({ owner: "a/1" });
  await copy.insert({ _id: "x", title: "own" });
  await copy.remove("x");
  // Removing the own document uncovers the borrowed one again, with the title "one" in place of
  // "own".
  expect(copy.findOne("x")).toMatchObject({ title: "one" });

  copy.close();
  await expect(copy.insert({})).rejects.toThrow("Collection is closed");
});

test("a knowledge base in memory has settings of its own until it is unloaded", async () => {
  // Asks for the collection anew at each call, so that the last check reads the one registered
  // after unloading.
  const read = () => getSettingsCollection("SyncKB", "a/3").findOne({ key: "zoom" }, { useIndex: "key" })?.value;
  createInMemorySettingsStores("a/3");
  await storesLoadState.waitUntilLoaded({ stores: ["LocalKB", "SyncKB"], knowledgebaseId: "a/3" });
  await getSettingsCollection("SyncKB", "a/3").insert({ key: "zoom", value: 2 });
  expect(read()).toBe(2);
  unloadInMemoryKnowledgeBase("a/3");
  createInMemorySettingsStores("a/3");
  expect(read()).toBeUndefined();
});
