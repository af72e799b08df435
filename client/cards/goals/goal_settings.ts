import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { createNestedSetting, createSetting } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";

const { LocalKB, Sync, SyncKB } = SettingSyncType;

/** What the user and the application keep about goals, for each day and device where it says "Nested" or "ByDevice". */
export const goalSettings = {
  maxDailyTarget: coreUserSettings.maxDailyTarget,
  newCardsPerDay: coreUserSettings.newCardsPerDay,
  streakGoalMode: coreUserSettings.streakGoalMode,
  dailyGoalNested: coreUserSettings.dailyGoalNested,
  numberOfActionsInQueueByDevice: coreUserSettings.numberOfActionsInQueueByDevice,
  needToLearnCardsLearnedForFirstTimeByDevice: coreUserSettings.needToLearnCardsLearnedForFirstTimeByDevice,
  timeInQueueByDevice: coreUserSettings.timeInQueueByDevice,
  practicedByScopeNested: coreUserSettings.practicedByScopeNested,
  /** By day alone. */
  scoreCountsPerDay: coreUserSettings.scoreCountsPerDay,
  /** True for each day that counts for the streak. */
  dailyDontBreakTheChainNested: UserDataStore.dailyDontBreakTheChainNested,
  /** When the last of those days was earned here, in milliseconds. Other devices may be in another time zone. */
  lastStreakCreditTime: createSetting<number>({ key: "lastStreakCreditTime", syncType: LocalKB, defaultValue: 0 }),
  /** By day and exam deck. */
  examGoalSatisfiedNested: createNestedSetting<ExamGoalMark>({
    key: "examGoalSatisfiedNested",
    syncType: SyncKB,
    defaultValue: null,
  }),
  needToLearnLearnedByExamNested: createNestedSetting<Record<string, number>>({
    key: "needToLearnLearnedByExamNested",
    syncType: SyncKB,
    defaultValue: {},
  }),
  /** By exam deck. */
  examDailyGoalChangeDismissals: createNestedSetting<{ dateBucket: string; cardCount: number }>({
    key: "examDailyGoalChangeDismissals",
    syncType: SyncKB,
    defaultValue: {},
  }),
  /** By type of warning. */
  examWarningsNested: createNestedSetting<any[]>({ key: "examWarningsNested", syncType: SyncKB, defaultValue: null }),
  onlyTwoFlashcardButtons: createSetting<"always" | "in-practice-all" | "never">({
    key: "onlyTwoFlashcardButtons",
    syncType: SyncKB,
    defaultValue: "in-practice-all",
  }),
  hasSeenMoreGradingsTooltip: createSetting<boolean>({
    key: "hasSeenMoreGradingsTooltip",
    syncType: Sync,
    defaultValue: false,
  }),
  showFourButtons: createSetting<boolean>({ key: "expandShowFourButtonsDec2025Experiment", syncType: Sync }),
};

/** Why an exam's part of a day is done although fewer cards were practised. "left": it is not, but the user wants no more of it. */
export interface ExamGoalMark {
  reason: "goal_met" | "no_due_cards" | "buried" | "left";
  setAt: number;
}
