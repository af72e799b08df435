/*
 * Declares the settings for daily goals, queues, card limits, search and the device in one object,
 * and adds two getters for settings whose missing value has a meaning. Each entry repeats its
 * property name as the key, picks one of four sync types and mostly gives a default. Some, such as
 * deviceId and spacedRepetitionSchedulerIdKb, are declared without a default, so their readers
 * have to expect that nothing is there. The getters read through the same entries and replace null
 * or undefined, so that their callers receive a plain mode or flag.
 */
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_forms.ts";
import { createNestedSetting, createSetting } from "./setting_definition.ts";

/**
 * Settings that belong together can still differ in type, so go by the entry itself and not by its
 * neighbours: newCardsPerDay is SyncKB, while newCardsMode and staleCardsPerDay are Sync. Both
 * getters at the end pass a knowledge base as owner, and both read settings of type SyncKB.
 */
const { Local, LocalKB, Sync, SyncKB } = SettingSyncType;

/** Scheduling, goals and search. The nested counters have an entry for each day and device. */
export const coreUserSettings = {
  upcomingExams: createSetting<any[]>({ key: "upcomingExams", syncType: Sync, defaultValue: [] }),
  breakMaxSeconds: createSetting<number>({ key: "breakMaxSeconds", syncType: Sync, defaultValue: 20 }),
  dismissLocalChineseText2: createSetting<boolean>({
    key: "dismissLocalChineseText2",
    syncType: LocalKB,
    defaultValue: false,
  }),
  allowWebsitesInSearch: createSetting<boolean>({ key: "allowWebsitesInSearch", syncType: Sync, defaultValue: false }),

  maxDailyTarget: createSetting<number>({ key: "maxDailyTarget", syncType: SyncKB, defaultValue: 30 }),
  activeDailyTargetMode: createSetting<string | null>({
    key: "activeDailyTargetMode",
    syncType: SyncKB,
    defaultValue: null,
  }),
  includeAllCardsInDailyGoal: createSetting<boolean>({
    key: "includeAllCardsInDailyGoal",
    syncType: SyncKB,
    defaultValue: true,
  }),
  dailyGoalNested: createNestedSetting<any>({ key: "dailyGoalNested", syncType: SyncKB, defaultValue: null }),
  streakGoalMode: createSetting<string>({ key: "streakGoalMode", syncType: SyncKB, defaultValue: "fixed_ten" }),
  practicedByScopeNested: createNestedSetting<any>({
    key: "practicedByScopeNested",
    syncType: SyncKB,
    defaultValue: {},
  }),
  scoreCountsPerDay: createNestedSetting<Record<string, number>>({
    key: "scoreCountsPerDay",
    syncType: SyncKB,
    defaultValue: {},
  }),
  timeInQueueByDevice: createNestedSetting<number>({ key: "timeInQueueByDevice", syncType: SyncKB, defaultValue: 0 }),
  numberOfActionsInQueueByDevice: createNestedSetting<number>({
    key: "numberOfActionsInQueueByDevice",
    syncType: SyncKB,
    defaultValue: 0,
  }),
  learningXPByDevice: createNestedSetting<number>({ key: "learningXPByDevice", syncType: Sync, defaultValue: 0 }),
  needToLearnCardsLearnedForFirstTimeByDevice: createNestedSetting<number>({
    key: "needToLearnCardsLearnedForFirstTimeByDevice",
    syncType: SyncKB,
    defaultValue: 0,
  }),
  estimatedTimePerCardSumMs2: createSetting<number>({
    key: "estimatedTimePerCardSumMs2",
    syncType: Sync,
    defaultValue: 0,
  }),
  estimatedTimePerCardCount2: createSetting<number>({
    key: "estimatedTimePerCardCount2",
    syncType: Sync,
    defaultValue: 0,
  }),

  /** The scheduler of cards for which no other one is chosen. */
  spacedRepetitionSchedulerIdKb: createSetting<string>({ key: "spacedRepetitionSchedulerIdKb", syncType: SyncKB }),
  leechThreshold: createSetting<number>({ key: "leechThreshold", syncType: Sync, defaultValue: 4 }),
  /** The hour at which a learning day begins. */
  nextDayStartsAt: createSetting<number>({
    key: "nextDayStartsAt",
    syncType: SyncKB,
    defaultValue: 4,
    // The range includes 0 and excludes 24, so midnight is written as 0: 0, 4 and 23 pass, -1 and
    // 24 fail. Null needs a check of its own because JavaScript compares it as 0, and both
    // comparisons would let it through. NaN and undefined fail the comparisons by themselves.
    validateFn: (hour) => hour !== null && hour >= 0 && hour < 24,
  }),
  /** In minutes. */
  learnAheadLimit: createSetting<number>({ key: "learnAheadLimit", syncType: Sync, defaultValue: 15 }),
  newCardsPerDay: createSetting<number>({ key: "newCardsPerDay", syncType: SyncKB, defaultValue: 30 }),
  newCardsMode: createSetting<string>({ key: "newCardsMode", syncType: Sync, defaultValue: "mix" }),
  newCardsPracticedToday: createSetting<number>({ key: "newCardsPracticedToday", syncType: Sync, defaultValue: 0 }),
  newCardsPracticedTodayDate: createSetting<any>({ key: "newCardsPracticedTodayDate", syncType: Sync }),
  /** The day on which the user last wanted no more new cards than that. */
  declinedExtraNewCardsDate: createSetting<string>({ key: "declinedExtraNewCardsDate", syncType: Sync }),
  /** New and stale cards of that day, once the user has wanted more than its limit. */
  extraCardsWantedToday: createSetting<{ day: string; fresh?: number; stale?: number }>({
    key: "extraCardsWantedToday",
    syncType: Sync,
  }),
  staleCardsPerDay: createSetting<number>({ key: "staleCardsPerDay", syncType: Sync, defaultValue: 30 }),
  staleCardsMode: createSetting<string>({ key: "staleCardsMode", syncType: Sync, defaultValue: "mix" }),
  staleCardsPracticedToday: createSetting<number>({ key: "staleCardsPracticedToday", syncType: Sync, defaultValue: 0 }),
  staleCardsPracticedTodayDate: createSetting<any>({ key: "staleCardsPracticedTodayDate", syncType: Sync }),
  declinedExtraStaleCardsDate: createSetting<string>({ key: "declinedExtraStaleCardsDate", syncType: Sync }),

  searchTokenizer: createSetting<string>({ key: "searchTokenizer", syncType: LocalKB, defaultValue: "default" }),
  deviceId: createSetting<string>({ key: "deviceId", syncType: Local }),
  /** By device id. */
  deviceInfoNested: createNestedSetting<{ name: string; lastSeen: number }>({
    key: "deviceInfoNested",
    syncType: Sync,
    defaultValue: null,
  }),
};

/**
 * The setting's own default is null, which stands for no choice yet, and the mode that counts then
 * is named only here. Code that reads the setting directly has to handle that null itself. Without
 * an owner, undefined is passed on to the setting.
 */
export function getActiveDailyTargetMode(owner?: KnowledgeBaseId): string {
  return coreUserSettings.activeDailyTargetMode.get({ owner }) ?? "empty_each_week";
}

/**
 * The fallback uses ?? because false is a real choice: with || a user who has turned this off
 * would get true again. It gives the same answer as the default of the setting, so the two have to
 * be changed together.
 */
export function getIncludeAllCardsInDailyGoal(owner?: KnowledgeBaseId): boolean {
  return coreUserSettings.includeAllCardsInDailyGoal.get({ owner }) ?? true;
}
