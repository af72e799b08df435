import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isOfOlderVersion } from "../zib/new_zib.ts";
import { findZibsByField } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";

/** Brings those of the Zibs into today's form that are not in it. As a rule there are none, and nothing is loaded. */
export async function may2026UpgradeZibsBatch(zibs: readonly ZibObject[], reason: string): Promise<void> {
  const older = zibs.filter(isOfOlderVersion);
  if (older.length === 0) return;
  const { upgradeZib } = await import("./powerup_format.ts");
  await writeGuarantee(reason, { pauseUndoRedo: true }, async () => {
    for (const zib of older) await upgradeZib(zib);
  });
}

/** Before the instances of a built-in powerup are listed: in the older form they were tagged with its Zib. */
export async function ensureMay2026PowerupTypeChildrenMigrated(knowledgeBaseId: string, code: string): Promise<void> {
  const powerupZibs = await findZibsByField(knowledgeBaseId, ZibFieldKeys.REPRESENTS_POWERUP, code);
  const tagged = await Promise.all(powerupZibs.map((zib) => zib.typeChildrenZibAsync()));
  await may2026UpgradeZibsBatch(tagged.flat(), "ensureMay2026PowerupTypeChildrenMigrated");
}
