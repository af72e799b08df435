import { isListed } from "#client/import_export/backup/listed_notes.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import {
  RANDOM_ACCOUNT_RECORDER_USER_ID,
  RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID,
} from "#client/pages/account/generated_account_keys.ts";
import {
  areFirstStepsOver,
  isOnboardingDue,
  onboardingSettings,
  pendingOnboardingRedirects,
} from "#client/pages/account/onboarding_state.ts";
import { noteSummaries } from "#client/pages/notes/note_summaries.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { signedUpOnThisDevice } from "#client/settings/account/account_facts.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getTaskCount } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { knownKnowledgeBases } from "#client/window/open_knowledge_base.ts";
import type { Router } from "#client/window/routes/router.ts";
import { Env } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** Older accounts began before there was an onboarding. */
const ONBOARDING_SINCE = Date.UTC(2023, 8, 30);
const LONGEST_ABSENCE_DAYS = 60;
/** Who has made so many cards has not forgotten how. */
const CARDS_OF_A_HABIT = 100;

type Navigation = Pick<Router, "has">;

/**
 * Once after the start: finds out whether the account is new, or back after a long time. Without an account nobody is kept from
 * their notes, and neither is who has some.
 */
export async function prepareOnboardingRedirects(router: Navigation): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ strictFirstSignup: !signedUpOnThisDevice });
  const isForced = readLocalStorage("forceUserNeedsResurrecting") === "true";
  const hasAccount = SignInStore.get() !== undefined;
  const isBack = hasAccount && (isForced || (!signedUpOnThisDevice && needsReActivation()));
  if (isBack) await enableReActivationOnboarding();
  // Only now: the question was how long ago the time before was.
  await onboardingSettings.lastActiveTime.set(currentTimeMs(), NOT_FOR_UNDO);
  if (readLocalStorage(RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID) === Accounts.userId()) await skipOnboarding();

  if (!hasAccount) return;
  if (readLocalStorage(RANDOM_ACCOUNT_RECORDER_USER_ID) === Accounts.userId())
    void import("#client/pages/account/offered_recording.ts").then(({ offerRecording }) => offerRecording());
  if (!signedUpOnThisDevice && (Accounts.user()?.createdAt?.getTime() ?? 0) <= ONBOARDING_SINCE) return;
  const isReturning = onboardingSettings.isResurrectingUser.get();
  const mayBeNew = !isReturning && !Env.mobile.mode.isPhone && !Env.app.isAutomatedRun;
  if (!mayBeNew || !router.has("Dec2025OnboardingExperiment3") || areFirstStepsOver()) return;
  // Another knowledge base of theirs may be empty.
  if (await hasNotes()) await onboardingSettings.status.set("SKIPPED", NOT_FOR_UNDO);
  else if (!mayHaveNotesElsewhere()) pendingOnboardingRedirects.onboardingDec2025Experiment3.set(true);
}

/** Whoever asks for the first steps by their address gets them only as long as they are the first. */
export const areFirstStepsWanted = async (): Promise<boolean> =>
  isOnboardingDue() || (!areFirstStepsOver() && !mayHaveNotesElsewhere() && !(await hasNotes()));

/**
 * Notes are only read where they are shown. After a sign-in that may be an empty knowledge base of this computer, while
 * those of the account are full. And nobody makes a further one before the first note.
 */
function mayHaveNotesElsewhere(): boolean {
  if (!SignInStore.get()) return knownKnowledgeBases().length > 1;
  const isOwnShown = currentKnowledgeBaseId() === Accounts.userId();
  return !(isOwnShown || signedUpOnThisDevice) || knownKnowledgeBases().length > 2;
}

/** On a new device they come from the server first. */
async function hasNotes(): Promise<boolean> {
  await getZibCollection(
    currentKnowledgeBaseId(),
  ).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  const notes = await noteSummaries.ask(await getTinyGraphAsync(currentKnowledgeBaseId()));
  return notes.some(isListed);
}

/** Ask when the account's settings have loaded. */
function needsReActivation(): boolean {
  const { lastActiveTime, reActivationDates } = onboardingSettings;
  const lastActivity = lastActiveTime.get() ?? Accounts.user()?.createdAt?.getTime();
  const isRecent = (time: number) => Math.floor((currentTimeMs() - time) / ONE_DAY_MS) <= LONGEST_ABSENCE_DAYS;
  // Of whom nothing is known, nobody can say that they were away.
  return lastActivity !== undefined && !isRecent(lastActivity) && !reActivationDates.get().some(isRecent);
}

async function enableReActivationOnboarding(): Promise<void> {
  const teachesAgain = getTaskCount(Trackables.createCard) < CARDS_OF_A_HABIT;
  await writeGuarantee("enableReActivationOnboarding", { pauseUndoRedo: true }, async () => {
    await onboardingSettings.isResurrectingUser.set(true);
    await onboardingSettings.isResurrectingUserTeachCardsAgain.set(teachesAgain);
    await onboardingSettings.reActivationDates.set((dates) => [...dates, currentTimeMs()]);
  });
  (await import("#client/pages/landing/welcome_back.tsx")).showWelcomeBack(teachesAgain);
  await onboardingSettings.showedWelcomeBackSlide.set(true, NOT_FOR_UNDO);
}

async function skipOnboarding(): Promise<void> {
  await Promise.all([
    onboardingSettings.status.set("SKIPPED", NOT_FOR_UNDO),
    onboardingSettings.hasClickedSidebarCreateButton.set(true, NOT_FOR_UNDO),
    onboardingSettings.onboardingDec2025FolderInfographicClosed.set(true, NOT_FOR_UNDO),
    onboardingSettings.onboardingDec2025UploadPillTooltipClosed.set(true, NOT_FOR_UNDO),
  ]);
  localStorageIfAny()?.removeItem(RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID);
}
