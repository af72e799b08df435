/*
 * Adds to every Zib the methods that apply and remove powerups and write their slots. A built-in
 * powerup is a flag on the Zib with a history for each device, while any other is a tag with the
 * Zib that represents it, found or created when needed. `setPowerupProperty` is the centre for
 * single values: the enum, id and import methods go through it, and it hands slots visible to the
 * user to a method that stores them in child Zibs. Writes to the slot field and the decision
 * whether the powerup stays happen under one lock for each Zib. Plugins are told of a slot only
 * after the data has been changed.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { type PowerupHistoryEntry, type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { device, pluginHost } from "../needs.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import { propertiesChanged } from "../zib/zib_events.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { findPluginSlotZib, getOrCreatePluginSlotZib, propertiesFromPowerup } from "./plugin_slots.ts";
import { findExistingZibForPowerup, getZibForPowerup } from "./powerup_zibs.ts";
import {
  getPowerupDefinition,
  isBuiltInPowerupCode,
  isStoredSlotKeyOfPowerup,
  powerupSlotDefinitions,
  powerupSlotKey,
  powerupSlotStoreKey,
} from "./registry.ts";

interface SlotOptions {
  /** Turn it off for values that change with every view. */
  storeInHistory?: boolean;
}

/**
 * Giving a Zib powerups, and their slots values. Writing any slot applies the powerup, and clearing the last one that
 * holds a value takes it off, so yes/no slots are written as "false" rather than cleared.
 */
export interface PowerupWriting {
  /**
   * `skipHistory` matters only for built-in codes. Any other powerup is applied as a tag, for
   * which no history is written here.
   */
  addPowerupByCode(code: string, skipHistory?: boolean): Promise<void>;
  /** Its slots lose their values. */
  removePowerupByCode(code: string): Promise<void>;
  togglePowerup(code: string): Promise<void>;
  /** Called on a property that is about to be removed. What it answers tells the readers of its parent afterwards. */
  checkDeletePowerupPropertyAndAssociatedPowerup(): Promise<() => void>;

  /**
   * No value clears the slot, unless `forceSet` asks for an empty one. `plainText` is stored in place of the text that
   * the value has.
   */
  setPowerupProperty(
    code: string,
    slotCode: string,
    value: RichText | null | undefined,
    options?: SlotOptions,
    plainText?: string,
    forceSet?: boolean,
  ): Promise<void>;
  setPowerupPropertyAsEnum(
    code: string,
    slotCode: string,
    value: string | undefined,
    options?: SlotOptions,
  ): Promise<void>;
  /** One reference as the value. The plain text is empty. */
  setPowerupPropertyAsId(code: string, slotCode: string, zibId: string | undefined): Promise<void>;
  /** For imports: the values of slots as older records list them, by powerup and slot. `transform` can remap ids. */
  setPowerupDict(
    values: Record<string, Record<string, { s?: string; v?: RichText }> | null> | null | undefined,
    transform?: (value: RichText) => RichText,
    onlyHidden?: boolean,
  ): Promise<void>;
  /** A slot that the user sees as a property. Answers the child that holds the value now. */
  setPluginPowerupUserVisibleProperty(
    code: string,
    slotCode: string,
    value: RichText | null | undefined,
  ): Promise<ZibObject | undefined>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PowerupWriting {}
}

const { APPLIED_POWERUPS, APPLIED_POWERUPS_HISTORY, DEPRECATED_POWERUP_CACHE, POWERUP_SLOTS, POWERUP_SLOTS_HISTORY } =
  ZibFieldKeys;

/** Entries that each device keeps of one slot, or of one powerup. */
const HISTORY_LENGTH = 100;
/**
 * Passed to `addTypeParent` whenever a Zib is tagged with a powerup.
 */
const MAX_INSTANCES = 100_000;

