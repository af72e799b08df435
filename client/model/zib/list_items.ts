import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { defineZibMethods } from "./zib_object.ts";

/** Lines that stand in a list. `listMarkerText` writes what stands in front of them. */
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
