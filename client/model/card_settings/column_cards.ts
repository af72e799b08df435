/*
 * Carries a card direction from a property or tag to the Zibs that hold its values, and keeps the
 * list of columns shown along with a card. The direction is stored on the property or tag itself;
 * applying it reads that field, finds the instances and sets each one's direction. New instances
 * take the other way round and ask their tag, then its definition property. Extra columns are
 * stored as references in a powerup slot, one for each side, and are read back as ids without
 * duplicates.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType, type GenerateCards } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { setZibsInSlot, type ZibList } from "../powerups/zibs_in_slot.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

type Side = "front" | "back";

/** A property of a tag can make a card of each of its values, and properties can be shown with the cards of instances. */
export interface ColumnCards {
  /** `useTagInstances`: called on a tag, for the instances themselves. */
  setColumnGenerateCardsDirection(value: GenerateCards | undefined, useTagInstances?: boolean): Promise<void>;
  applyColumnDirectionToInstances(useTagInstances?: boolean): Promise<void>;
  /** Called on a new instance of the tag. */
  setCardDirectionFromTheTypeParent(tag: ZibObject | undefined): Promise<void>;

  getExtraSlotsOnCardRichText(side: Side): RichText;
  getExtraSlotsOnCardAsync(side: Side): Promise<ZibObject[]>;
  /** What is on the front already is left out on the back. */
  getExtraSlotsOnCardAsyncReactive(side: Side): ZibObject[];
  setExtraSlotsOnCard(side: Side, next: ZibList | ((current: ZibObject[]) => ZibList)): Promise<ZibList>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends ColumnCards {}
}

const { FIELD_TYPE, GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;
const { Slot, UsedAsTag } = BuiltInPowerupCode;
const { ExtraSlotsOnBackOfCard, ExtraSlotsOnFrontOfCard } = PowerupSlotCodes.Slot;
const slotOf = (side: Side) => (side === "front" ? ExtraSlotsOnFrontOfCard : ExtraSlotsOnBackOfCard);
/** Both have these slots: with a value of the first, a tag would become a property. */
const holderOf = (slotOrTag: ZibObject) => (slotOrTag.getIsSlot() ? Slot : UsedAsTag);

defineZibMethods<ColumnCards>(
  {
    write: ["setColumnGenerateCardsDirection", "applyColumnDirectionToInstances", "setExtraSlotsOnCard"],
  },
  {
    async setColumnGenerateCardsDirection(value, useTagInstances) {
      // Stored before it is applied, because applyColumnDirectionToInstances reads the field and
      // gets no value passed. An undefined value is applied too and takes the forward and backward
      // cards off the instances.
      await this.update({ [GENERATE_CARDS_FOR_COLUMN]: value });
      if (value) void recordUsage(Trackables.enableFlashcardsForProperty);
      await this.applyColumnDirectionToInstances(useTagInstances);
    },
    async applyColumnDirectionToInstances(useTagInstances = false) {
      // Rows are the instances of the tag, used for a tag itself and for a definition property.
      // For another property the instances are the Zibs that hold its values.
      const areRows = useTagInstances || this[FIELD_TYPE] === FieldType.DEFINITION;
      const tag = useTagInstances ? this : await tagOf(this);
      const instances = areRows ? ((await tag?.typeChildrenZibAsync()) ?? []) : await valuesOf(this);
      const direction = this[GENERATE_CARDS_FOR_COLUMN];
      await Promise.all(
        instances.map(async (instance) => {
          await instance.setCardDirectionFromGenerateCards(direction);
          if (areRows) return;
          // One child after another: setIsCardItem can turn the instance's value into a child, and
          // calls running side by side could each copy that value.
          for (const child of await instance.childrenZibAsync()) {
            // Lines that stand for a property themselves are no part of the answer.
            if (await child.getSlotThisRepresentsAsync()) continue;
            // Any direction makes the lines items, none takes the mark away. The lines keep their
            // order, as the move is turned off.
            await child.setIsCardItem(!!direction, { dontAllowMoveZib: true });
          }
        }),
      );
    },
    async setCardDirectionFromTheTypeParent(tag) {
      // The tag's own direction comes first, the definition is asked only without one. If neither
      // has any, the new instance is left untouched instead of being switched off.
      const direction = tag?.[GENERATE_CARDS_FOR_COLUMN] ?? (await directionOfDefinition(this, tag));
      if (direction) await this.setCardDirectionFromGenerateCards(direction);
    },

    getExtraSlotsOnCardRichText(side) {
      const value = this.getPowerupPropertyAsRichText(holderOf(this), slotOf(side)) ?? [];
      return value.filter(RichTextStore.isRichTextZibReferenceItem);
    },
    getExtraSlotsOnCardAsync(side) {
      return getZibCollection(this.owner).findManyAsync(extraSlotIds(this, side));
    },
    getExtraSlotsOnCardAsyncReactive(side) {
      // Front q and back p, q give p for the back. getExtraSlotsOnCardAsync does not do this and
      // returns each side in full.
      const onFront = side === "front" ? [] : extraSlotIds(this, "front");
      const ids = extraSlotIds(this, side).filter((id) => !onFront.includes(id));
      return getZibCollection(this.owner).findManyAsyncReactive(ids);
    },
    setExtraSlotsOnCard(side, next) {
      return setZibsInSlot(this, holderOf(this), slotOf(side), next, true);
    },
  },
);

/**
 * The Set keeps the first place of each id: q, p, q becomes q, p.
 */
const extraSlotIds = (zib: ZibObject, side: Side) => [
  ...new Set(RichTextStore.getZibIdsFromRichText(zib.getExtraSlotsOnCardRichText(side))),
];

/** Whoever has a definition already is asked for it as before. */
async function directionOfDefinition(
  instance: ZibObject,
  tag: ZibObject | undefined,
): Promise<GenerateCards | undefined> {
  const slots = (await tag?.slotsOfThisTagAsync()) ?? [];
  // Only the first definition property counts, even if a later one has a direction.
  const direction = slots.find((slot) => slot[FIELD_TYPE] === FieldType.DEFINITION)?.[GENERATE_CARDS_FOR_COLUMN];
  if (!direction) return undefined;
  // It may stand in the lines below.
  await instance.childrenZibAsync();
  // The text is read synchronously, hence the wait for the children above. Blank text counts as no
  // definition, so such an instance still gets the direction.
  return instance.getValueOrChildrenCardItemsAsText()?.trim() ? undefined : direction;
}

async function tagOf(slot: ZibObject): Promise<ZibObject | null> {
  // Awaited only so that the ancestors are there for getTagForSlot, which answers synchronously;
  // the result itself is not used.
  await slot.getAncestorsAsync();
  return slot.getTagForSlot();
}

async function valuesOf(slot: ZibObject): Promise<ZibObject[]> {
  const naming = await slot.referenceZibsAsync();
  const slots = await Promise.all(naming.map((zib) => zib.getSlotThisRepresentsAsync()));
  // A reference to the property may be a mere mention. Kept are the Zibs that represent this very
  // property; Promise.all keeps the order, so index i belongs to the same Zib in both lists.
  return naming.filter((_, i) => slots[i]?._id === slot._id);
}