defineZibMethods<PowerupWriting>(
  {
    write: [
      "addPowerupByCode",
      "removePowerupByCode",
      "togglePowerup",
      "checkDeletePowerupPropertyAndAssociatedPowerup",
      "setPowerupProperty",
      "setPowerupPropertyAsEnum",
      "setPowerupPropertyAsId",
      "setPowerupDict",
      "setPluginPowerupUserVisibleProperty",
    ],
  },
  {
    async addPowerupByCode(code, skipHistory = false) {
      if (!isBuiltInPowerupCode(code)) {
        // Undefined only if no Zib represents the code yet and no definition is registered for it,
        // which is what the error reports.
        const powerupZib = await powerupZibToApply(this, code);
        if (!powerupZib) throw new Error(`Is not a built in or registered powerup ${code}`);
        await tagWithPowerup(this, powerupZib);
        return;
      }
      const deviceId = await device().getDeviceId();
      // The flag and its history entry go into one update, so neither is stored without the other.
      await this.update({
        [fieldPath(APPLIED_POWERUPS, code, "v")]: true,
        ...(!skipHistory && appliedHistory(this, code, deviceId, true)),
      });
      await this.markTemplateInstanceAsChangedAfterCreation();
    },

    async removePowerupByCode(code) {
      // Only looks for the Zib. Removing a powerup must not create the Zib that represents it.
      const powerupZib = await findExistingZibForPowerup(code, this.owner);
      const deviceId = await device().getDeviceId();
      // The flag is set to false and not deleted, so the entry still says that the powerup was
      // taken off. Other powerups have no flag, and their changes start out empty.
      const changes: ChangeSet = isBuiltInPowerupCode(code)
        ? { [fieldPath(APPLIED_POWERUPS, code, "v")]: false, ...appliedHistory(this, code, deviceId, false) }
        : {};
      Object.assign(changes, clearedSlots(this, code));
      // A plugin powerup without stored slots leaves nothing to change on the Zib itself, and then
      // the update is skipped.
      if (Object.keys(changes).length > 0) await this.update(changes);
      await this.markTemplateInstanceAsChangedAfterCreation();

      // Values of visible slots are children, which clearing the slot field does not reach. They
      // are removed one after another, before the tag goes.
      if (powerupZib && !isBuiltInPowerupCode(code)) {
        for (const property of await propertiesFromPowerup(this, powerupZib)) {
          await property.remove(RemoveReason.CLEAR_POWERUP_SLOT);
        }
      }
      // Without the tag, an entry for the code in the deprecated cache is deleted instead. The
      // cache is not looked at when a tag was found.
      if (powerupZib && this.typeParentsInclude(powerupZib._id)) await this.removeTypeParent(powerupZib, true);
      else if (this[DEPRECATED_POWERUP_CACHE]?.[code]) {
        await this.update({ [fieldPath(DEPRECATED_POWERUP_CACHE, code)]: undefined });
      }
    },

    togglePowerup(code) {
      return this.hasPowerup(code) ? this.removePowerupByCode(code) : this.addPowerupByCode(code);
    },

    async checkDeletePowerupPropertyAndAssociatedPowerup() {
      // Owner and parent are read now because the returned function runs after the removal, when
      // the property may no longer tell its parent. Without a parent, the function does nothing.
      const { owner, parent: zibId } = this;
      return () => {
        if (zibId) propertiesChanged.dispatchEvent({ owner, zibId });
      };
    },

    async setPowerupProperty(code, slotCode, value, options = {}, plainText, forceSet = false) {
      if (pluginHost().isUserVisibleSlot(code, slotCode)) {
        // The visible path knows no `forceSet`, so a forced empty value is passed as an empty
        // array, which is truthy and counts as set there. Options and plain text have no effect on
        // this path.
        await this.setPluginPowerupUserVisibleProperty(code, slotCode, value ?? (forceSet ? [] : undefined));
        return;
      }
      // An empty array is truthy and so counts as a value. Only null and undefined clear the slot,
      // and `forceSet` overrides even those.
      const isSet = !!value || forceSet;
      // `??` keeps an empty `plainText`, which `setPowerupPropertyAsId` relies on to store a
      // reference without text.
      const text = plainText ?? RichTextStore.toString(value, { knowledgeBaseId: this.owner });
      const stored = isSet ? { v: value ?? [], s: text } : {};
      const storeKey = powerupSlotStoreKey(code, slotCode);
      const isBuiltIn = isBuiltInPowerupCode(code);
      // Only setting a value may create the Zib that represents the powerup. Clearing just looks
      // for an existing one, and a built-in code needs none.
      const powerupZib = isBuiltIn
        ? undefined
        : isSet
          ? await powerupZibToApply(this, code)
          : await findExistingZibForPowerup(code, this.owner);
      // A plugin powerup can have hidden slots on the Zib and visible ones in children. When a
      // hidden slot is cleared, a remaining child is enough to keep the tag.
      const isKeptByProperty = !isSet && powerupZib && (await propertiesFromPowerup(this, powerupZib)).length > 0;
      const deviceId = await device().getDeviceId();

      // Whether the powerup stays depends on its other slots, which may be written at the same time.
      const isApplied = await withLock(`powerupSlots:${this.owner}:${this._id}`, async () => {
        // Must be computed inside the lock. Otherwise two calls could each judge by the state
        // before the other's write, and the flag could end up false although a slot holds a value.
        // `holdsAnotherSlot` leaves out the slot being written, since its old value is still in
        // place.
        const isApplied = isSet || isKeptByProperty || holdsAnotherSlot(this, code, storeKey);
        const changes: ChangeSet = { [fieldPath(POWERUP_SLOTS, storeKey, "v")]: stored };
        if (isBuiltIn) changes[fieldPath(APPLIED_POWERUPS, code, "v")] = isApplied;
        // Turning the history off for a slot also skips the entry for the powerup itself. Both are
        // written only for built-in codes.
        if (isBuiltIn && options.storeInHistory !== false) {
          // Each device appends to its own key, so the histories of two devices do not overwrite
          // each other.
          const historyKey = `${storeKey}_${deviceId}`;
          const before = this[POWERUP_SLOTS_HISTORY]?.[historyKey]?.v;
          changes[fieldPath(POWERUP_SLOTS_HISTORY, historyKey, "v")] = withEntry(before, stored);
          Object.assign(changes, appliedHistory(this, code, deviceId, isApplied));
        }
        await this.update(changes);
        return isApplied;
      });

      // Follows the decision made under the lock. Clearing the last value of a plugin powerup
      // thereby takes its tag off.
      if (powerupZib && isApplied) await tagWithPowerup(this, powerupZib);
      else if (powerupZib) await this.removeTypeParent(powerupZib);
      await this.markTemplateInstanceAsChangedAfterCreation();
      tellPlugins(this, code, slotCode);
    },

    // "Finished" is stored as `{ v: ["Finished"], s: "Finished" }`. Only undefined clears the
    // slot.
    setPowerupPropertyAsEnum(code, slotCode, value, options) {
      return this.setPowerupProperty(code, slotCode, value === undefined ? undefined : [value], options, value);
    },
    setPowerupPropertyAsId(code, slotCode, zibId) {
      // A missing id gives no value and so clears the slot.
      const value = zibId ? RichTextStore.createRichTextWithSingleReferenceFromId(zibId) : undefined;
      return this.setPowerupProperty(code, slotCode, value, {}, "");
    },
    async setPowerupDict(values, transform = (value) => value, onlyHidden = false) {
      // Slots are written one at a time, each awaited before the next. A powerup listed with null
      // is skipped.
      for (const [code, slots] of Object.entries(values ?? {})) {
        for (const [slotCode, { s, v }] of Object.entries(slots ?? {})) {
          const slot = powerupSlotDefinitions.get(powerupSlotKey(code, slotCode));
          // A slot without a definition is not known to be hidden, so it is skipped here too.
          if (onlyHidden && !slot?.hidden) continue;
          // Slots with a fixed set of values are restored from their text, to which `transform` is
          // not applied. For the others the rich text counts, and an entry without it clears the
          // slot.
          if (slot?.enumValues) await this.setPowerupPropertyAsEnum(code, slotCode, s);
          else await this.setPowerupProperty(code, slotCode, v && transform(v));
        }
      }
    },

    async setPluginPowerupUserVisibleProperty(code, slotCode, value) {
      // An empty array takes the first branch and is stored as an empty value. Only that branch
      // may create the powerup's Zib.
      const powerupZib = await (value ? powerupZibToApply(this, code) : findExistingZibForPowerup(code, this.owner));
      // When clearing, this means that there is nothing to clear. When setting, it means an
      // unknown code, which is passed over silently here while `addPowerupByCode` throws.
      if (!powerupZib) return undefined;
      let holder: ZibObject | undefined;
      if (value) {
        const slot = await getOrCreatePluginSlotZib(powerupZib, slotCode);
        // The value is written first, so that the lookup on the next line finds the child that
        // holds it.
        await this.setSlotValue(slot._id, value);
        holder = await this.getSlotChildAsync(slot._id);
        await tagWithPowerup(this, powerupZib);
      } else {
        // A slot that has no Zib cannot have a value, so none is created just to clear it.
        const slot = await findPluginSlotZib(powerupZib, slotCode);
        await (slot && (await this.getSlotChildAsync(slot._id)))?.remove(RemoveReason.CLEAR_POWERUP_SLOT);
        // Asked after the child is gone, so whatever is found belongs to other slots. Hidden slots
        // stored on the Zib count as well, and passing undefined as the key exempts none of them.
        const isStillUsed =
          (await propertiesFromPowerup(this, powerupZib)).length > 0 || holdsAnotherSlot(this, code, undefined);
        if (!isStillUsed) await this.removeTypeParent(powerupZib);
        pluginHost().emit("ZibChanged", this._id, {});
        pluginHost().emit("GlobalZibChanged", undefined, { zibId: this._id });
      }
      await this.markTemplateInstanceAsChangedAfterCreation();
      tellPlugins(this, code, slotCode);
      return holder;
    },
  },
);

