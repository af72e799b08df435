import { type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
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

export function encodeDocument(document: StoredDocument): string {
  return JSON.stringify(document);
}

export function encodeField(value: unknown): string {
  if (Number.isSafeInteger(value)) return String(value);
  return JSON.stringify(value === undefined ? UNDEFINED_MARKER : value);
}
