import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { indexedDbTables } from "../../local_store/needs.ts";
import { stretchesOf } from "../../local_store/table_stretches.ts";
import { execQuery, readAside } from "../../sqlite/databases.ts";
import type { ClientCollection } from "../client_collection.ts";
import { type NumberedRow, query } from "./numbered_rows.ts";

/** In a few parts, which arrive one after the other. Of each, two texts travel: rows would take many times as long. */
export async function readAllNumberIds({ owner, collectionName }: ClientCollection): Promise<Promise<NumberedRow[]>[]> {
  const tables = indexedDbTables().of(owner);
  if (tables) return [tables.readNumberIds(collectionName, 0)];
  const text = `SELECT json_group_array(_id) AS ids, json_group_array(${X_NUMBER_ID}) AS numbers FROM ${collectionName} WHERE rowid > ? AND rowid <= ?`;
  const read = async ({ after, end }: { after: number; end: number }) => {
    const [row] = await readAside<{ ids: string; numbers: string }>(owner, query(text, after, end));
    const numbers: number[] = JSON.parse(row!.numbers);
    return (JSON.parse(row!.ids) as string[]).map((_id, index) => ({ _id, [X_NUMBER_ID]: numbers[index]! }));
  };
  const stretches = await stretchesOf(collectionName, (statement) => execQuery(owner, statement));
  return stretches.map((stretch) => {
    const rows = read(stretch);
    // It fails in its turn, not before.
    rows.catch(() => {});
    return rows;
  });
}
