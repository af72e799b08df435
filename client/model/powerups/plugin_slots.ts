import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { createZib } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { powerupSlotDefinitions, powerupSlotKey } from "./registry.ts";

/**
 * A plugin may let the user see a slot of its powerup as a property: then the slot is a Zib under the powerup's Zib, and
 * each instance holds its value in a child.
 */

const { KEY, REPRESENTS_PLUGIN_POWERUP_SLOT, REPRESENTS_POWERUP } = ZibFieldKeys;

const keyOfSlot = (powerupZib: ZibObject, slotCode: string) =>
  powerupSlotKey(powerupZib[REPRESENTS_POWERUP] ?? "", slotCode);

export async function findPluginSlotZib(powerupZib: ZibObject, slotCode: string): Promise<ZibObject | undefined> {
  const key = keyOfSlot(powerupZib, slotCode);
  return (await powerupZib.childrenZibAsync()).find((child) => child[REPRESENTS_PLUGIN_POWERUP_SLOT] === key);
}

export function getOrCreatePluginSlotZib(powerupZib: ZibObject, slotCode: string): Promise<ZibObject> {
  const key = keyOfSlot(powerupZib, slotCode);
  return withLock(`pluginSlot:${powerupZib.owner}:${key}`, async () => {
    const existing = await findPluginSlotZib(powerupZib, slotCode);
    if (existing) return existing;
    const name = powerupSlotDefinitions.get(key)?.name ?? slotCode;
    const slot = await createZib(powerupZib.owner, { [KEY]: [name], [REPRESENTS_PLUGIN_POWERUP_SLOT]: key });
    await slot.setParent(powerupZib);
    await slot.setIsSlot(true);
    return slot;
  });
}

/** The children of the Zib that hold its values of the powerup's slots. */
export async function propertiesFromPowerup(zib: ZibObject, powerupZib: ZibObject): Promise<ZibObject[]> {
  const children = await zib.childrenZibAsync();
  const slots = await Promise.all(children.map((child) => child.getSlotThisRepresentsAsync()));
  return children.filter((_, i) => slots[i]?.parent === powerupZib._id);
}
