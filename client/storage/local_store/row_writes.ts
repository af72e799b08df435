import { captureException } from "#client/diagnostics/error_reporter.ts";
import {
  O_LAST_LOCAL_TIME_NOT_FIRST_SYNC,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
  type StoredDocument,
  U_LAST_UPDATE_TIME,
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
} from "#client/records/document_fields.ts";
import type { IQuery, SqlValue } from "#libs/shared/sqlite_wire.ts";
import { isPlainFieldName, jsonPath, tableIdentifier } from "./property_expression.ts";
import { encodeDocument, encodeField } from "./stored_row.ts";
import { type ValueColumn, valueColumnsOf } from "./table_columns.ts";

interface FieldUpdate {
  /** Empty when the fields cannot be written one by one. */
  text: string;
  columns: ValueColumn[];
}

/** Makes the statements that write the rows of one table. */
export class RowWrites {
  private readonly table: string;
  private readonly columns: ValueColumn[];
  private readonly insertText: string;
  private readonly replaceText: string;
  /** By list of changed fields. Documents that share a list share a text, which the database prepares once. */
  private readonly updates = new WeakMap<string[], FieldUpdate>();

  constructor(table: string) {
    this.table = tableIdentifier(table);
    this.columns = valueColumnsOf(table);
    const names = [...this.columns.map(({ name }) => name), "doc"];
    const places = ["_id", ...names].map(() => "?");
    this.insertText = `INSERT INTO ${table} (_id, ${names.join(", ")}) VALUES (${places.join(", ")}) ON CONFLICT(_id) DO `;
    this.replaceText = `${this.insertText}UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(", ")}`;
  }

  putWhole(document: StoredDocument): IQuery {
    return { text: this.replaceText, values: this.valuesOf(document) };
  }

  insertIfAbsent(document: StoredDocument): IQuery {
    return { text: `${this.insertText}NOTHING`, values: this.valuesOf(document) };
  }

  /** Writes only the changed fields of documents that have some listed, and the others whole. */
  putAll(documents: StoredDocument[], changedFields: (string[] | undefined)[] = []): IQuery[] {
    const queriesByText = new Map<string, IQuery[]>();
    for (const [index, document] of documents.entries()) {
      const fields = changedFields[index];
      const query = storableOnly(this.table, document, () =>
        fields ? this.updateFields(document, fields) : this.putWhole(document),
      );
      if (!query) continue;
      const others = queriesByText.get(query.text);
      if (others) others.push(query);
      else queriesByText.set(query.text, [query]);
    }
    return [...queriesByText.values()].flat();
  }

  deleteAll(ids: string[]): IQuery {
    return {
      text: `DELETE FROM ${this.table} WHERE _id IN (SELECT value FROM json_each(?))`,
      values: [JSON.stringify(ids)],
    };
  }

  private updateFields(document: StoredDocument, fields: string[]): IQuery {
    let update = this.updates.get(fields);
    if (!update) {
      update = this.makeUpdate(fields);
      this.updates.set(fields, update);
    }
    if (!update.text) return this.putWhole(document);
    const values: SqlValue[] = [];
    for (const column of update.columns) values.push(column.valueOf(document));
    for (const field of fields) values.push(isNumberField(field) ? document[field] : encodeField(document[field]));
    values.push(document._id);
    return { text: update.text, values };
  }

  private makeUpdate(fields: string[]): FieldUpdate {
    // A name that cannot stand in SQL is rare enough to write the whole document for it.
    if (!fields.every(isPlainFieldName)) return { text: "", columns: [] };
    // A column that is set costs an update of its index, even when its value stays the same.
    const columns = this.columns.filter(({ field }) => fields.includes(field));
    const changes = fields.map((field) => `${jsonPath(field)}, ${isNumberField(field) ? "?" : "json(?)"}`).join(", ");
    const sets = [...columns.map(({ name }) => `${name} = ?`), `doc = json_set(doc, ${changes})`].join(", ");
    return { columns, text: `UPDATE ${this.table} SET ${sets} WHERE _id = ?` };
  }

  private valuesOf(document: StoredDocument): SqlValue[] {
    const values = this.columns.map((column) => column.valueOf(document));
    return [document._id, ...values, encodeDocument(document)];
  }
}

/** Nothing for a document that has no JSON form, as plugins could make one: it must not keep all others from disk. */
export function storableOnly<T>(table: string, { _id }: StoredDocument, encode: () => T): T | undefined {
  try {
    return encode();
  } catch (cause) {
    captureException(new Error(`A document of ${table} cannot be stored: ${_id}`, { cause }));
    return undefined;
  }
}

/** Most writes change several of these, and a number need not be parsed. */
const numberFields = new Set<string>([
  X_NUMBER_ID,
  Y_LAST_LOCAL_TIME,
  O_LAST_LOCAL_TIME_NOT_FIRST_SYNC,
  U_LAST_UPDATE_TIME,
  P_LOCAL_EDIT_NEED_TO_SEND_TO_SERVER,
]);

function isNumberField(field: string): boolean {
  return numberFields.has(field);
}
