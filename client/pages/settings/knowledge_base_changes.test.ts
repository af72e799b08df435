/*
 * Tests that deleting a local knowledge base moves its folder only when the shorter list has been
 * stored. The host, the list and the storing step are replaced by mocks that share one state
 * object, in which the test reads the renames and switches the disk failure on and off.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";

/**
 * Hoisted, because the mock factories below are moved above the imports and use it.
 */
const host = vi.hoisted(() => ({ renamed: [] as string[][], listed: [] as KnowledgeBaseRecord[], isDiskFull: false }));
vi.mock("#client/runtime/window/desktop_host.ts", async (original) => ({
  ...(await original<object>()),
  ipcExists: async () => true,
  ipcRenameFile: async (...names: string[]) => void host.renamed.push(names),
}));
vi.mock("#client/storage/worker/window_hand_over.ts", async (original) => ({
  ...(await original<object>()),
  async waitUntilChangesAreStored() {
    if (host.isDiskFull) throw new Error("The disk is full");
  },
}));
vi.mock("#client/settings/knowledge_base_list_settings.ts", () => {
  const localKnowledgeBases = {
    get: () => host.listed,
    getNonReactive: () => host.listed,
    set: async (change: (known: KnowledgeBaseRecord[]) => KnowledgeBaseRecord[]) =>
      void (host.listed = change(host.listed)),
  };
  return { knowledgeBaseListSettings: { localKnowledgeBases, knowledgeBases: { get: () => [] } } };
});

const [physics, diary]: KnowledgeBaseRecord[] = ["local-physics", "local-diary"].map((_id) => ({ _id, type: "local" }));

// Each test begins with empty storage, both knowledge bases listed and a disk that works.
beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("document", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.stubGlobal("navigator", { locks: { request: withLock } });
  Object.assign(host, { renamed: [], listed: [physics, diary], isDiskFull: false });
});

test("the folder of a knowledge base that is still in the list stays where it is", async () => {
  // Imported here and not at the top, so that the modules load after the globals are stubbed.
  const { deleteLocalKnowledgeBase, putDeletedFoldersAside } = await import("./knowledge_base_changes.ts");
  const { deletedKnowledgeBases } = await import("./deleted_knowledge_bases.ts");
  host.isDiskFull = true;
  await expect(deleteLocalKnowledgeBase(diary)).rejects.toThrow("The disk is full");
  // The deletion took diary off and put it back at the end, which is where it was before.
  expect(host.listed).toEqual([physics, diary]);
  // The application was killed between the two steps.
  deletedKnowledgeBases.add(physics);
  await putDeletedFoldersAside();
  // Physics is noted as deleted but still listed, so the note goes and no folder is renamed.
  expect([host.renamed, deletedKnowledgeBases.list()]).toEqual([[], []]);

  host.isDiskFull = false;
  await deleteLocalKnowledgeBase(diary);
  expect(host.listed).toEqual([physics]);
  expect(host.renamed.length).toBe(1);
});
