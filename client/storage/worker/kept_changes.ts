import type { MadeChanges } from "../documents/made_changes.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { BrowserStore } from "../local_store/browser_store.ts";

interface KeptChanges {
  /** The knowledge base, then the page that kept them. Earlier pages sort first. */
  key: string;
  madeChanges: MadeChanges[];
}

const store = new BrowserStore<KeptChanges>("keptChanges", "keptChanges", 1);
const thisPage = `${Date.now()} ${Math.random()}`;

/**
 * What a page has not stored when it has to end. The browser keeps it, apart from the database, until a window opens its
 * knowledge base again. Fails when the browser has no room for it.
 */
export async function keepChanges(all: MadeChanges[]): Promise<void> {
  for (const owner of new Set(all.map(({ knowledgeBaseId }) => knowledgeBaseId))) {
    const madeChanges = all.filter(({ knowledgeBaseId }) => knowledgeBaseId === owner);
    await store.put({ key: `${owner} ${thisPage}`, madeChanges });
  }
}

/** Gives `handOver` what was kept for the knowledge base, and forgets it when that has resolved. One window at a time. */
export async function takeKeptChanges(
  owner: KnowledgeBaseId,
  handOver: (madeChanges: MadeChanges[]) => Promise<void>,
): Promise<void> {
  await navigator.locks.request(`kept_changes_${owner}`, async () => {
    const keys = await store.keysWithPrefix(`${owner} `);
    if (keys.length === 0) return;
    const kept = await Promise.all(keys.map((key) => store.get(key)));
    await handOver(kept.flatMap((record) => record?.madeChanges ?? []));
    for (const key of keys) await store.delete(key);
  });
}
