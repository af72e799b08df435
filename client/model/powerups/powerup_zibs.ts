import { builtInPowerupNames } from "#client/records/builtin_powerups.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { flushAllBackgroundJobs } from "#client/storage/jobs/background_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { may2026UpgradeZibsBatch } from "../upgrades/on_demand.ts";
import { createZib } from "../zib/new_zib.ts";
import { oldestFirst } from "../zib/oldest_first.ts";
import { findZibsByField, findZibsByFieldInMemory } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { getPowerupDefinition, powerupHasPowerupZib, powerupNamesByCode, registeredPowerupsFlag } from "./registry.ts";

/**
 * Some powerups stand in each knowledge base as a Zib of their own: the parent of what belongs to the powerup as a whole
 * and, for those of plugins, the tag of its instances. Other windows and devices may make one at the same time. Whoever
 * asks next keeps the oldest and merges the others into it.
 */

interface PowerupZibOptions {
  /** Don't create a missing one. */
  onlyFind?: boolean;
  returnNothingIfUnregistered?: boolean;
  /** Stands before the logged reason when there is none. */
  failureContext?: string;
}

/** The powerup's Zib, made if it is missing. Never fails: the log tells why the answer is nothing. */
export async function getZibForPowerup(
  code: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
  options: PowerupZibOptions = {},
): Promise<ZibObject | undefined> {
  try {
    return await findOrCreate(code, knowledgeBaseId, options);
  } catch (error) {
    console.error(...(options.failureContext ? [options.failureContext] : []), error);
    return undefined;
  }
}

export async function findExistingZibForPowerup(
  code: string,
  owner = currentKnowledgeBaseId(),
): Promise<ZibObject | undefined> {
  return getCachedZibForPowerup(code, owner) ?? (await findAll(code, owner))[0];
}

/** From memory. Wakes the reader when there is one, or another. */
export function getCachedZibForPowerup(
  code: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): ZibObject | undefined {
  return inMemory(code, knowledgeBaseId)[0];
}

/** After a change of the language. */
export async function refreshPowerupNamesForLanguage(knowledgeBaseId = currentKnowledgeBaseId()): Promise<void> {
  const codes = [...builtInPowerupNames.keys()].filter(powerupHasPowerupZib);
  const zibs = await Promise.all(codes.map((code) => findExistingZibForPowerup(code, knowledgeBaseId)));
  const names = codes.map((code) => translate(builtInPowerupNames.get(code)!));
  await Promise.all(zibs.map((zib, i) => zib?.update({ [KEY]: [names[i]] }, { dontAddToUndoRedo: true })));
}

const { KEY, REPRESENTS_POWERUP } = ZibFieldKeys;

/** The powerups whose Zibs were looked for in the database too, so that memory holds all there are. */
const searched = new Set<string>();
const beingMerged = new Set<string>();

async function findOrCreate(
  code: string,
  owner: string,
  { onlyFind, returnNothingIfUnregistered }: PowerupZibOptions,
): Promise<ZibObject | undefined> {
  await registeredPowerupsFlag.waitUntilTrue();
  return withLock(`powerupZib:${owner}:${code}`, async () => {
    if (!onlyFind && getPowerupDefinition(code) && !powerupHasPowerupZib(code)) {
      throw new Error(`Powerup ${code} does not have a powerup Zib.`);
    }
    const known = searched.has(`${owner}.${code}`) ? inMemory(code, owner) : [];
    const [oldest, ...others] = known.length > 0 ? known : await findAll(code, owner);
    // Not awaited: the merge may ask for this very powerup.
    if (others.length > 0) void mergeDuplicates(oldest!, others);
    if (oldest && !onlyFind) void may2026UpgradeZibsBatch([oldest], "getZibForPowerup");
    if (oldest || onlyFind) return oldest;
    const name = powerupNamesByCode.get(code);
    if (name === undefined) {
      if (returnNothingIfUnregistered) return undefined;
      const text = "Attempted to fetch an unregistered powerup with code '{{powerupCode}}'";
      throw new Error(translate(text, { powerupCode: code }));
    }
    const fields = { [KEY]: [name], [REPRESENTS_POWERUP]: code } as Partial<ZibDocument>;
    // Nobody sees it come, so there is nothing to take back.
    return createZib(owner, fields, { dontAddToUndoRedo: true });
  });
}

async function findAll(code: string, owner: string): Promise<ZibObject[]> {
  const found = await findZibsByField(owner, REPRESENTS_POWERUP, code);
  searched.add(`${owner}.${code}`);
  return oldestFirst(found);
}

const inMemory = (code: string, owner: string) => oldestFirst(findZibsByFieldInMemory(owner, REPRESENTS_POWERUP, code));

async function mergeDuplicates(survivor: ZibObject, duplicates: ZibObject[]): Promise<void> {
  if (beingMerged.has(survivor._id)) return;
  beingMerged.add(survivor._id);
  try {
    await flushAllBackgroundJobs("mergePowerups");
    // Undo would take away what another device has written below its own one.
    await writeGuarantee("mergePowerups", { pauseUndoRedo: true }, () =>
      survivor.mergeAll(duplicates, { allowMergingPowerups: true, askAboutValues: false }),
    );
  } catch (error) {
    console.error("Merging the Zibs of a powerup failed", error);
  } finally {
    beingMerged.delete(survivor._id);
  }
}
