import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { type AccountRecord, Accounts } from "#client/settings/account/accounts.ts";
import { getExperimentRolloutFraction } from "#client/settings/experiments/ab_tests.ts";
import { ExperimentKeys } from "#client/settings/experiments/experiment_keys.ts";
import { getExperimentOverride } from "#client/settings/experiments/experiment_overrides.ts";
import {
  isBeautifulQueueDefault,
  isUserInBeautifulQueueExperiment,
} from "#client/settings/experiments/feature_switches.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { getTaskCount, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { LOCAL_USER_ID } from "#client/storage/ids/knowledge_base_forms.ts";
import { queueSettings } from "./queue_settings.ts";

/** In which of its two designs practice is shown. All that reads here is reactive. */

export type QueueDisplayMode = "beautiful" | "compact";
/** How a card is drawn. "mixed" is the older way within the "beautiful" design. */
export type QueueContentMode = "beautiful" | "mixed" | "legacy";

const { beautifulIntroPopupPendingForUser, displayMode } = LocalReactiveDataStore.queue;
const ROLLOUT = ExperimentKeys.Oct2026BeautifulQueueRollout;
const ROLLOUT_START = Date.UTC(2026, 9, 27);
const ROLLOUT_SPAN_MS = 28 * 86_400_000;
const SHARE_OF_FIRST_DAY = 0.05;
const ANSWERS_BEFORE_ASKING = 25;

export function getQueueDisplayMode(): QueueDisplayMode {
  const isDefault = () => isBeautifulQueueDefault() || hasBeautifulQueueRolloutReached();
  return displayMode.get() ?? (isDefault() ? "beautiful" : "compact");
}

export const isBeautifulQueueDisplayMode = (): boolean => getQueueDisplayMode() === "beautiful";

export function setQueueDisplayMode(mode: QueueDisplayMode): void {
  const wasBeautiful = isBeautifulQueueDisplayMode();
  if (mode === "compact" && wasBeautiful) void recordUsage(Trackables.BeautifulQueueSwitchedToCompact);
  if (mode === "beautiful" && !wasBeautiful) beautifulIntroPopupPendingForUser.set(Accounts.userId() ?? null);
  displayMode.set(mode);
}

/** The user has come to the new design since the last practice. */
export function isIntroPopupDue(): boolean {
  const pendingFor = beautifulIntroPopupPendingForUser.get();
  const isForUser = pendingFor !== null && pendingFor === Accounts.userId();
  return isForUser && isBeautifulQueueDisplayMode() && !queueSettings.hasSeenBeautifulQueueIntroPopup.get();
}

export function getQueueContentMode(): QueueContentMode {
  if (!isBeautifulQueueDisplayMode()) return "legacy";
  return getBeautifulQueueContent() ? "beautiful" : "mixed";
}

/** Whoever was brought over without asking keeps the cards as they were. */
export function getBeautifulQueueContent(): boolean {
  const wasBroughtOver =
    displayMode.get() === null && hasBeautifulQueueRolloutReached() && isExistingUserReachedByRollout();
  return queueSettings.beautifulQueueContent.get() ?? !wasBroughtOver;
}

/** For the place of an account in the rollout, from 0 up to 1. */
export function rolloutDateForBucket(bucket: number): Date {
  const share = Math.max(0, bucket - SHARE_OF_FIRST_DAY) / (1 - SHARE_OF_FIRST_DAY);
  return new Date(ROLLOUT_START + Math.round(share * ROLLOUT_SPAN_MS));
}

export function beautifulQueueRolloutDate(userId: string): Date {
  return rolloutDateForBucket(getExperimentRolloutFraction(ROLLOUT, userId));
}

export function hasBeautifulQueueRolloutReached(user = accountOnBackend(), now = currentTimeMs()): boolean {
  if (!user) return false;
  return getExperimentOverride(ROLLOUT, user._id) ?? now >= beautifulQueueRolloutDate(user._id).getTime();
}

function isExistingUserReachedByRollout(user = accountOnBackend()): boolean {
  if (!user?.createdAt || isUserInBeautifulQueueExperiment(user._id)) return false;
  return getExperimentOverride(ROLLOUT, user._id) === true || user.createdAt < beautifulQueueRolloutDate(user._id);
}

/** When the user knows from some practice what grades are for, and has not been asked in another way. */
export function isTimeToAskForGradingButtons(): boolean {
  return (
    isBeautifulQueueDisplayMode() &&
    getTaskCount(Trackables.viewCardInQueueGiveFeedback) + 1 >= ANSWERS_BEFORE_ASKING &&
    !queueSettings.hasChosenBeautifulQueueGradingButtons.get() &&
    !queueSettings.hasSeenBeautifulQueueIntroPopup.get()
  );
}

/** The one user of an application without a backend takes part in no rollout. */
function accountOnBackend(): AccountRecord | undefined {
  const user = Accounts.user();
  return user?._id === LOCAL_USER_ID ? undefined : user;
}
