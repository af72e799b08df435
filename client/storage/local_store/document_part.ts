import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import type { IQuery, SqlRow } from "#libs/shared/sqlite_wire.ts";
import { jsonPath } from "./property_expression.ts";
import { mayHoldUndefined, restoreUndefined } from "./stored_row.ts";
import { stretchesOf } from "./table_stretches.ts";

/** With more, the documents outlive the first cleanings of memory, each of which copies them. */
const ROWS_PER_PAGE = 500;
const ANY_TEXT = ["text"];

/** What somebody needs of documents who reads all of them: the less of each travels, the sooner they are there. */
export interface DocumentPart {
  /** No other fields than these, and `_id`. */
  only?: readonly string[];
  /** Everything but these. */
  without?: readonly string[];
  /** Rich texts that may come as any other plain one where they are plain. */
  plainTexts?: readonly string[];
  /** A list of records that may come with its last one alone, where that one has one of the numbers in a field. */
  shortened?: { list: string; field: string; numbers: readonly number[] };
}

/** A page is one text: rows of their own would take longer than what stands in them. */
export async function* readPartsOfRows(
  table: string,
  query: (query: IQuery) => Promise<SqlRow[]>,
  part: DocumentPart,
): AsyncGenerator<StoredDocument[]> {
  const number = `CASE typeof(${X_NUMBER_ID}) WHEN 'integer' THEN ${X_NUMBER_ID} ELSE 0 END`;
  const text = `SELECT max(place) AS last, '[' || group_concat(${number} || ',' || ${partExpression(part)}) || ']' AS parts
    FROM (SELECT rowid AS place, ${X_NUMBER_ID}, doc FROM ${table} WHERE rowid > ? AND rowid <= ? ORDER BY rowid LIMIT ${ROWS_PER_PAGE})`;
  const readAhead = (after: number, end: number) => {
    const next = query({ text, values: [after, end] });
    // It fails in its turn, not before.
    next.catch(() => {});
    return { next, end };
  };
  const readers = (await stretchesOf(table, query)).map(({ after, end }) => readAhead(after, end));
  for (let reader = readers.shift(); reader; reader = readers.shift()) {
    const [{ last, parts }] = (await reader.next) as [{ last: number | null; parts: string }];
    if (last === null) continue;
    readers.push(readAhead(last, reader.end));
    yield toDocuments(parts, part);
  }
}

/** From the numbers and parts of the documents in turns. */
function toDocuments(text: string, part: DocumentPart): StoredDocument[] {
  const parts: any[] = JSON.parse(text);
  const hasUndefined = mayHoldUndefined(text);
  const documents: StoredDocument[] = [];
  for (let index = 0; index < parts.length; index += 2) {
    const document = toDocument(parts[index + 1], part);
    if (hasUndefined) restoreUndefined(document);
    document[X_NUMBER_ID] = parts[index];
    documents.push(document);
  }
  return documents;
}

/** As an array in JSON: either the fields in order, with null for those that are absent, or one document. */
function partExpression({ only, without = [], plainTexts = [], shortened }: DocumentPart): string {
  if (only) {
    const fields = `json_extract(doc, ${[...only, "_id"].map(jsonPath).join(", ")})`;
    return shortened ? `'[' || ${fields} || ',' || ${shortenedList(shortened)} || ']'` : `'[' || ${fields} || ']'`;
  }
  const paths = [
    ...without.map(jsonPath),
    ...plainTexts.map((field) => `iif(${isPlain(field)}, ${jsonPath(field)}, '$.""')`),
  ];
  const rest = paths.length === 0 ? "doc" : `json_remove(doc, ${paths.join(", ")})`;
  return `'[' || ${[rest, ...plainTexts.map(isPlain)].join(" || ',' || ")} || ']'`;
}

/** Whether it is one text with a letter or digit, without any format. */
function isPlain(field: string): string {
  const path = jsonPath(field).slice(1, -1);
  const isOneText = `json_type(doc, '${path}[0]') IS 'text' AND json_type(doc, '${path}[1]') IS NULL`;
  return `(${isOneText} AND doc ->> '${path}[0]' GLOB '*[a-zA-Z0-9]*')`;
}

function toDocument([value, ...rest]: any[], { only, plainTexts = [], shortened }: DocumentPart): StoredDocument {
  if (!only) {
    for (const [index, field] of plainTexts.entries()) if (rest[index]) value[field] = ANY_TEXT;
    return value;
  }
  const [list] = rest;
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
