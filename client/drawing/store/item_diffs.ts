import { dequal } from "dequal/lite";
import type { DrawingItem } from "../items/drawing_item.ts";

type Fields = Record<string, unknown>;

/** One change of one item, in the form in which undo keeps it. */
export type DrawingItemDiff =
  | { type: "add"; item: DrawingItem }
  | { type: "delete"; item: DrawingItem }
  | { type: "update"; itemId: string; changes: { before: Fields; after: Fields } };

export const idOfDiff = (diff: DrawingItemDiff): string => (diff.type === "update" ? diff.itemId : diff.item._id);

/** What leads from one record to the other and back. A field that one side lacks stands there as undefined. */
export function diffItems(before: DrawingItem, after: DrawingItem): DrawingItemDiff | undefined {
  const changes: { before: Fields; after: Fields } = { before: {}, after: {} };
  for (const field of new Set([...Object.keys(before), ...Object.keys(after)])) {
    const [old, now] = [(before as unknown as Fields)[field], (after as unknown as Fields)[field]];
    // The time of a change is that of its undoing too.
    if (field === "updatedAt" || old === now || dequal(old, now)) continue;
    changes.before[field] = old;
    changes.after[field] = now;
  }
  return Object.keys(changes.after).length > 0 ? { type: "update", itemId: after._id, changes } : undefined;
}

/** The diffs that undo these. */
export function reverseDiffs(diffs: readonly DrawingItemDiff[]): DrawingItemDiff[] {
  return diffs.toReversed().map((diff) => {
    if (diff.type === "add") return { type: "delete", item: diff.item };
    if (diff.type === "delete") return { type: "add", item: diff.item };
    return { ...diff, changes: { before: diff.changes.after, after: diff.changes.before } };
  });
}
