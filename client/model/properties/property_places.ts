import { FieldLocation } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { namedByKey } from "./property_reading.ts";

/** A property without a place of its own is a line below its note. */
export function placeOfProperty(slot: ZibObject): FieldLocation {
  const place = slot[ZibFieldKeys.FIELD_LOCATION];
  return !place || place === FieldLocation.INLINE ? FieldLocation.BELOW : place;
}

/** Whether an outline lists the line below its note. Values of some properties stand beside the note, or in tables alone. */
export function isListedBelow(line: ZibObject, isOnPageOfNote: boolean): boolean {
  const slot = line.getSlotThisRepresents();
  const place = slot && placeOfProperty(slot);
  if (place === FieldLocation.ONLY_IN_TABLE) return false;
  // Nothing stands beside the title of a page.
  return isOnPageOfNote || (place !== FieldLocation.ONLY_DOCUMENT && place !== FieldLocation.RIGHT);
}

/** Whether a line among others doesn't show this value of its own: it stands in tables, or on the page of its note. */
export function isUnseenValue(value: ZibObject): boolean {
  const slot = value.getSlotThisRepresents();
  const place = slot && placeOfProperty(slot);
  return place === FieldLocation.ONLY_IN_TABLE || place === FieldLocation.ONLY_DOCUMENT;
}

/**
 * Where a new value comes among the lines of its note: behind those of the properties that stand before this one below the tag, else
 * first. Whatever is filled in first, and however much is written below the note, the values stand in one order.
 */
export async function indexOfNewValue(note: ZibObject, slotId: string): Promise<number> {
  const slot = await getZibCollection(note.owner).findOneAsync(slotId);
  const slots = (await (await slot?.parentZibAsync())?.slotsOfThisTagAsync()) ?? [];
  const placeOf = (each: ZibObject) => each.positionAmongSiblings() ?? 0;
  const before = slots.filter((each) => each.parent === slot!.parent && placeOf(each) < placeOf(slot!));
  const ids = new Set(before.map(({ _id }) => _id));
  const lines = ids.size > 0 ? await note.childrenZibAsync() : [];
  return lines.findLastIndex((line) => ids.has(namedByKey(line) ?? "")) + 1;
}
