import type { DrawingItem } from "#client/records/drawing_item.ts";
import { isRecord } from "#client/runtime/values/records.ts";

const isErased = (value: unknown): boolean =>
  isRecord(value) && !!((value as unknown as DrawingItem).deletedAt || value.i === null || isErased(value.i));

/**
 * Erased items lie in the trash of their canvas for weeks, and are nobody else's business. The canvas may be the note's own, or stand
 * within a text or on a picture.
 */
export function withoutErasedItems<T>(value: T): T {
  if (Array.isArray(value)) return value.filter((entry) => !isErased(entry)).map(withoutErasedItems) as T;
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).filter(([, entry]) => !isErased(entry));
  // The points of strokes are shared: a full canvas has megabytes of them.
  return Object.fromEntries(entries.map(([key, entry]) => [key, key === "p" ? entry : withoutErasedItems(entry)])) as T;
}
