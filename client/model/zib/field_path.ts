import type { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { escapeDottedKey } from "#client/storage/documents/nested_fields.ts";

type StoredKey = (typeof ZibFieldKeys)[keyof typeof ZibFieldKeys];

/**
 * The path of one entry of a map field, or of one value in it, as change sets name it. Build paths only with this: the
 * names of entries come from imports and plugins too, and a dot in one would lead elsewhere.
 */
export function fieldPath(field: StoredKey, entry: string, name?: string): string {
  const path = `${field}.${escapeDottedKey(entry)}`;
  return name === undefined ? path : `${path}.${name}`;
}
