import { recordDeviceNameForGoals } from "#client/cards/goals/device_names.ts";
import { createGlobalSchedulerIfDoesntExist } from "#client/cards/schedulers/scheduler_collection.ts";
import { watchForFreeStreakDay } from "#client/cards/streaks/free_day.ts";
import { followWaitingImages } from "#client/editor/images/web_images.ts";
import { getZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { checkOrphansInBackground } from "#client/model/repairs/orphans.ts";
import { upgradeKnowledgeBase } from "#client/model/upgrades/upgrade_runner.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { answerAssistants } from "#client/pages/assistant/answer_assistants.ts";
import { watchForGamepads } from "#client/pages/banners/gamepad_notice.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { failures } from "#client/runtime/needs.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { afterFirstTicks } from "#client/runtime/window/app_start.ts";
import { prepSearchCache } from "#client/search/search_cache.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { repairNestedActionCounters } from "#client/settings/usage/click_counts.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { trimUserDebugInfo } from "#client/settings/user_debug_info.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { followOtherWriters } from "#client/storage/worker/other_writers.ts";
import { bringEmojiFont } from "#client/ui/theme/emoji_font.ts";
import { offerApplicationMenu } from "#client/window/application_menu/application_menu.ts";
import { campaignAtStart, router } from "#client/window/routes/page_router.ts";
import { showCustomStyles } from "#client/window/screen/custom_css.ts";
import { ignoreSecondPresses } from "#client/window/screen/second_presses.ts";
import { offerTabMigration } from "#client/window/tabs/legacy_tabs.ts";
import { tellAgainOfMissingRows } from "#client/window/trouble/missing_rows.ts";
import { followUpdates } from "#client/window/updates/follow_updates.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { recordAcquisitionSource } from "./acquisition_source.ts";
import { defineConsoleGlobals } from "./console_globals.ts";
import { makeDailyBackups } from "./daily_backup.ts";
import { checkRedirectToConsentPage } from "./routes/required/consent_check.ts";
import { prepareOnboardingRedirects } from "./routes/required/prepare_onboarding.ts";
import { registerLinkedRoutes } from "./routes/routes.tsx";
import { trackSignUpOrSignIn } from "./sign_in_bookkeeping.ts";
import { followDateFormat } from "./titles_of_days.ts";

/** Looking for them goes through every note: not while somebody waits for the first page. */
const ORPHANS_AFTER_MS = 30_000;

/** Behind the first screen. */
export function runStartUpJobs(knowledgeBaseId: KnowledgeBaseId): void {
  defineConsoleGlobals();
  followOtherWriters();
  void startKnowledgeBase(knowledgeBaseId);
  // The runner of jobs has reported a failure.
  runInitialLoadJobs(knowledgeBaseId).catch(() => {});
  void runAppStartupJobs();
  void saveTimeZone();
  void recordDeviceNameForGoals();
  watchForFreeStreakDay();
  watchForGamepads();
  ignoreSecondPresses();
  void followDateFormat();
  offerTabMigration().catch((error) => failures().report(error, "taking over the tabs of a plugin"));
  followUpdates();
  offerApplicationMenu();
  void registerLinkedRoutes();
  answerAssistants();
  makeDailyBackups(knowledgeBaseId);
  afterFirstTicks(() => void showCustomStyles());
  afterFirstTicks(followWaitingImages);
  afterFirstTicks(tellAgainOfMissingRows);
  bringEmojiFont();
}

/** What a knowledge base needs when it opens. At a first start, the window comes before the search index. */
async function startKnowledgeBase(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  await getTinygraphForCurrentKB(knowledgeBaseId).waitUntilLoaded();
  afterFirstTicks(() => {
    void prepSearchCache(knowledgeBaseId);
    void createGlobalSchedulerIfDoesntExist(knowledgeBaseId);
    void upgradeKnowledgeBase(knowledgeBaseId).then(() =>
      setTimeout(() => void checkOrphansInBackground(knowledgeBaseId), ORPHANS_AFTER_MS),
    );
  });
}

const finishedSignUpFirstLoad = createSetting({
  key: "finishedSignUpFirstLoad",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** A new account needs them at once. On any other start they have most likely been done, and the user goes first. */
const INITIAL_JOBS_AFTER_MS = 5000;

function runInitialLoadJobs(knowledgeBaseId: KnowledgeBaseId): Promise<void> {
  return runJob("initialLoad", "runInitialLoadJobs-noSpinner", { dontSetDatabaseErrors: true }, async () => {
    // What another device has made must not be made once more.
    await getZibCollection(knowledgeBaseId).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    if (await finishedSignUpFirstLoad.getFromDb()) await sleep(INITIAL_JOBS_AFTER_MS);
    // Merges those that several devices have made. The first daily document makes a missing one.
    await getZibForPowerup(BuiltInPowerupCode.DailyDocument, knowledgeBaseId, { onlyFind: true });
    await finishedSignUpFirstLoad.set(true, NOT_FOR_UNDO);
  });
}

/** What concerns the account, whichever knowledge base is open. */
async function runAppStartupJobs(): Promise<void> {
  recordAcquisitionSource(campaignAtStart, document.referrer);
  await UserDataStoreUtils.waitUntilLoaded();
  await Promise.all([
    recordDesktopAppVersion(),
    trackSignUpOrSignIn(),
    repairNestedActionCounters(),
    trimUserDebugInfo(),
    checkRedirectToConsentPage(),
    prepareOnboardingRedirects(router),
  ]);
}

const timeZone = createSetting<string>({ key: "timeZone", syncType: SettingSyncType.Sync });

/** For whoever reminds the user while the application is closed. */
async function saveTimeZone(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded();
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  if (timeZone.getNonReactive() !== here) await timeZone.set(here, NOT_FOR_UNDO);
}

/** Remembers since when this version runs here. The first version ever has no such time. */
async function recordDesktopAppVersion(): Promise<void> {
  const { lastUpdatedDesktopApp } = UserDataStore;
  const last = lastUpdatedDesktopApp.getNonReactive();
  if (last?.version === AppVersion) return;
  await lastUpdatedDesktopApp.set({ timestamp: last ? currentTimeMs() : null, version: AppVersion }, NOT_FOR_UNDO);
}
