import { keyAfter, keysForOrder } from "#client/model/order_keys.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import { PortalHiddenState } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";

const { PORTAL_DIRECTLY_INCLUDED_ZIB: INCLUDED, PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE: STATE } = ZibFieldKeys;
const { ROOT_INCLUDED_IN_FLAT_LIST } = PortalHiddenState;

type StoredPortal = Pick<ZibDocument, typeof INCLUDED | typeof STATE>;

export interface RowOptions {
  /** The rows stand in this order. Otherwise each stays where it is, and new ones come at the end. */
  isSorted?: boolean;
  /** Nothing may go or move for now. */
  areHeld?: boolean;
  /** Rows that go will come back when the filter is taken away: their places wait for them. */
  keepsPlaces?: boolean;
  /** By id: where rows stood whose notes were removed. They may come back by undo. */
  formerPlaces?: ReadonlyMap<string, string>;
}

/**
 * What to write so that a search portal lists exactly these notes, and nothing when it does already. A row that goes leaves
 * nothing behind: a list of what is due today would otherwise grow with each day.
 */
export function changesForRows(portal: StoredPortal, rowIds: readonly string[], options: RowOptions = {}): ChangeSet {
  const included = portal[INCLUDED] ?? {};
  const states = portal[STATE] ?? {};
  const rows = new Set(rowIds);
  const changes: ChangeSet = {};
  const isRow = (id: string) => !!included[id]?.d;
  const keyOf = (id: string) => (typeof included[id]?.d === "string" ? included[id].d : "a0");
  if (!options.areHeld) {
    for (const id of Object.keys(included)) {
      if (rows.has(id)) continue;
      if (!options.keepsPlaces || (!isRow(id) && !included[id]?.w)) changes[fieldPath(INCLUDED, id)] = undefined;
      else if (isRow(id)) {
        changes[fieldPath(INCLUDED, id, "d")] = false;
        changes[fieldPath(INCLUDED, id, "w")] = keyOf(id);
      }
    }
    // Lines below the rows have states of their own, which the user has given them.
    const isOfRow = (id: string) => !states[id]?.h || states[id].h === ROOT_INCLUDED_IN_FLAT_LIST;
    for (const id of Object.keys(states)) if (!rows.has(id) && isOfRow(id)) changes[fieldPath(STATE, id)] = undefined;
  }
  const keys = Object.keys(included).flatMap((id) => (isRow(id) ? keyOf(id) : (included[id]?.w ?? [])));
  const lastKey = keys.sort().at(-1) ?? "a0";
  // Rows that share a key stay in the order in which they came.
  const keyOfNew = lastKey > "a0" ? keyAfter(lastKey) : "a0";
  const placeOf = (id: string) => included[id]?.w ?? options.formerPlaces?.get(id) ?? keyOfNew;
  for (const id of rows) {
    if (!isRow(id)) changes[fieldPath(INCLUDED, id, "d")] = placeOf(id);
    if (included[id]?.w) changes[fieldPath(INCLUDED, id, "w")] = undefined;
    if (states[id]?.h !== ROOT_INCLUDED_IN_FLAT_LIST) changes[fieldPath(STATE, id, "h")] = ROOT_INCLUDED_IN_FLAT_LIST;
  }
  if (!options.isSorted || options.areHeld) return changes;
  const siblings = [...rows].map((id) => ({ i: id, f: isRow(id) ? keyOf(id) : placeOf(id) }));
  for (const [id, key] of keysForOrder(siblings)) changes[fieldPath(INCLUDED, id, "d")] = key;
  return changes;
}
