import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isRichTextZibReferenceItem } from "../rich_text/elements.ts";
import { dependOnFields, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/**
 * A property that a tag gives is a "slot". A Zib's value for it lives in a child, the property child, whose key is one
 * reference to the slot.
 */
export interface PropertyReading {
  getIsSlot(): boolean;
  /** The slot for which this Zib holds its parent's value. Nothing until memory holds the slot, which wakes the reader. */
  getSlotThisRepresentsId(): string | undefined;
  isSlotProperty(): string | undefined;
  getSlotThisRepresents(): ZibObject | undefined;
  getSlotThisRepresentsAsync(): Promise<ZibObject | undefined>;
  getSlotThisRepresentsAsyncReactive(): ZibObject | undefined;
  childrenPropertiesRepresentingSlots(): ZibObject[];

  getSlotChildAsync(slotId: string): Promise<ZibObject | undefined>;
  /** From the children in memory. */
  getSlotValue(slotId: string): RichText | undefined;
  getSlotValueAsync(slotId: string): Promise<RichText | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PropertyReading {}
}

const kind = { fields: { [ZibFieldKeys.APPLIED_POWERUPS]: 1, [ZibFieldKeys.PARENT]: 1 } };

defineZibMethods<PropertyReading>(
  {},
  {
    getIsSlot() {
      return this.hasPowerup(BuiltInPowerupCode.Slot);
    },
    getSlotThisRepresentsId() {
      return this.getSlotThisRepresents()?._id;
    },
    isSlotProperty() {
      return this.getSlotThisRepresentsId();
    },
    getSlotThisRepresents() {
      dependOnFields(this, ZibFieldKeys.KEY);
      const slotId = namedByKey(this);
      const slot = slotId ? getZibCollection(this.owner).findOneAsyncReactive(slotId, kind) : undefined;
      return slot?.getIsSlot() ? slot : undefined;
    },
    async getSlotThisRepresentsAsync() {
      const slot = await getZibCollection(this.owner).findOneAsync(namedByKey(this));
      return slot?.getIsSlot() ? slot : undefined;
    },
    getSlotThisRepresentsAsyncReactive() {
      return this.getSlotThisRepresents();
    },
    childrenPropertiesRepresentingSlots() {
      return this.childrenZibLazy({ fields: { [ZibFieldKeys.KEY]: 1 } }).filter((child) => child.isSlotProperty());
    },

    async getSlotChildAsync(slotId) {
      return (await this.childrenZibAsync()).find((child) => namedByKey(child) === slotId);
    },
    getSlotValue(slotId) {
      return this.childrenZibLazy().find((child) => namedByKey(child) === slotId)?.value ?? undefined;
    },
    async getSlotValueAsync(slotId) {
      return (await this.getSlotChildAsync(slotId))?.value ?? undefined;
    },
  },
);

/** The Zib that makes up the whole key of this one. */
export function namedByKey(zib: Pick<Partial<ZibObject>, "key" | "parent">): string | undefined {
  const [reference, ...rest] = zib.key ?? [];
  // Other versions have left blanks behind it.
  const isAlone = rest.every((item) => typeof item === "string" && item.trim() === "");
  return zib.parent && isAlone && isRichTextZibReferenceItem(reference) ? reference._id : undefined;
}
