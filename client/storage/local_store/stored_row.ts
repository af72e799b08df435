import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { isDeeperThan } from "#client/runtime/values/records.ts";
import type { SqlRow } from "#libs/shared/sqlite_wire.ts";

/** JSON has no absent value. This text stands for one that replaces another value in a row. */
const UNDEFINED_MARKER = "__UNDEFINED__";

export function decodeStoredRow({ doc, x }: SqlRow): StoredDocument {
  const text = doc as string;
  const document = JSON.parse(text) as StoredDocument;
  if (mayHoldUndefined(text)) restoreUndefined(document);
  if (x) document[X_NUMBER_ID] = x;
  return document;
}

export function mayHoldUndefined(text: string): boolean {
  return text.includes(UNDEFINED_MARKER);
}

export function restoreUndefined(document: StoredDocument): void {
  for (const [field, value] of Object.entries(document)) if (value === UNDEFINED_MARKER) document[field] = undefined;
}

/** SQLite reads up to 1,000. Of a row with more it says so only later, to each statement that looks into its table. */
const MOST_LEVELS = 900;

/** Fails where nobody could read it again. */
export function encodeDocument(document: unknown): string {
  const text = JSON.stringify(document);
  // Each level takes two letters at least.
  if (text.length > 2 * MOST_LEVELS && isDeeperThan(MOST_LEVELS, document)) throw new Error("It has too many levels");
  return text;
}

export function encodeField(value: unknown): string {
  if (Number.isSafeInteger(value)) return String(value);
  return encodeDocument(value === undefined ? UNDEFINED_MARKER : value);
}