/** The changes that forget what a tag's main column was called, and when the Zib was a tag. */
export function clearTagPrimaryColumnNameHistory(zib: ZibDocument): ChangeSet {
  const { UsedAsTag } = BuiltInPowerupCode;
  const nameKey = powerupSlotStoreKey(UsedAsTag, PowerupSlotCodes.UsedAsTag.PrimaryColumnName);
  // The underscore ends the prefix, so "g" matches "g_12" but not "gx_12".
  const keysBelow = (field: typeof APPLIED_POWERUPS_HISTORY | typeof POWERUP_SLOTS_HISTORY, start: string) =>
    Object.keys(zib[field] ?? {}).filter((key) => key.startsWith(`${start}_`));
  const ofName = keysBelow(POWERUP_SLOTS_HISTORY, nameKey);
  // Without a recorded name, the powerup's own history stays untouched as well.
  if (ofName.length === 0) return {};
  return Object.fromEntries([
    ...ofName.map((key) => [fieldPath(POWERUP_SLOTS_HISTORY, key), undefined]),
    ...keysBelow(APPLIED_POWERUPS_HISTORY, UsedAsTag).map((key) => [
      fieldPath(APPLIED_POWERUPS_HISTORY, key),
      undefined,
    ]),
  ]);
}

/** The changes that take away what a powerup's slots hold, and held. */
export function clearedSlots(zib: ZibObject, code: string): ChangeSet {
  // Deletes the whole entry under each key, unlike clearing a single slot, which leaves an empty
  // object. The history goes too, so old values cannot be read back from it.
  const ofPowerup = (field: typeof POWERUP_SLOTS | typeof POWERUP_SLOTS_HISTORY) =>
    Object.keys(zib[field] ?? {})
      .filter((key) => isStoredSlotKeyOfPowerup(code, key))
      .map((key) => [fieldPath(field, key), undefined]);
  return Object.fromEntries([...ofPowerup(POWERUP_SLOTS), ...ofPowerup(POWERUP_SLOTS_HISTORY)]);
}

