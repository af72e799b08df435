import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { clozeIdsOfZib } from "../payloads/cover_clozes.ts";
import type { ZibObject } from "../zib/zib_object.ts";

const { DISABLED_CLOZE_IDS } = ZibFieldKeys;

/**
 * For a line whose cards are switched on again. Practice has switched off each of its clozes as well. Where only some are off,
 * somebody chose them.
 */
export function clozesBackOn(zib: ZibObject): ChangeSet {
  const off = zib[DISABLED_CLOZE_IDS] ?? [];
  const areAllOff = off.length > 0 && clozeIdsOfZib(zib).every((id) => off.includes(id));
  return areAllOff ? { [DISABLED_CLOZE_IDS]: [] } : {};
}
