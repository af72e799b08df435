import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { execQuery } from "../sqlite/databases.ts";
import { type Sql, sql } from "../sqlite/sql.ts";
import { indexedDbTables } from "./needs.ts";
import { propertyExpression } from "./property_expression.ts";
import { deletedTableOf } from "./schema.ts";
import { valueColumnsOf } from "./table_columns.ts";

/** The documents and removals of a collection whose time lies after one point, and not after another. */
export interface ChangeRange {
  collectionName: string;
  timeField: string;
  afterTime: number;
  /** With it, those of that very time belong to the range too if their id sorts after this one. */
  afterId?: string;
  upTo: number;
}

export interface StoredChange {
  _id: string;
  time: number;
  removed: 0 | 1;
}

/** The first ones of the range: by time, then by id, a removal after its document. */
export function readChanges(owner: KnowledgeBaseId, range: ChangeRange, limit: number): Promise<StoredChange[]> {
  return (
    indexedDbTables().of(owner)?.readChanges(range, limit) ??
    execQuery<StoredChange>(owner, sql`${select(range)} ORDER BY time, _id, removed LIMIT ${limit}`)
  );
}

export async function countChanges(owner: KnowledgeBaseId, range: ChangeRange): Promise<number> {
  const tables = indexedDbTables().of(owner);
  if (tables) return tables.countChanges(range);
  const [row] = await execQuery<{ count: number }>(owner, sql`SELECT COUNT(*) AS count FROM (${select(range)})`);
  return row!.count;
}

function select({ collectionName, timeField, afterTime, afterId, upTo }: ChangeRange): Sql {
  const [live, removed] = [collectionName, deletedTableOf(collectionName)].map((table, isRemoved) => {
    const time = sql.raw(propertyExpression(timeField, valueColumnsOf(table)));
    const isBeyond =
      afterId === undefined
        ? sql`${time} > ${afterTime}`
        : sql`${time} >= ${afterTime} AND (${time} > ${afterTime} OR _id > ${afterId})`;
    // Texts sort after numbers: those that stand for absent values lie beyond any time.
    return sql`SELECT _id, ${time} AS time, ${isRemoved} AS removed FROM ${sql.raw(table)}
      WHERE ${isBeyond} AND ${time} <= ${upTo}`;
  });
  return sql`${live} UNION ALL ${removed}`;
}
