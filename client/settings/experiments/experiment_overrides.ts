import { Tracker } from "#client/runtime/signals/tracker.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { Env } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { Accounts, isStaffAccount } from "../account/accounts.ts";
import type { ExperimentKey } from "./experiment_keys.ts";

const STORED_BEFORE_KEY = "devOverrideExperiment.";
/** Holds the account that was made on this device after a link for trying out an experiment. */
const RANDOM_ACCOUNT_EXPERIMENT_USER_ID = "randomAccountExperimentUserId";
/** It stands there as long as nobody has made one. */
const NEXT_ACCOUNT = "next";

const experimentOverridesDependency = new Tracker.Dependency();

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

/** Somebody without an account has opened such a link. */
export function tryOutExperiment(key: ExperimentKey): void {
  setExperimentOverride(key, true);
  localStorageIfAny()?.setItem(RANDOM_ACCOUNT_EXPERIMENT_USER_ID, NEXT_ACCOUNT);
}

/** From the next start of the page on, the overrides count for the account if it comes from such a link. */
export function noteNewAccount(userId: string): void {
  if (readLocalStorage(RANDOM_ACCOUNT_EXPERIMENT_USER_ID) !== NEXT_ACCOUNT) return;
  localStorageIfAny()?.setItem(RANDOM_ACCOUNT_EXPERIMENT_USER_ID, userId);
}

function storeExperimentOverride(key: ExperimentKey, value: boolean): void {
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

function canUseExperimentOverrides(userId = Accounts.userId()): boolean {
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
