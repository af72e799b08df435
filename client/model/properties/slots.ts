/*
 * Gives every Zib the methods by which a tag declares, lists and places its properties. A property
 * is an ordinary child that carries the slot powerup, so it is made as a plain child and then
 * marked. Lists of properties come from the graph index as number ids, which the collection turns
 * into Zibs for the callers that want more than the numbers. The options of a property are its
 * children, and the link from a property back to a tag is read from a field of that powerup.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { FieldLocation } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { toasts } from "../needs.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { askGraph, getZibCollection } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

interface SlotsOptions {
  /** Leave out the properties of properties. */
  onlyFirstLevelSlots?: boolean;
}

/** The properties that a tag declares. */
export interface Slots {
  setIsSlot(isSlot: boolean): Promise<void>;
  /** Called on a tag: a new property at its end. */
  createSlotForTag(): Promise<ZibObject>;
  slotsOfThisTagAsync(options?: SlotsOptions): Promise<ZibObject[]>;
  slotsOfThisTagAsyncReactive(options?: SlotsOptions): ZibObject[];
  /** Their numbers in the graph index. */
  computeSlotsOfThisTagIds(): Promise<number[]>;
  computeSlotsOfTagOnlyFirstLevelIds(): Promise<number[]>;
  __DERPRECATED__isSlotParent(): boolean;
  /** The properties whose values are instances of this tag. */
  slotsPointingAtThisTag(): Promise<ZibObject[]>;
  slotsPointingAtTagsOfThisZib(): Promise<ZibObject[]>;
  getPropertySelectOptions(): ZibObject[];
  allowedPropertyLocationsForZib(): FieldLocation[];
  setPropertyLocation(location: FieldLocation): Promise<void>;
  /** The Zib whose mentions an automatic search portal lists. */
  getAutoBacklinkSlotRepresents(): string | undefined;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Slots {}
}

const { SearchPortal, Slot } = BuiltInPowerupCode;

defineZibMethods<Slots>(
  { write: ["setIsSlot", "createSlotForTag", "setPropertyLocation"] },
  {
    async setIsSlot(isSlot) {
      // Setting the state that is already there writes nothing and sends no event.
      if (isSlot === this.getIsSlot()) return;
      if (isSlot) await this.addPowerupByCode(Slot);
      else await this.removePowerupByCode(Slot);
      // Sent once the powerup has been added or removed, so listeners that read the Zib again find
      // the new state. The event names only the owner, not the property.
      propertiesChanged.dispatchEvent({ owner: this.owner });
    },
    async createSlotForTag() {
      const slot = await createChildZib(this);
      // Until this is done the new child is a plain one. Going through `setIsSlot` also announces
      // the change.
      await slot.setIsSlot(true);
      return slot;
    },
    slotsOfThisTagAsync(options) {
      return getZibCollection(this.owner).findManyFromNumberIdsAsync(slotNumberIds(this, options));
    },
    slotsOfThisTagAsyncReactive(options) {
      return getZibCollection(this.owner).findManyFromNumberIdsAsyncReactive(slotNumberIds(this, options));
    },
    async computeSlotsOfThisTagIds() {
      // `slotNumberIds` asks the graph without waiting, so the graph has to be there first.
      await this.getTinyGraphAsync();
      return slotNumberIds(this);
    },
    async computeSlotsOfTagOnlyFirstLevelIds() {
      await this.getTinyGraphAsync();
      return slotNumberIds(this, { onlyFirstLevelSlots: true });
    },
    __DERPRECATED__isSlotParent() {
      return this.anyChildHasPowerup(Slot);
    },
    async slotsPointingAtThisTag() {
      const zibs = await this.powerupSlotReferenceZibsAsync();
      const { SelectTag } = PowerupSlotCodes.Slot;
      // References from slots of other powerups come along too; only those that name this tag as
      // their `SelectTag` count.
      return zibs.filter((zib) => zib.getPowerupPropertyReferencedZibIds(Slot, SelectTag).includes(this._id));
    },
    async slotsPointingAtTagsOfThisZib() {
      const tags = await this.typeParentZibAsync();
      // The lists are joined in the order of the tags. A property that points at two of them comes
      // out twice.
      return (await Promise.all(tags.map((tag) => tag.slotsPointingAtThisTag()))).flat();
    },
    getPropertySelectOptions() {
      // Direct children only, whereas `optionsOf`, which looks up a written name, searches all
      // descendants.
      return this.childrenZibAsyncReactive().filter((child) => !child.isPortal());
    },
    allowedPropertyLocationsForZib() {
      // The comparison with `false` is strict: a Zib without property info doesn't count as shown
      // by this half of the test.
      const isShownOfPowerup =
        this.getPowerupPropertyInfo()?.hidden === false || !!this.parentZib()?.isPowerupHiddenInEditor();
      const locations = Object.values(FieldLocation);
      return isShownOfPowerup ? locations.filter((each) => each !== FieldLocation.ONLY_IN_TABLE) : locations;
    },
    async setPropertyLocation(location) {
      // A location that isn't allowed leaves the Zib as it was. The caller gets no error, since
      // the promise resolves after the warning too.
      if (this.allowedPropertyLocationsForZib().includes(location)) {
        await this.update({ [ZibFieldKeys.FIELD_LOCATION]: location });
      } else toasts().warning(translate("Invalid property location."));
    },
    getAutoBacklinkSlotRepresents() {
      const { AutomaticBacklinkSearchPortalFor } = PowerupSlotCodes.SearchPortal;
      return this.getPowerupPropertyReferencedZibId(SearchPortal, AutomaticBacklinkSearchPortalFor);
    },
  },
);

/**
 * The shared step behind the listing methods. Without options it also gives the properties of
 * properties.
 */
function slotNumberIds(tag: ZibObject, { onlyFirstLevelSlots }: SlotsOptions = {}): number[] {
  return askGraph(tag, [], (graph, id) =>
    onlyFirstLevelSlots ? graph.computeSlotsOfTagOnlyFirstLevel(id) : graph.computeSlotsOfTag(id),
  );
}
