/*
 * Starts the work that can wait until the first screen is up. The jobs run side by side: none is
 * awaited, and their order in the list is no promise about which ends first. Jobs that need stored
 * settings wait for these themselves. The heavier work on the knowledge base is put off by some
 * timer ticks, and the search for orphans by a further delay.
 */
import { recordDeviceNameForGoals } from "#client/cards/goals/device_names.ts";
import { createGlobalSchedulerIfDoesntExist } from "#client/cards/schedulers/scheduler_collection.ts";
import { watchForFreeStreakDay } from "#client/cards/streaks/free_day.ts";
import { parkOrphans } from "#client/model/repairs/orphans.ts";
import { upgradeKnowledgeBase } from "#client/model/upgrades/upgrade_runner.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { prepSearchCache } from "#client/search/search_cache.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { UserDataStore, UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { answerAssistants } from "../assistant/answer_assistants.ts";
import { followUpdates } from "../updates/follow_updates.ts";
import { defineConsoleGlobals } from "./console_globals.ts";
import { makeDailyBackups } from "./daily_backup.ts";
import { afterFirstTicks } from "./first_ticks.ts";

/** Looking for them goes through every note: not while somebody waits for the first page. */
const ORPHANS_AFTER_MS = 30_000;

/** Behind the first screen. */
export function runStartUpJobs(knowledgeBaseId: KnowledgeBaseId): void {
  defineConsoleGlobals();
  startKnowledgeBase(knowledgeBaseId);
  void recordDesktopAppVersion();
  void saveTimeZone();
  void recordDeviceNameForGoals();
  watchForFreeStreakDay();
  followUpdates();
  answerAssistants();
  makeDailyBackups(knowledgeBaseId);
}

/** What a knowledge base needs when it opens. */
function startKnowledgeBase(knowledgeBaseId: KnowledgeBaseId): void {
  // Ten one-millisecond timers pass before any of this begins.
  afterFirstTicks(() => {
    void prepSearchCache(knowledgeBaseId);
    void createGlobalSchedulerIfDoesntExist(knowledgeBaseId);
    // The delay counts from the end of the upgrade, not from the start of the application, so the
    // search meets notes in their upgraded form. If the upgrade fails, the search does not run.
    void upgradeKnowledgeBase(knowledgeBaseId).then(() =>
      setTimeout(() => void parkOrphans(knowledgeBaseId), ORPHANS_AFTER_MS),
    );
  });
}

const timeZone = createSetting<string>({ key: "timeZone", syncType: SettingSyncType.Sync });

/** For whoever reminds the user while the application is closed. */
async function saveTimeZone(): Promise<void> {
  // The comparison below needs the stored value, not the state before loading.
  await UserDataStoreUtils.waitUntilLoaded();
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // Writes only a change, so that an ordinary start gives sync nothing to carry. With Europe/Paris
  // stored and Asia/Tokyo here, the new zone is set; at the next start there it is left alone.
  if (timeZone.getNonReactive() !== here) await timeZone.set(here);
}

/** Remembers since when this version runs here. The first version ever has no such time. */
async function recordDesktopAppVersion(): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded();
  const { lastUpdatedDesktopApp } = UserDataStore;
  const last = lastUpdatedDesktopApp.getNonReactive();
  // The same version keeps its old timestamp, which therefore stays the time of its first start
  // and not of the latest.
  if (last?.version === AppVersion) return;
  // With nothing recorded the time is null; when another version is recorded, it is the present
  // time.
  await lastUpdatedDesktopApp.set({ timestamp: last ? currentTimeMs() : null, version: AppVersion });
}
