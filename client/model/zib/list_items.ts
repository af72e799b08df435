import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { defineZibMethods, type ZibObject } from "./zib_object.ts";

/** Lines that stand in a list. `listMarkerPrefix` writes what stands in front of them. */
export interface ListItems {
  getIsListItem(): boolean;
  /** List items are, and so are the options of a multiple-choice card. A divider ends the list. */
  isNumbered(): boolean;
}

declare module "./zib_object.ts" {
  interface ZibObject extends ListItems {}
}

const { Divider, List, MultiLineCard, MultipleChoice } = BuiltInPowerupCode;

defineZibMethods<ListItems>(
  {},
  {
    getIsListItem() {
      return this.hasPowerup(List);
    },
    isNumbered() {
      const isOption = this.hasPowerup(MultiLineCard) && !!this.parentZib()?.hasPowerup(MultipleChoice);
      return (isOption || this.getIsListItem()) && !this.hasPowerup(Divider);
    },
  },
);

/** 1 for the items of a list that is in no other one, 0 for other lines. Reactive. */
export function listItemDepth(zib: ZibObject): number {
  const path = zib.getAncestors();
  return path.length - 1 - path.findLastIndex((each) => !each.isNumbered());
}

/** The numbers of the numbered ones among the siblings, by their ids. Any other line begins a new list. */
export function listItemPositions(siblings: readonly ZibObject[]): Map<string, number> {
  const positions = new Map<string, number>();
  let position = 0;
  for (const zib of siblings) {
    position = zib.isNumbered() ? position + 1 : 0;
    if (position > 0) positions.set(zib._id, position);
  }
  return positions;
}
