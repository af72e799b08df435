import { Tracker } from "#client/runtime/tracker.ts";
import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import { Env } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { Accounts, isStaffAccount } from "../account/accounts.ts";
import type { ExperimentKey } from "./experiment_keys.ts";

const STORED_BEFORE_KEY = "devOverrideExperiment.";
/** Holds the account that a link for trying out an experiment has made on this device. */
const RANDOM_ACCOUNT_EXPERIMENT_USER_ID = "randomAccountExperimentUserId";

export const experimentOverridesDependency = new Tracker.Dependency();

/** While it is set, an override also turns on an experiment that has ended or not yet begun. */
export const forceShowExperimentsFlag = new WaitableFlag("forceShowExperimentsInDevFlag_DUPE_1");

const tryOutAccountId = readLocalStorage(RANDOM_ACCOUNT_EXPERIMENT_USER_ID);
const storedByKey = new Map<ExperimentKey, boolean | undefined>();

/** Puts this device into an experiment or takes it out. It counts for staff, and for the account of a try-out. */
export function setExperimentOverride(key: ExperimentKey, value: boolean): void {
  if (isUnderTest()) forceShowExperimentsFlag.set(true);
  storeExperimentOverride(key, value);
  experimentOverridesDependency.changed();
}

export function storeExperimentOverride(key: ExperimentKey, value: boolean): void {
  localStorageIfAny()?.setItem(STORED_BEFORE_KEY + key, String(value));
  storedByKey.set(key, value);
}

/** Nothing when the account's own membership counts. Reactive. */
export function getExperimentOverride(key: ExperimentKey, userId = Accounts.userId()): boolean | undefined {
  if (Env.isWorker) return undefined;
  experimentOverridesDependency.depend();
  const stored = readStored(key);
  if (isUnderTest()) return stored === true;
  if (!userId || userId !== Accounts.userId()) return undefined;
  return canUseExperimentOverrides(userId) || userId === tryOutAccountId ? stored : undefined;
}

export function canUseExperimentOverrides(userId = Accounts.userId()): boolean {
  return Env.deploy.isDevelopment || isStaffAccount(userId);
}

/** Tests and the gallery must not depend on who is in which experiment. */
function isUnderTest(): boolean {
  return Env.app.isAutomatedRun || Env.app.isComponentGallery;
}

function readStored(key: ExperimentKey): boolean | undefined {
  if (!storedByKey.has(key)) {
    const text = readLocalStorage(STORED_BEFORE_KEY + key);
    storedByKey.set(key, text === null ? undefined : text === "true");
  }
  return storedByKey.get(key);
}
