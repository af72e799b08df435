import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { defineZibMethods } from "../zib/zib_object.ts";

export interface ExtraDrawingInfo {
  pagesInfo: unknown[];
  [field: string]: unknown;
}

/**
 * The items of a canvas. They lie on the document itself and on children made for them, its holders, at most a hundred on
 * each. An item in the trash keeps its place with `deletedAt`, and an emptied place stays as null: other devices only learn
 * of what is written.
 */
export interface DrawingItems {
  /** Of this holder alone, the trash too. */
  getDirectlyStoredDrawingItems(): DrawingItem[];
  getNumDirectlyStoredDrawingItems(): number;

  getExtraDrawingInfo(): ExtraDrawingInfo;
  isDrawing(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends DrawingItems {}
}

const { DRAWING, EXTRA_DRAWING_INFO } = ZibFieldKeys;
const { HandwrittenDocument, UploadedFile } = BuiltInPowerupCode;

defineZibMethods<DrawingItems>(
  {},
  {
    getDirectlyStoredDrawingItems() {
      return Object.values(this[DRAWING] ?? {}).flatMap((entry) => itemOf(entry) ?? []);
    },
    getNumDirectlyStoredDrawingItems() {
      return this.getDirectlyStoredDrawingItems().length;
    },

    getExtraDrawingInfo() {
      dependOnFields(this, EXTRA_DRAWING_INFO);
      return (this[EXTRA_DRAWING_INFO] as ExtraDrawingInfo | undefined) ?? { pagesInfo: [] };
    },
    isDrawing() {
      return this.hasPowerup(HandwrittenDocument) && !this.hasPowerup(UploadedFile);
    },
  },
);

/** With the time of its last change, which older items have only at their place. */
export function itemOf(entry: { i: DrawingItem | null; ",u"?: number } | undefined): DrawingItem | undefined {
  return entry?.i ? { ...entry.i, updatedAt: entry.i.updatedAt ?? entry[",u"] ?? entry.i.createdAt } : undefined;
}
