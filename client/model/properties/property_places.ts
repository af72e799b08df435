import { FieldLocation } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ZibObject } from "../zib/zib_object.ts";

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
