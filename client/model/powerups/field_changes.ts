import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { parseStoredSlotKey } from "./registry.ts";

/** Which powerup data of a Zib a write changed. Search portals that ask for it run again. */
export interface PowerupFieldChanges {
  powerupCodes: string[];
  powerupSlots: { powerupCode: string; slotCode: string }[];
  /** A whole field was replaced. */
  allPowerupsChanged?: boolean;
}

/** Read from the paths of a change set. Nothing when they touch no powerup. */
export function powerupFieldChangesFromChangedKeys(paths: readonly string[]): PowerupFieldChanges | undefined {
  let changes: PowerupFieldChanges | undefined;
  for (const path of paths) {
    const [field, entry] = path.split(".", 2) as [string, string | undefined];
    const isApplied = field === ZibFieldKeys.APPLIED_POWERUPS;
    if (!isApplied && field !== ZibFieldKeys.POWERUP_SLOTS) continue;
    const slot = entry !== undefined && !isApplied ? parseStoredSlotKey(entry) : undefined;
    changes = mergePowerupFieldChanges(changes, {
      powerupCodes: isApplied && entry ? [entry] : slot ? [slot.powerupCode] : [],
      powerupSlots: slot ? [slot] : [],
      ...(entry === undefined && { allPowerupsChanged: true }),
    });
  }
  const isEmpty = !changes?.powerupCodes.length && !changes?.powerupSlots.length && !changes?.allPowerupsChanged;
  return isEmpty ? undefined : changes;
}

export function mergePowerupFieldChanges(
  a: PowerupFieldChanges | undefined,
  b: PowerupFieldChanges | undefined,
): PowerupFieldChanges | undefined {
  if (!a || !b) return a ?? b;
  const slots = new Map(
    [...a.powerupSlots, ...b.powerupSlots].map((slot) => [`${slot.powerupCode}.${slot.slotCode}`, slot]),
  );
  return {
    powerupCodes: [...new Set([...a.powerupCodes, ...b.powerupCodes])],
    powerupSlots: [...slots.values()],
    ...((a.allPowerupsChanged || b.allPowerupsChanged) && { allPowerupsChanged: true }),
  };
}
