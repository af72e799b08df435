/*
 * Checks who counts as a member of an experiment once account, device, dates and overrides are
 * combined. The tests replace the signed-in account and parts of the environment with spies, then
 * ask the real membership functions.
 */
import { afterEach, expect, test, vi } from "vitest";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { Env } from "#libs/shared/env.ts";
import { Accounts } from "../account/accounts.ts";
import { getExperimentRolloutFraction } from "./ab_tests.ts";
import { ExperimentKeys } from "./experiment_keys.ts";
import { forceShowExperimentsFlag, setExperimentOverride } from "./experiment_overrides.ts";
import { getTestExperimentForUser, isInExperiment } from "./experiments.ts";
import {
  isUserInBeautifulQueueExperiment,
  isUserInInteractiveLearnExperiment,
  isUserInMobileInteractiveLearn,
} from "./feature_switches.ts";

const { Nov2026GoogleOneTap, Oct2026AITutorAndBeautifulQueue, Oct2026BeautifulQueueRollout } = ExperimentKeys;

// This puts back the spies only. Overrides and the force flag live in their module and stay set,
// so a test that needs the flag off has to run before the one that sets it.
afterEach(() => vi.restoreAllMocks());

function signIn(account: { experiments?: string[]; roles?: string[] }): void {
  vi.spyOn(Accounts, "user").mockReturnValue({ _id: "me", experiments: [], rights: [], roles: [], ...account });
}

test("an override counts for developers and administrators, only for their own account, and at once", () => {
  // In development everybody may use overrides, which would hide the difference between the two
  // accounts.
  vi.spyOn(Env.deploy, "isDevelopment", "get").mockReturnValue(false);
  signIn({ experiments: [Nov2026GoogleOneTap] });
  const seen: boolean[] = [];
  const reader = Tracker.autorun(() => void seen.push(isInExperiment(Nov2026GoogleOneTap)), "test");
  setExperimentOverride(Nov2026GoogleOneTap, false);
  Tracker.flush();
  // Replacing the account does not wake the reader. The override is set again, with the same
  // value, because that call is what makes it run once more.
  signIn({ experiments: [Nov2026GoogleOneTap], roles: ["staff"] });
  setExperimentOverride(Nov2026GoogleOneTap, false);
  Tracker.flush();
  // In order: the account's own membership, the override ignored for an ordinary account, the
  // override obeyed for staff.
  expect(seen).toEqual([true, true, false]);
  reader.stop();
  setExperimentOverride(Nov2026GoogleOneTap, true);
  expect(isInExperiment(Nov2026GoogleOneTap, "somebody else")).toBe(false);
});

test("one group can belong to some bundles and not to others", () => {
  signIn({ experiments: [Oct2026AITutorAndBeautifulQueue] });
  expect([isUserInBeautifulQueueExperiment(), isUserInInteractiveLearnExperiment()]).toEqual([true, false]);
});

test("on a phone an experiment for computers counts only where the device is not asked about", () => {
  vi.spyOn(Env.mobile, "isPhoneOrTablet", "get").mockReturnValue(true);
  signIn({ experiments: [Oct2026AITutorAndBeautifulQueue] });
  // The second function passes anyDevice, which skips the check for computers; the first does not.
  expect([isUserInBeautifulQueueExperiment(), isUserInMobileInteractiveLearn()]).toEqual([false, true]);
});

test("an experiment that has ended is off, even with an override, until it is forced", () => {
  const key = ExperimentKeys.OldHomePageAug2023;
  signIn({ roles: ["staff"] });
  setExperimentOverride(key, true);
  expect(isInExperiment(key)).toBe(false);
  forceShowExperimentsFlag.set(true);
  expect(isInExperiment(key)).toBe(true);
});

test("the arm of a local test is the device's, whatever the account says, and an override moves it", () => {
  const key = ExperimentKeys.MarketingLawPage;
  signIn({ roles: ["staff"], experiments: [key] });
  // The visitor id is random, so the arm is not known beforehand; the comparison holds for either
  // one.
  expect(isInExperiment(key)).toBe(getTestExperimentForUser("marketingLawPage") === key);
  setExperimentOverride(key, true);
  expect(getTestExperimentForUser("marketingLawPage")).toBe(key);
  // This test goes by account, and the account is in neither of its arms.
  expect(getTestExperimentForUser("learnSidebarOrder")).toBeUndefined();
});

test("a staged release reaches accounts evenly, and others first in each experiment", () => {
  const ids = Array.from({ length: 10_000 }, (_, i) => `user${i}`);
  const tenths = new Array(10).fill(0);
  let sameTenth = 0;
  for (const id of ids) {
    const [a, b] = [Oct2026BeautifulQueueRollout, Nov2026GoogleOneTap].map((key) =>
      Math.floor(getExperimentRolloutFraction(key, id) * 10),
    );
    tenths[a]++;
    if (a === b) sameTenth++;
  }
  // Each tenth should hold about 1000 of the 10,000 ids. Two independent positions also agree in
  // one case out of ten, hence 1000 again; if the key did not enter the hash, all 10,000 would
  // agree. Chance alone deviates by about 30, so 150 leaves ample room.
  for (const count of [...tenths, sameTenth]) expect(Math.abs(count - 1000)).toBeLessThan(150);
});
