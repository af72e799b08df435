import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { RECORD_VERSION } from "../zib/new_zib.ts";
import { GLOBAL_UPGRADE_VERSION, type GlobalUpgrade, globalUpgrades } from "./global_upgrades.ts";

/** Search portals wait for it before they run their queries. */
const finishedUpgradeChecks = new WaitableFlag("finishedUpgradeChecks");

export const waitUntilHasFinishedUpgradeChecks = () => finishedUpgradeChecks.waitUntilTrue();
/** For devices and tests that run no upgrades. */
export const markUpgradeMigrationsFinished = () => finishedUpgradeChecks.set(true);

/**
 * Brings a knowledge base of an older version up to date, while the user works. Each step is noted when it is done, so that
 * a failure only puts off the rest until the next start. One that was made by this version needs no step.
 */
export async function runUpgradeMigration(
  knowledgeBaseId: string,
  upgrades: ReadonlyMap<number, GlobalUpgrade> = globalUpgrades,
): Promise<void> {
  try {
    await UserDataStoreUtils.waitUntilLoaded();
    const isDone = (version: number) => UserDataStore.hasRunGlobalMigrationUpToVersion(version);
    const owner = knowledgeBaseId;
    if (isDone(GLOBAL_UPGRADE_VERSION).getNonReactive({ owner })) return;
    if (!(await holdsOlderRecords(knowledgeBaseId))) {
      await isDone(GLOBAL_UPGRADE_VERSION).set(true, { owner });
      return;
    }
    for (const [version, { name, action }] of upgrades) {
      if (isDone(version).getNonReactive({ owner })) continue;
      if (!action) throw new Error(`This version cannot do upgrade ${version}, ${name}`);
      await action({ knowledgeBaseId });
      await isDone(version).set(true, { owner });
    }
  } catch (error) {
    console.error(`The upgrades of ${knowledgeBaseId} go on at the next start`, error);
  } finally {
    markUpgradeMigrationsFinished();
  }
}

async function holdsOlderRecords(knowledgeBaseId: string): Promise<boolean> {
  const text = "SELECT 1 FROM quanta WHERE coalesce(doc ->> 'v', 0) < ? LIMIT 1";
  return (await execQuery(knowledgeBaseId, { text, values: [RECORD_VERSION] })).length > 0;
}
