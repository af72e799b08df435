/*
 * Answers whether the selected lines can go one level deeper or come out one level, judged by how
 * the outline on which it is called shows them. Both answers depend on the topmost selected line,
 * which inSiblingOrder finds, and neither writes anything. outdentZib asks canOutdentZib before it
 * moves lines, and the moves use the same sorting.
 */
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { SearchPortalViewType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Whether lines can change their level. Called on the root of the outline, as the moves are. */
export interface OutlineLevels {
  canIndentZib(zibIds: readonly string[]): boolean;
  canOutdentZib(zibIds: readonly string[]): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends OutlineLevels {}
}

const { PDFPageNumber, SingleColumn } = BuiltInPowerupCode;

defineZibMethods<OutlineLevels>(
  {},
  {
    canIndentZib(zibIds) {
      const [first] = inSiblingOrder(getZibCollection(this.owner).findMany([...zibIds]));
      if (!first) return false;
      const view = first.portalContext(this._id);
      // The first visible line has position 0, so the index is -1, nothing is found and it cannot
      // be indented.
      const above = view.visibleSiblingZib()[view.positionAmongstVisibleSiblings() - 1];
      if (!above || above.type === ZibType.PORTAL) return false;
      return above.isSourceHighlight() || !above.portalContext(this._id).renderAsNoBullet();
    },

    canOutdentZib(zibIds) {
      const [first] = inSiblingOrder(getZibCollection(this.owner).findMany([...zibIds]));
      const parent = first?.parentZib();
      // A child of the root would land outside this outline.
      if (!parent || parent._id === this._id) return false;
      if (parent.hasPowerup(PDFPageNumber) || parent.hasPowerup(SingleColumn)) return false;
      if (first!.portalContext(this._id).isRowInTableOrFlatList()) return false;
      const isTable = this[ZibFieldKeys.VIEW_TYPE] === SearchPortalViewType.TABLE;
      return !isTable || !parent.portalContext(this._id).isRowInTableOrFlatList();
    },
  },
);

/** Selections can be made upwards. */
export function inSiblingOrder(zibs: readonly ZibObject[]): ZibObject[] {
  // Only the two ends are compared, so the lines must come in sibling order or its exact reverse:
  // keys a2, a1, a0 are turned round. An empty list stays empty.
  const keyOf = (zib: ZibObject | undefined) => zib?.getDirectFractionalIndex() ?? "";
  return keyOf(zibs[0]) > keyOf(zibs.at(-1)) ? zibs.toReversed() : [...zibs];
}
