import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { execQueries, execQuery } from "../../sqlite/databases.ts";
import { sql } from "../../sqlite/sql.ts";

/** The facts about the stored graph of a knowledge base, kept beside its documents. */
export type MetadataKey =
  /** Under which key its snapshots lie. */
  | "storageID"
  /** "true" once the graph has been built from the documents. */
  | "migrated"
  /** The application version that built it. */
  | "highestLoadedVersion"
  /** All changes before this time, in milliseconds, are in the last snapshot or in the documents. */
  | "lastFlushedTime"
  /** The flush times of the latest snapshots. One with another time was made from another copy of the database. */
  | "snapshotTimes"
  /** Number ids up to here may be in use by windows without standing in any document. */
  | `reservedNumberIds-${string}`
  /** "true" when the last start waited in vain for its snapshot. */
  | "snapshotHung";

type Row = { key: string; value: string };
type LoadMetadata = Partial<
  Record<"storageID" | "migrated" | "highestLoadedVersion" | "lastFlushedTime" | "snapshotTimes", string>
>;

export async function getTinyGraphMetadata(owner: KnowledgeBaseId): Promise<LoadMetadata> {
  const rows = await execQuery<Row>(
    owner,
    sql`SELECT key, value FROM tiny_graph_metadata
        WHERE key IN ('storageID', 'migrated', 'highestLoadedVersion', 'lastFlushedTime', 'snapshotTimes')`,
  );
  return Object.fromEntries(rows.map((row) => [row.key, row.value]));
}

export async function getTinyGraphMetadataValue(owner: KnowledgeBaseId, key: MetadataKey): Promise<string | undefined> {
  const [row] = await execQuery<Row>(owner, sql`SELECT value FROM tiny_graph_metadata WHERE key = ${key}`);
  return row?.value;
}

export async function setTinyGraphMetadataValue(
  owner: KnowledgeBaseId,
  key: MetadataKey,
  value: string,
): Promise<void> {
  await setTinyGraphMetadataValues(owner, { [key]: value });
}

export async function setTinyGraphMetadataValues(
  owner: KnowledgeBaseId,
  values: Partial<Record<MetadataKey, string>>,
): Promise<void> {
  const statements = Object.entries(values).map(
    ([key, value]) => sql`INSERT INTO tiny_graph_metadata (key, value) VALUES (${key}, ${value})
                          ON CONFLICT(key) DO UPDATE SET value = excluded.value`,
  );
  await execQueries(owner, statements);
}

/** The value that stands there in the end: windows and the heavy worker may all come first. */
export async function claimTinyGraphMetadataValue(
  owner: KnowledgeBaseId,
  key: MetadataKey,
  value: string,
): Promise<string> {
  await execQuery(
    owner,
    sql`INSERT INTO tiny_graph_metadata (key, value) VALUES (${key}, ${value}) ON CONFLICT(key) DO NOTHING`,
  );
  return (await getTinyGraphMetadataValue(owner, key))!;
}
