import { service } from "#libs/shared/service.ts";
import type { IndexedDbTables } from "../browser/indexed_db/indexed_db_tables.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";

/** The documents of a knowledge base where they lie in IndexedDB. Nothing for one in SQLite, as all are on the desktop. */
// Filled in client/storage/browser/indexed_db/indexed_db_tables.ts
export const indexedDbTables = service<{ of(owner: KnowledgeBaseId): IndexedDbTables | undefined }>("indexedDbTables", {
  of: () => undefined,
});
