import { Tracker } from "#client/runtime/tracker.ts";
import { Env } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { Accounts, isAdministrator } from "../account/accounts.ts";
import type { ExperimentKey } from "./experiment_keys.ts";

const STORED_BEFORE_KEY = "devOverrideExperiment.";
/** Holds the account that a link for trying out an experiment has made on this device. */
const RANDOM_ACCOUNT_EXPERIMENT_USER_ID = "randomAccountExperimentUserId";

export const experimentOverridesDependency = new Tracker.Dependency();

const storedByKey = new Map<ExperimentKey, boolean | undefined>();

/** Puts this device into an experiment or takes it out, where `canUseExperimentOverrides` says so. */
export function setExperimentOverride(key: ExperimentKey, value: boolean): void {
  localStorageIfAny()?.setItem(STORED_BEFORE_KEY + key, String(value));
  storedByKey.set(key, value);
  experimentOverridesDependency.changed();
}

/** Nothing when the account's own membership counts. Reactive. */
export function getExperimentOverride(key: ExperimentKey, userId = Accounts.userId()): boolean | undefined {
  if (Env.isWorker) return undefined;
  experimentOverridesDependency.depend();
  const stored = readStored(key);
  // Tests and the gallery must not depend on who is in which experiment.
  if (Env.app.isAutomatedRun || Env.app.isComponentGallery) return stored === true;
  return userId && userId === Accounts.userId() && canUseExperimentOverrides() ? stored : undefined;
}

export function canUseExperimentOverrides(): boolean {
  return (
    Env.deploy.isDevelopment ||
    isAdministrator() ||
    readLocalStorage(RANDOM_ACCOUNT_EXPERIMENT_USER_ID) === Accounts.userId()
  );
}

function readStored(key: ExperimentKey): boolean | undefined {
  if (!storedByKey.has(key)) {
    const text = readLocalStorage(STORED_BEFORE_KEY + key);
    storedByKey.set(key, text === null ? undefined : text === "true");
  }
  return storedByKey.get(key);
}
