import { useTrackerReactive } from "#client/runtime/tracker_hook.ts";
import { Accounts } from "../account/accounts.ts";
import type { ExperimentKey } from "./experiment_keys.ts";
import { getExperimentOverride } from "./experiment_overrides.ts";

/** Reactive. A backend tells with the account which experiments it is in. */
export function isInExperiment(key: ExperimentKey, userId = Accounts.userId()): boolean {
  const override = getExperimentOverride(key, userId);
  if (override !== undefined) return override;
  const user = Accounts.user();
  return user !== undefined && user._id === userId && user.experiments.includes(key);
}

/** In a view component, for the signed-in account. */
export function useIsInExperiment(key: ExperimentKey): boolean {
  return useTrackerReactive(() => isInExperiment(key), [key], `useIsInExperiment.${key}`);
}

/**
 * Where an account stands in a staged release, from 0 up to 1: the same on every device, spread evenly over accounts and
 * different for each experiment.
 */
export function getExperimentRolloutFraction(key: ExperimentKey, userId: string): number {
  let hash = 0x811c9dc5;
  for (const character of `${key}:${userId}`) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193);
  // The last characters reach only the lower bits so far, and ids often differ in nothing else.
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}
