import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { FieldType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { isPowerupSlotHidden } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Properties that a Zib's tags offer and that it does not have yet. */
export interface MissingProperties {
  /** `tags` stand in for those of the Zib. */
  potentialSlotsAsync(tags?: ZibObject[], options?: { onlyFirstLevelSlots?: boolean }): Promise<ZibObject[]>;
  /** Gives the Zib a child for each of them, and those children theirs. */
  addAllSlots(tags?: ZibObject[]): Promise<void>;
  /**
   * Called after tagging: properties of the tag that point at instances of another tag take the nearest such instance from
   * above the Zib.
   */
  inferSlotsOnCreation(tag: ZibObject): Promise<void>;
  inferredValueForSlotPointingAtTag(targetTag: ZibObject): Promise<ZibObject | null>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends MissingProperties {}
}

const { DEPRECATED_REPRESENTS_POWERUP_SLOT, FIELD_TYPE, REPRESENTS_POWERUP, TYPE, VALUE } = ZibFieldKeys;

defineZibMethods<MissingProperties>(
  { write: ["addAllSlots", "inferSlotsOnCreation"] },
  {
    async potentialSlotsAsync(tags, options) {
      const offering = tags ?? (await this.allTypeAncestorZibAsync()).filter(isOfferedTo(this));
      const slots = (await Promise.all(offering.map((tag) => tag.slotsOfThisTagAsync(options)))).flat();
      const { templateInstanceMap, presentSlotsInstances } = await this.getDescendantTemplateInstancesMapAsync();
      const own = presentSlotsInstances.filter((child) => child.parent === this._id);
      const present = await Promise.all(own.map((child) => child.getSlotThisRepresentsAsync()));
      const presentIds = new Set([...templateInstanceMap.keys(), ...present.map((slot) => slot?._id)]);
      const isMissing = (slot: ZibObject) =>
        !presentIds.has(slot._id) &&
        // A definition stands in the note itself.
        slot[FIELD_TYPE] !== FieldType.DEFINITION &&
        !isPowerupSlotHidden(slot[DEPRECATED_REPRESENTS_POWERUP_SLOT] ?? "");
      return [...new Map(slots.filter(isMissing).map((slot) => [slot._id, slot])).values()];
    },

    async addAllSlots(tags) {
      const graph = await this.getTinyGraphAsync();
      const outlines = await graph.allPortalsAndDocumentsVisibleInIds(this[X_NUMBER_ID] ?? 0);
      const handled = new Set<string>();
      const addTo = async (zib: ZibObject, ofTags?: ZibObject[]) => {
        const before = await propertiesAmong(await zib.childrenZibAsync());
        for (const slot of await zib.potentialSlotsAsync(ofTags, { onlyFirstLevelSlots: true })) {
          if (handled.has(slot._id)) continue;
          handled.add(slot._id);
          const child = await zib.getOrCreateSlotChildAsync(slot._id);
          // With a back, even if it is empty: what is typed at the end of the line is the value, and not a longer name.
          await child.update({ [TYPE]: ZibType.DESCRIPTOR, [VALUE]: [] });
          for (const outline of outlines) await child.addToPortal(outline);
          await addTo(child);
        }
        for (const child of before) await addTo(child);
      };
      await addTo(this, tags);
      propertiesChanged.dispatchEvent({ owner: this.owner, zibId: this._id });
    },

    async inferSlotsOnCreation(tag) {
      for (const slot of await tag.slotsOfThisTagAsync()) {
        // Chosen when it had the tag before.
        if ((await this.getSlotValueAsync(slot._id))?.length) continue;
        const { SelectTag } = PowerupSlotCodes.Slot;
        const targetId = slot.getPowerupPropertyReferencedZibId(BuiltInPowerupCode.Slot, SelectTag);
        const target = await getZibCollection(this.owner).findOneAsync(targetId);
        const value = target && (await this.inferredValueForSlotPointingAtTag(target));
        if (value) await this.setSlotValue(slot._id, RichTextStore.createRichTextWithSingleReference(value));
      }
    },

    async inferredValueForSlotPointingAtTag(targetTag) {
      const isInstance = (zib: ZibObject) => zib._id !== this._id && zib.typeParentsInclude(targetTag._id);
      const path = await this.getAncestorsAsync();
      const children = await Promise.all(path.map((ancestor) => ancestor.childrenZibAsync()));
      const properties = await propertiesAmong(children.flat());
      for (const zib of [...path, ...properties]) {
        if (isInstance(zib)) return zib;
        const found = (await zib.zibsBeingReferencedAsync()).find(isInstance);
        if (found) return found;
      }
      return null;
    },
  },
);

/** Also of tags that nobody has looked at since the start. */
async function propertiesAmong(zibs: readonly ZibObject[]): Promise<ZibObject[]> {
  const slots = await Promise.all(zibs.map((zib) => zib.getSlotThisRepresentsAsync()));
  return zibs.filter((_, at) => slots[at]);
}

/** A powerup's properties are for those who have the powerup itself. */
const isOfferedTo = (zib: ZibObject) => (tag: ZibObject) => !tag[REPRESENTS_POWERUP] || zib.typeParentsInclude(tag._id);
