import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { getZibCollection } from "#client/storage/documents/collection_accessors.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { execQuery, readAside } from "#client/storage/sqlite/databases.ts";
import { registerHeavyFunction } from "#client/storage/worker/heavy_functions.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { RECORD_VERSION } from "../zib/new_zib.ts";
import { type GlobalUpgrade, linksToName } from "./upgrade_step.ts";

/** The number of the newest step. A knowledge base that has it stored needs none of them. */
export const GLOBAL_UPGRADE_VERSION = 131;
/** The newest step of the first version that marked new knowledge bases with its newest step alone. */
const FIRST_MARK = 126;
/** Below that of the first step. Stored once the steps have begun: by then the records may look like new ones. */
const BEGUN = 18;

/** Set when the steps are over, also after a failure. Search portals need not wait: they follow each note that a step changes. */
const finishedUpgradeChecks = new WaitableFlag("finishedUpgradeChecks");

export const waitUntilHasFinishedUpgradeChecks = () => finishedUpgradeChecks.waitUntilTrue();
/** For devices and tests that run no upgrades. */
const markUpgradeMigrationsFinished = () => finishedUpgradeChecks.set(true);

const runInHeavyWorker = registerHeavyFunction<[string], void>("runUpgradeMigration", {
  startAfterElection: true,
  mayRepeat: true,
});

/**
 * Brings a knowledge base of an older version up to date, while the user works. In the heavy worker the steps hold up
 * neither what the user writes nor its way back through undo, and several windows start them once.
 */
export async function upgradeKnowledgeBase(knowledgeBaseId: string): Promise<void> {
  await runInHeavyWorker(knowledgeBaseId).catch((error) => console.error("The upgrades ended early", error));
  markUpgradeMigrationsFinished();
}

/**
 * Each step is noted when it is done, so that a failure only puts off the rest until the next start. A knowledge base that
 * was made by this version needs no step.
 */
export function runUpgradeMigration(
  knowledgeBaseId: string,
  upgrades?: ReadonlyMap<number, GlobalUpgrade>,
): Promise<void> {
  return withLock(`upgrade:${knowledgeBaseId}`, async () => {
    await runMissingIfOlder(knowledgeBaseId, upgrades);
    const isLeft = Object.keys(linksToName.getNonReactive({ owner: knowledgeBaseId })).length > 0;
    if (isLeft) inBackground(import("./link_titles.ts").then(({ nameLinks }) => nameLinks(knowledgeBaseId)));
  });
}

async function runMissingIfOlder(
  knowledgeBaseId: string,
  upgrades: ReadonlyMap<number, GlobalUpgrade> | undefined,
): Promise<void> {
  try {
    // What other devices have done and written is still arriving after the first sign-in.
    await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: knowledgeBaseId, strictFirstSignup: true });
    await getZibCollection(knowledgeBaseId).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    if (isDone(GLOBAL_UPGRADE_VERSION, knowledgeBaseId)) return await upgradeNotesOfThisDevice(knowledgeBaseId);
    const madeBy = versionThatMade(knowledgeBaseId);
    if (!madeBy) {
      if (!isDone(BEGUN, knowledgeBaseId) && !(await holdsOlderRecords(knowledgeBaseId))) {
        await markDone(GLOBAL_UPGRADE_VERSION, knowledgeBaseId);
        return;
      }
      await markDone(BEGUN, knowledgeBaseId);
    }
    const steps = upgrades ?? (await import("./global_upgrades.ts")).globalUpgrades;
    await runMissing(knowledgeBaseId, madeBy, steps);
  } catch (error) {
    console.error(`The upgrades of ${knowledgeBaseId} go on at the next start`, error);
  }
}

/** A knowledge base that was new for an earlier version needs only the steps that came later. 0 for one that is older. */
function versionThatMade(knowledgeBaseId: string): number {
  if (isDone(BEGUN, knowledgeBaseId)) return 0;
  for (let version = GLOBAL_UPGRADE_VERSION; version >= FIRST_MARK; version--) {
    if (isDone(version, knowledgeBaseId)) return version;
  }
  return 0;
}

async function runMissing(
  knowledgeBaseId: string,
  madeBy: number,
  upgrades: ReadonlyMap<number, GlobalUpgrade>,
): Promise<void> {
  if (!madeBy) await changePowerupFormat(knowledgeBaseId);
  for (const [version, { action }] of upgrades) {
    if (version <= madeBy || isDone(version, knowledgeBaseId)) continue;
    await action({ knowledgeBaseId });
    await markDone(version, knowledgeBaseId);
  }
}

/** Another device has done the steps. This one may have notes that it wrote offline with an earlier version. */
async function upgradeNotesOfThisDevice(knowledgeBaseId: string): Promise<void> {
  const isDoneHere = UserDataStore.may2026CriticalPowerupMigrationDoneOnDevice;
  const options = { owner: knowledgeBaseId };
  if (!backendBaseUrl || (await isDoneHere.getFromDb(options))) return;
  if (await holdsOlderRecords(knowledgeBaseId, readAside)) await changePowerupFormat(knowledgeBaseId);
  else await isDoneHere.set(true, options);
}

async function changePowerupFormat(knowledgeBaseId: string): Promise<void> {
  const { runMay2026CriticalPowerupMigrationOnDeviceIfNeeded } = await import("./powerup_format.ts");
  try {
    await runMay2026CriticalPowerupMigrationOnDeviceIfNeeded({ knowledgeBaseId });
  } catch (error) {
    console.error("may2026 critical migration at startup failed", error);
  }
}

const isDone = (version: number, owner: string) =>
  UserDataStore.hasRunGlobalMigrationUpToVersion(version).getNonReactive({ owner });
const markDone = (version: number, owner: string) =>
  UserDataStore.hasRunGlobalMigrationUpToVersion(version).set(true, { owner });

async function holdsOlderRecords(knowledgeBaseId: string, read = execQuery): Promise<boolean> {
  const text = "SELECT 1 FROM quanta WHERE coalesce(doc ->> 'v', 0) < ? LIMIT 1";
  return (await read(knowledgeBaseId, { text, values: [RECORD_VERSION] })).length > 0;
}
