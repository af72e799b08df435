import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichTextItem } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isBuiltInPowerupCode, powerupDontAllowMergingInstances } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { duplicateKeyStringFor } from "../zib/derived_fields.ts";
import { dependOnFields, findZibsByFieldInMemory } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** What a line's badge says. `duplicates.ts` finds them all. */
export interface KnownDuplicates {
  /** From memory; what a view shows is there. */
  hasSiblingZibsWithMatchingKey(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends KnownDuplicates {}
}

const { DUPLICATE_KEY_STRING, KEY } = ZibFieldKeys;
const { Calendar, Todo } = BuiltInPowerupCode;
/** The same is bought, paid or taught again on another day. */
const momentSlots = [
  ...(["DueDate", "DueTime", "StartDate", "StartTime"] as const).map((name) => [Todo, PowerupSlotCodes.Todo[name]]),
  ...(["StartDate", "StartTime"] as const).map((name) => [Calendar, PowerupSlotCodes.Calendar[name]]),
] as [string, string][];

defineZibMethods<KnownDuplicates>(
  {},
  {
    hasSiblingZibsWithMatchingKey() {
      dependOnFields(this, DUPLICATE_KEY_STRING, KEY);
      const text = this[DUPLICATE_KEY_STRING];
      if (!text || RichTextStore.empty(this.key) || isUnmergeableByTags(this)) return false;
      const sameName = findZibsByFieldInMemory(this.owner, DUPLICATE_KEY_STRING, text);
      return sameName.length > 1 && sameName.some(isTwinOf(this));
    },
  },
);

/**
 * Whether others of the same stored name can become one with the Zib. Such names tell too little: older ones know pictures by their
 * titles alone, and none knows what is drawn on a picture, or the day of a to-do.
 */
export function isTwinOf(zib: ZibObject): (other: ZibObject) => boolean {
  const own = differencesOf(zib);
  // What stands for a kind of notes is none of the user's, whoever else has its name.
  const isOfUser = (each: ZibObject) => !each.isBuiltInPowerup();
  return (other) => other._id !== zib._id && isOfUser(zib) && isOfUser(other) && differencesOf(other) === own;
}

function differencesOf(zib: ZibObject): string {
  const name = duplicateKeyStringFor(zib.key, undefined)?.toLowerCase();
  const moment = momentSlots.map(([code, slot]) => zib.getPowerupProperty(code, slot) || "");
  return JSON.stringify([name, moment, zib.key?.flatMap(drawnOn)]);
}

/** The strokes and covers of a picture. Most strokes lie on Zibs: they are told by the ids of those. */
export function drawnOn(item: RichTextItem): unknown[] {
  const zibIds = RichTextStore.getZibIdsFromRichText([item]);
  if (RichTextStore.isRichTextDrawingItem(item))
    return [...zibIds, ...(item.drawing?.items ?? []), ...(item.state?.items ?? [])];
  if (!RichTextStore.isRichTextImageItem(item)) return [];
  return [...zibIds, ...(item.blocks ?? []), ...(item.drawing?.items ?? []), ...(item.drawingData?.items ?? [])];
}

/** Kinds of Zibs whose instances stand for something that cannot be two in one, such as a file or a canvas. */
export function isUnmergeableByTags(zib: ZibObject): boolean {
  const codes = [...zib.getAppliedPowerupCodes(), ...codesOfTags(zib)];
  return codes.some((code) => powerupDontAllowMergingInstances(code));
}

function codesOfTags(zib: ZibObject): string[] {
  const codes = zib.typeParentZib().flatMap((tag) => tag[ZibFieldKeys.REPRESENTS_POWERUP] || []);
  return codes.filter((code) => !isBuiltInPowerupCode(code));
}