/**
 * Tells whether some slot of the powerup other than `storeKey` holds a value. A cleared slot has
 * no inner `v` and does not count, but a forced empty array does. While "t_s" is being cleared, a
 * value in "t_p" gives true.
 */
function holdsAnotherSlot(zib: ZibObject, code: string, storeKey: string | undefined): boolean {
  const slots = zib[POWERUP_SLOTS] ?? {};
  return Object.keys(slots).some(
    (key) => key !== storeKey && !!slots[key]?.v?.v && isStoredSlotKeyOfPowerup(code, key),
  );
}

/**
 * Returns the change instead of writing it, so that callers can put it into the same update as the
 * flag. It replaces the device's whole list and therefore needs the latest one from the Zib.
 */
function appliedHistory(zib: ZibObject, code: string, deviceId: string, isApplied: boolean): ChangeSet {
  const key = `${code}_${deviceId}`;
  const before = zib[APPLIED_POWERUPS_HISTORY]?.[key]?.v;
  return { [fieldPath(APPLIED_POWERUPS_HISTORY, key, "v")]: withEntry(before, { v: isApplied }) };
}

function withEntry(before: PowerupHistoryEntry[] | undefined, entry: PowerupHistoryEntry): PowerupHistoryEntry[] {
  // Keeps the newest entries: if 100 are there, the new one makes 101 and the oldest is dropped.
  // The list that was read is copied, not changed in place.
  return [...(before ?? []), { ...entry, t: currentTimeMs() }].slice(-HISTORY_LENGTH);
}

async function powerupZibToApply(zib: ZibObject, code: string): Promise<ZibObject | undefined> {
  const existing = await findExistingZibForPowerup(code, zib.owner);
  // An existing Zib is used even if the code has no definition at the moment. Only a registered
  // code gets a new one.
  return existing ?? (getPowerupDefinition(code) && getZibForPowerup(code, zib.owner));
}

async function tagWithPowerup(zib: ZibObject, powerupZib: ZibObject): Promise<void> {
  // Returns early for a Zib that has the tag already, so the plugin host hears of an instance only
  // when the tag is new. Callers can therefore call this on every write.
  if (zib.typeParentsInclude(powerupZib._id)) return;
  await zib.addTypeParent(powerupZib, true, undefined, MAX_INSTANCES);
  await pluginHost().powerupInstanceAdded(powerupZib);
}

function tellPlugins(zib: ZibObject, code: string, slotCode: string): void {
  // The key joins both codes, so the event concerns this one slot and the Zib is named in the
  // payload.
  pluginHost().emit("PowerupSlotChanged", powerupSlotKey(code, slotCode), { zibId: zib._id });
}
