import type { StoredDocument } from "#client/records/document_fields.ts";
import { jsonPath } from "./property_expression.ts";

/** What somebody needs of documents who reads all of them: the less of each travels, the sooner they are there. */
export interface DocumentPart {
  /** No other fields than these, and `_id`. */
  only?: readonly string[];
  /** Everything but these. */
  without?: readonly string[];
  /** A list of records that may come with its last one alone, where that one has one of the numbers in a field. */
  shortened?: { list: string; field: string; numbers: readonly number[] };
}

/** As an array in JSON: either the fields in order, with null for those that are absent, or one document. */
export function partExpression({ only, without = [], shortened }: DocumentPart): string {
  if (only) {
    const fields = `json_extract(doc, ${[...only, "_id"].map(jsonPath).join(", ")})`;
    return shortened ? `'[' || ${fields} || ',' || ${shortenedList(shortened)} || ']'` : `'[' || ${fields} || ']'`;
  }
  return `'[' || ${without.length === 0 ? "doc" : `json_remove(doc, ${without.map(jsonPath).join(", ")})`} || ']'`;
}

export function partToDocument([value, list]: any[], { only, shortened }: DocumentPart): StoredDocument {
  if (!only) return value;
  const document = { _id: value[only.length] } as StoredDocument;
  for (let index = 0; index < only.length; index++) {
    if (value[index] !== null) document[only[index]!] = value[index];
  }
  if (list) document[shortened!.list] = list;
  return document;
}

function shortenedList({ list, field, numbers }: NonNullable<DocumentPart["shortened"]>): string {
  const path = jsonPath(list).slice(1, -1);
  const last = `doc -> '${path}[#-1]'`;
  const isEnough = `doc ->> '${path}[#-1].${field}' IN (${numbers.join(", ")})`;
  return `CASE WHEN ${isEnough} THEN '[' || (${last}) || ']' ELSE ifnull(doc -> '${path}', 'null') END`;
}
