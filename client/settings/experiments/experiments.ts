/*
 * Decides whether an account or this device is in an experiment, and which arm of a test applies.
 * An override is asked first; without one, local experiments follow the device's visitor id and
 * the others the list in the signed-in account.
 */
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Env } from "#libs/shared/env.ts";
import { Accounts } from "../account/accounts.ts";
import { AB_N_TESTS, getLocalExperimentVisitorId, getLocalTestGroup } from "./ab_tests.ts";
import { EXPERIMENTS, ExperimentStorageKind } from "./experiment_definitions.ts";
import type { ExperimentKey } from "./experiment_keys.ts";
import { forceShowExperimentsFlag, getExperimentOverride } from "./experiment_overrides.ts";

export interface MembershipOptions {
  /** Also on another kind of device than it was made for. */
  anyDevice?: boolean;
}

/** Reactive. */
export function isInExperiment(key: ExperimentKey, userId = Accounts.userId(), options?: MembershipOptions): boolean {
  const { enabled, type, activeFrom = 0, activeUntil = Number.POSITIVE_INFINITY, isForComputers } = EXPERIMENTS[key];
  const now = currentTimeMs();
  // Without dates the range runs from 0 to infinity, so the experiment is active.
  const isActive = activeFrom <= now && now < activeUntil;
  const override = getExperimentOverride(key, userId);
  // False is an answer too, hence the comparison with undefined. A true override skips the checks
  // of enabled, device and assignment below, but still needs the dates or the force flag.
  if (override !== undefined) return override && (isActive || forceShowExperimentsFlag.getReactive());
  if (!enabled || !isActive) return false;
  if (isForComputers && Env.mobile.isPhoneOrTablet && !options?.anyDevice) return false;
  return type === ExperimentStorageKind.Local ? isArmOfDevice(key) : isAssignedToAccount(key, userId);
}

/** In a view component, for the signed-in account. */
export function useIsInExperiment(key: ExperimentKey): boolean {
  return useTrackerReactive(() => isInExperiment(key), [key], `useIsInExperiment.${key}`);
}

/** Reactive. Nothing for somebody who is not in the test. */
export function getTestExperimentForUser(testName: string, userId = Accounts.userId()): ExperimentKey | undefined {
  const { type, arms } = AB_N_TESTS[testName];
  // With several arms overridden to true, the first in the list wins.
  const overridden = arms.find((arm) => getExperimentOverride(arm, userId));
  if (overridden) return overridden;
  if (type === ExperimentStorageKind.Local) return getLocalTestGroup(testName, getLocalExperimentVisitorId());
  return arms.find((arm) => isInExperiment(arm, userId));
}

function isArmOfDevice(key: ExperimentKey): boolean {
  // A key that is in no test gives false. With two arms, a visitor at fraction 0.7 gets index
  // floor(1.4) = 1, the second arm.
  return Object.entries(AB_N_TESTS).some(
    ([name, { arms }]) => arms.includes(key) && getLocalTestGroup(name, getLocalExperimentVisitorId()) === key,
  );
}

/** A backend tells with the account which experiments it is in. */
function isAssignedToAccount(key: ExperimentKey, userId: string | undefined): boolean {
  const user = Accounts.user();
  // Only the signed-in account's list is known, so any other id gives false.
  return user !== undefined && user._id === userId && user.experiments.includes(key);
}
