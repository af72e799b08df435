import type { KnowledgeBaseId } from "../../ids/knowledge_base_id.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { missingIdsTableOf } from "../../local_store/schema.ts";
import { execQuery } from "../../sqlite/databases.ts";
import { sql } from "../../sqlite/sql.ts";

/** Finds in the local store what the id map of a window does not know. */
export interface IdLookup {
  /** One entry for each number, in order. */
  stringIds(numberIds: number[]): Promise<(string | undefined)[]>;
  numberIds(stringIds: string[]): Promise<(number | undefined)[]>;
  /** The documents that others name and that are not here. */
  missingIds(): Promise<IdPair[]>;
}

export interface IdPair {
  _id: string;
  x: number;
}

/** For knowledge bases that live in memory: what the id map does not know does not exist. */
export const nothingStored: IdLookup = {
  stringIds: async (numberIds) => numberIds.map(() => undefined),
  numberIds: async (stringIds) => stringIds.map(() => undefined),
  missingIds: async () => [],
};

/** SQLite takes 999 values in a statement. */
const IDS_IN_STATEMENT = 900;

export function storedIds(owner: KnowledgeBaseId, collectionName: string): IdLookup {
  return indexedDbTables().of(owner)?.idLookup(collectionName) ?? idsInSqlite(owner, collectionName);
}

function idsInSqlite(owner: KnowledgeBaseId, collectionName: string): IdLookup {
  const table = sql.raw(collectionName);
  const read = async <T>(column: "_id" | "x", ids: T[]): Promise<IdPair[]> => {
    const pairs: IdPair[] = [];
    for (let start = 0; start < ids.length; start += IDS_IN_STATEMENT) {
      const chunk = sql.join(ids.slice(start, start + IDS_IN_STATEMENT) as (string | number)[]);
      pairs.push(
        ...(await execQuery<IdPair>(owner, sql`SELECT _id, x FROM ${table} WHERE ${sql.raw(column)} IN (${chunk})`)),
      );
    }
    return pairs;
  };
  return {
    async stringIds(numberIds) {
      const found = new Map((await read("x", [...new Set(numberIds)])).map((pair) => [pair.x, pair._id]));
      return numberIds.map((id) => found.get(id));
    },
    async numberIds(stringIds) {
      const found = new Map((await read("_id", [...new Set(stringIds)])).map((pair) => [pair._id, pair.x]));
      return stringIds.map((id) => found.get(id) || undefined);
    },
    missingIds: () => execQuery<IdPair>(owner, sql`SELECT _id, x FROM ${sql.raw(missingIdsTableOf(collectionName))}`),
  };
}
