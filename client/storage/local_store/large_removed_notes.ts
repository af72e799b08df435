import { P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { isUserKnowledgeBase, type KnowledgeBaseId } from "../ids/knowledge_base_id.ts";
import { finishConsumerJobs } from "../locks/consumer_runner.ts";
import { execQuery } from "../sqlite/databases.ts";
import { sql } from "../sqlite/sql.ts";

const LARGE = 1_000_000;

/**
 * Gives back the room of very large notes in the trash, for good, and answers how many they were. A removal stays as long as
 * the backend or the graph's snapshot has yet to hear of it.
 */
export async function deleteLargeDeletedItems(owner: KnowledgeBaseId): Promise<number> {
  await finishConsumerJobs();
  const isSent = isUserKnowledgeBase(owner)
    ? sql`coalesce(${sql.raw(P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER)}, 0) < (SELECT doc ->> 'lastSync' FROM sync2 WHERE _id = 'quanta')`
    : sql`true`;
  const deleted = await execQuery(
    owner,
    sql`DELETE FROM deleted_quanta WHERE length(doc) > ${LARGE} AND ${isSent} AND ${sql.raw(Y_LAST_LOCAL_TIME)} <
      (SELECT CAST(value AS INTEGER) FROM tiny_graph_metadata WHERE key = 'lastFlushedTime') RETURNING _id`,
  );
  return deleted.length;
}
