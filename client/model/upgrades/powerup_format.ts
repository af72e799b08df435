import { V_VERSION_KEY } from "#client/records/document_fields.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import type { ChangeSet } from "#client/storage/documents/made_changes.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import {
  isBuiltInPowerupCode,
  powerupSlotDefinitions,
  powerupSlotKey,
  powerupSlotStoreKey,
} from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { fieldPath } from "../zib/field_path.ts";
import { isOfOlderVersion, RECORD_VERSION } from "../zib/new_zib.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { forEachZib } from "./stored_documents.ts";
import type { UpgradeContext } from "./upgrade_step.ts";

/**
 * Until May 2026 built-in powerups were tags. A Zib was tagged with the powerup's Zib, had a child for the value of each
 * slot, the property child, and a copy of all these values in a field. Now they are fields of the Zib itself.
 */

const {
  APPLIED_POWERUPS,
  BACKUP_POWERUP_CACHE,
  DEPRECATED_POWERUP_CACHE,
  DEPRECATED_REPRESENTS_POWERUP_PROPERTY,
  POWERUP_SLOTS,
  REPRESENTS_POWERUP,
  TYPE_PARENT_DICT,
} = ZibFieldKeys;

interface SlotValue {
  v?: RichText | null;
  s?: string;
}

/** Brings the Zib into today's form. What it has in that form already stays as it is. */
export async function upgradeZib(zib: ZibObject): Promise<void> {
  if (!isOfOlderVersion(zib)) return;
  const tags = (await zib.typeParentZibAsync()).filter((tag) => tag.isBuiltInPowerup());
  const propertyChildren = (await zib.childrenZibAsync()).filter((child) => isBuiltInPowerupCode(slotOf(child)[0]));
  const copies = (zib[DEPRECATED_POWERUP_CACHE] ?? {}) as Record<string, Record<string, SlotValue> | null>;

  const changes: ChangeSet = { [V_VERSION_KEY]: RECORD_VERSION };
  for (const code of [...tags.map((tag) => tag[REPRESENTS_POWERUP]!), ...Object.keys(copies)]) {
    const isNew = isBuiltInPowerupCode(code) && !zib[APPLIED_POWERUPS]?.[code];
    if (isNew) changes[fieldPath(APPLIED_POWERUPS, code, "v")] = true;
  }
  // Where a value has a copy, the copy has its text too.
  const values: [code: string, slotCode: string, value: SlotValue | null][] = [
    ...propertyChildren.map((child): [string, string, SlotValue] => [...slotOf(child), { v: child.value }]),
    ...Object.entries(copies).flatMap(([code, slots]) =>
      Object.entries(slots ?? {}).map(([slotCode, value]): [string, string, SlotValue] => [code, slotCode, value]),
    ),
  ];
  for (const [code, slotCode, value] of values) {
    const storeKey = powerupSlotStoreKey(code, slotCode);
    if ((!value?.v && !value?.s) || zib[POWERUP_SLOTS]?.[storeKey]) continue;
    const slotKey = powerupSlotKey(code, slotCode);
    changes[fieldPath(POWERUP_SLOTS, storeKey, "v")] = await todaysValue(zib, slotKey, value);
  }
  for (const tag of tags) changes[fieldPath(TYPE_PARENT_DICT, tag._id, "t")] = false;
  if (zib[DEPRECATED_POWERUP_CACHE]) {
    changes[BACKUP_POWERUP_CACHE] = copies;
    changes[DEPRECATED_POWERUP_CACHE] = undefined;
  }
  // Each device marks what it has received. As an edit that would bring back what another device removes at that time.
  const isMark = Object.keys(changes).length === 1;
  await zib.update(changes, { dontAddToUndoRedo: true, isComputed: isMark });

  for (const child of propertyChildren) {
    if (!child.hasChildren()) await child.remove(RemoveReason.MAY_2026_MIGRATION);
  }
}

/** All Zibs of a knowledge base, once on each device. */
export async function runMay2026CriticalPowerupMigrationOnDeviceIfNeeded(context: UpgradeContext): Promise<void> {
  const options = { owner: context.knowledgeBaseId };
  const isDone = UserDataStore.may2026CriticalPowerupMigrationDoneOnDevice;
  if (await isDone.getFromDb(options)) return;
  await fixCorruptedCRT(context);
  await forEachZib(context, "may2026PowerupMigration", upgradeZib);
  await flushAllBackgroundJobs("may2026PowerupMigration");
  await isDone.set(true, options);
}

/** Drops copied values of powerups that the Zib no longer has: they would bring the powerup back. */
export function fixCorruptedCRT(context: UpgradeContext): Promise<void> {
  const fix = async (zib: ZibObject) => {
    const tags = await zib.typeParentZibAsync();
    const children = await zib.childrenZibAsync();
    const present = new Set([
      ...tags.map((tag) => tag[REPRESENTS_POWERUP]),
      ...children.map((child) => slotOf(child)[0]),
    ]);
    const lost = Object.keys(zib[DEPRECATED_POWERUP_CACHE] ?? {}).filter((code) => !present.has(code));
    await zib.update(Object.fromEntries(lost.map((code) => [fieldPath(DEPRECATED_POWERUP_CACHE, code), undefined])));
  };
  return forEachZib(context, "fixCorruptedCRT", fix, DEPRECATED_POWERUP_CACHE);
}

/** What stands for a powerup or a slot of one gets back the name that the application gives it. */
export async function revertPowerupNames(context: UpgradeContext): Promise<void> {
  const rename = async (zib: ZibObject) => {
    const name = zib.defaultPowerupName();
    if (name && !RichTextStore.equals(zib.key, [name])) await zib.update({ [ZibFieldKeys.KEY]: [name] });
  };
  await forEachZib(context, "revertPowerupNames", rename, REPRESENTS_POWERUP);
  await forEachZib(context, "revertPowerupNames", rename, ZibFieldKeys.DEPRECATED_REPRESENTS_POWERUP_SLOT);
}

/** The powerup and the slot whose value the child holds. */
function slotOf(child: ZibObject): [code: string, slotCode: string] {
  const [code = "", ...slotCode] = child[DEPRECATED_REPRESENTS_POWERUP_PROPERTY]?.split(".") ?? [];
  return [code, slotCode.join(".")];
}

/** One of a fixed set of values was a reference to a Zib that stood for it. */
async function todaysValue(zib: ZibObject, slotKey: string, { v, s }: SlotValue): Promise<SlotValue> {
  const text = s ?? (await RichTextStore.toStringAsync(v, { knowledgeBaseId: zib.owner }));
  const isOneOfSet = !!powerupSlotDefinitions.get(slotKey)?.enumValues;
  return { v: v && !isOneOfSet ? v : [text], s: text };
}
