import type { KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { execQuery } from "../sqlite/databases.ts";

/** Flags and cursors of a knowledge base that must survive a restart, beside its documents. */
export async function setKeyValueStoreValue(owner: KnowledgeBaseId, key: string, value: string): Promise<void> {
  await execQuery(owner, {
    text: "INSERT INTO key_value_store (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value=excluded.value",
    values: [key, value],
  });
}

export async function getKeyValueStoreValue(owner: KnowledgeBaseId, key: string): Promise<string | null> {
  const rows = await execQuery<{ value: string }>(owner, {
    text: "SELECT value FROM key_value_store WHERE key = ?",
    values: [key],
  });
  return rows[0]?.value ?? null;
}
