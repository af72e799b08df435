/*
 * Gathers the definitions of the program's settings in one object, so that callers reach a setting
 * by a property and not by its stored key. Building it reads and writes no values: a definition
 * only carries a key, a sync type and a default, and the store is consulted when a caller uses a
 * method such as `get` or `set`. Some entries are made here, directly or through the small helpers
 * at the end, while others are the very objects of two imported groups. A few are plain objects
 * that group definitions, or functions that make a definition for a given argument, so code that
 * walks the table must expect all these shapes.
 */
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { coreUserSettings } from "./core_user_settings.ts";
import { knowledgeBaseListSettings } from "./knowledge_base_list_settings.ts";
import { createNestedSetting, createSetting } from "./setting_definition.ts";

/**
 * These stand above the table because its entries use them while the module is being evaluated.
 * The sync type is half of a setting's identity: it selects the collection, so one key under two
 * types gives two separate values. "textToSpeechVoice" is declared with Local and again with Sync,
 * and writing one leaves the other as it was.
 */
const { Local, LocalKB, Sync, SyncKB } = SettingSyncType;

/**
 * Shared by `dateFormatting` and `dateFormattingCustom` as what they read while nothing is stored.
 * It is not written to the store by being read, so changing it changes the dates of everyone who
 * never chose a format, while stored choices stay. A stored null is a value too: `get` falls back
 * only when the document is absent, not when its value is null, so readers must handle null
 * themselves.
 */
export const DEFAULT_DATE_FORMAT = "MMMM Do, YYYY";

/**
 * The stored keys and sync types are part of everybody's data: never change one. Entries that end in `LegacyUserLevel` are
 * what accounts had before each knowledge base got a value of its own.
 */
export const settingsTable = {
  // Appearance, documents and knowledge bases
  darkMode: createSetting<"system" | "dark" | "light">({ key: "newDarkMode", syncType: Local, defaultValue: "system" }),
  oldDarkMode: createSetting<boolean>({ key: "darkMode", syncType: Local }),
  migradeDarkModeToDropdown: flag("migradeDarkModeToDropdown", SyncKB),
  dateFormatting: createSetting<string | null>({
    key: "dateFormatting",
    syncType: Sync,
    defaultValue: DEFAULT_DATE_FORMAT,
  }),
  dateFormattingCustom: createSetting<string | null>({
    key: "dateFormattingCustom",
    syncType: Sync,
    defaultValue: DEFAULT_DATE_FORMAT,
  }),
  previewZibOnHover: createSetting<"never" | "queue-and-editor">({
    key: "previewZibOnHoverNew",
    syncType: Sync,
    defaultValue: "never",
  }),
  collapseCompletedTodos: flag("collapseCompletedTodos", Sync),
  enableTodoPage: flag("enableTodoPage", Sync, true),
  showDocumentStatuses: flag("showDocumentStatuses", Sync),
  sidebarConfiguration: createSetting<"pinned_and_unpinned" | "only_pinned" | "draft_finished_pinned">({
    key: "sidebarConfiguration",
    syncType: SyncKB,
    defaultValue: "pinned_and_unpinned",
  }),
  disabledCustomCssAfterRedesign: flag("disabledCSSKessaro1.4", Sync),
  knowledgeBases: knowledgeBaseListSettings.knowledgeBases,
  localKnowledgeBases: knowledgeBaseListSettings.localKnowledgeBases,
  /** Ids in the order that the user gave them. */
  knowledgeBasesOrder: createSetting<string[]>({ key: "knowledgeBasesOrder", syncType: Sync, defaultValue: [] }),
  fixedKBListMarch2024: flag("fixedKBListMarch2024", Local),

  // Goals, streaks and practice counters
  enableDueCardsBadge: flag("enableDueCardsBadge", Sync, true),
  activeDailyTargetMode: coreUserSettings.activeDailyTargetMode,
  activeDailyTargetModeLegacyUserLevel: orNull<string>("activeDailyTargetMode", Sync),
  maxDailyTarget: coreUserSettings.maxDailyTarget,
  maxDailyTargetLegacyUserLevel: orNull<number>("maxDailyTarget", Sync),
  newCardsPerDay: coreUserSettings.newCardsPerDay,
  newCardsPerDayLegacyUserLevel: orNull<number>("newCardsPerDay", Sync),
  nextDayStartsAt: coreUserSettings.nextDayStartsAt,
  nextDayStartsAtLegacyUserLevel: orNull<number>("nextDayStartsAt", Sync),
  streakGoalMode: coreUserSettings.streakGoalMode,
  streakGoalModeLegacyUserLevel: orNull<string>("streakGoalMode", Sync),
  scoreCountsPerDay: coreUserSettings.scoreCountsPerDay,
  scoreCountsPerDayLegacyUserLevel: createNestedSetting<Record<string, number>>({
    key: "scoreCountsPerDay",
    syncType: Sync,
    defaultValue: {},
  }),
  dailyDontBreakTheChainNested: createNestedSetting<any>({ key: "dailyDontBreakTheChainNested", syncType: SyncKB }),
  dailyDontBreakTheChainNestedLegacyUserLevel: createNestedSetting<any>({
    key: "dailyDontBreakTheChainNested",
    syncType: Sync,
  }),
  dailyDontBreakTheChain__DEPRECATED__: createSetting<any>({ key: "dailyDontBreakTheChain", syncType: Sync }),
  dailyGoalNested: coreUserSettings.dailyGoalNested,
  practicedByScopeNested: coreUserSettings.practicedByScopeNested,
  needToLearnCardsLearnedForFirstTimeByDeviceNested: coreUserSettings.needToLearnCardsLearnedForFirstTimeByDevice,
  numberOfActionsInQueueByDeviceNested: coreUserSettings.numberOfActionsInQueueByDevice,
  learningXPByDeviceNested: coreUserSettings.learningXPByDevice,
  timeInQueueByDeviceNested: coreUserSettings.timeInQueueByDevice,
  numberOfActionsInQueueOverTimeNested__DEPRECATED__: createNestedSetting<number>({
    key: "numberOfActionsInQueueOverTime",
    syncType: SyncKB,
    defaultValue: 0,
  }),
  timeInQueueOverTimeNested__DEPRECATED__: createNestedSetting<number>({
    key: "timeInQueueOverTime",
    syncType: SyncKB,
    defaultValue: 0,
  }),
  historicalTargetForCardsNested__DEPRECATED__: {
    amount: historicalTarget("amount", SyncKB),
    uncappedAmount: historicalTarget("uncappedAmount", SyncKB),
    todaysTargetWithoutExamScheduler: historicalTarget("todaysTargetWithoutExamScheduler", SyncKB),
  },
  historicalTargetForCardsNestedLegacyUserLevel__DEPRECATED__: {
    amount: historicalTarget("amount", Sync),
    todaysTargetWithoutExamScheduler: historicalTarget("todaysTargetWithoutExamScheduler", Sync),
  },
  cardCacheForStreakEmails: orNull<any>("cardCacheForStreakEmails", Sync),
  examScheduler: { upcomingExams: coreUserSettings.upcomingExams },
  globalDefaultSpacedRepetitionSchedulerId: coreUserSettings.spacedRepetitionSchedulerIdKb,

  // AI, speech and learning
  enableAIFeatures: flag("enableAIFeatures", Sync, true),
  /** Ids of the features that the user switched off. */
  disabledAiFeatures: createSetting<string[]>({ key: "disabledAiFeatures", syncType: Sync, defaultValue: [] }),
  UNSAFE_DEPRECATED_optOutOfAIFeatures: createSetting<boolean>({ key: "optOutOfAIFeatures", syncType: Sync }),
  overrideAiGenerationLanguage: createSetting<string>({
    key: "overrideAiGenerationLanguage",
    syncType: Sync,
    defaultValue: "en",
  }),
  askAboutAILanguage: flag("askAboutAILanguage", Sync),
  hasSeenAskAboutAILanguage: flag("hasSeenAskAboutAILanguage", Sync),
  aiCallLogs: createSetting<any[]>({ key: "aiCallLogs", syncType: Sync, defaultValue: [] }),
  magicCopyPasteUserOptions: createSetting({
    key: "MagicCopyPasteUserOptions",
    syncType: Sync,
    defaultValue: {
      mergeWithExistingCDFAndPutInPortal: false,
      includeCitations: false,
      levelOfDetail: "balanced",
      numberOfCardsToGenerateForQuiz: 10,
      customInstructions: "",
      studyGoal: "",
      genMode: "flashcards",
      enableDescriptor: false,
      enableCloze: true,
      enableQuestionAnswer: true,
      enableMultilineCard: true,
      enableConcept: true,
      imageUrls: [] as string[],
      /** The default quiz model when absent. */
      quizModel: undefined as string | undefined,
    },
  }),
  showConceptUnderlinesInEditor: flag("showConceptUnderlinesInEditor", Sync),
  showConceptUnderlinesInQueue: flag("showConceptUnderlinesInQueue", Sync, true),
  showConceptUnderlinesInAITutor: flag("showConceptUnderlinesInAITutor", Sync, true),
  /** Whose terms are known: lists that the site has. */
  enableBiologyConceptPopups: flag("enableBiologyConceptPopups", Sync, true),
  enableComputerScienceConceptPopups: flag("enableComputerScienceConceptPopups", Sync, true),
  enablePhysicsConceptPopups: flag("enablePhysicsConceptPopups", Sync, true),
  enableChemistryConceptPopups: flag("enableChemistryConceptPopups", Sync, true),
  enableMedicineConceptPopups: flag("enableMedicineConceptPopups", Sync, true),
  /** Rarer terms of each of them. */
  enableExtraConcepts: flag("enableExtraConcepts", Sync),
  enableAMBOSSConceptPopups: flag("enableAMBOSSConceptPopups", Sync),
  textToSpeechVoice: createSetting<string>({
    key: "textToSpeechVoice",
    syncType: Local,
    defaultValue: "Google US English",
  }),
  textToSpeechVoiceSynced__DEPRECATED__: createSetting<string>({
    key: "textToSpeechVoice",
    syncType: Sync,
    defaultValue: "Google US English",
  }),
  useMultilingualStreamingTranscription: flag("useMultilingualStreamingTranscription", Sync),
  hasExplicitlySetStreamingTranscriptionLanguage: flag("hasExplicitlySetStreamingTranscriptionLanguage", Sync),
  mcqAnswers: createSetting<any>({ key: "mcqAnswers", syncType: Sync }),
  sharedArticleSRSData: createSetting<any>({ key: "sharedArticleSRSData", syncType: Sync }),
  recentlyPracticedArticles: createSetting<any[]>({
    key: "recentlyPracticedArticles",
    syncType: Sync,
    defaultValue: [],
  }),

  // Device, files, search and bookkeeping
  deviceId: coreUserSettings.deviceId,
  daysToKeepNumber: createSetting<number>({ key: "daysToKeepNumber", syncType: Local, defaultValue: 4 }),
  weeksToKeepNumber: createSetting<number>({ key: "weeksToKeepNumber", syncType: Local, defaultValue: 4 }),
  maxDiscBackupFolderSizeInGB: createSetting<number>({
    key: "maxDiscBackupFolderSizeInGB",
    syncType: Local,
    defaultValue: 10,
  }),
  filesWaitingToUpload: createSetting<string[]>({ key: "filesWaitingToUpload", syncType: LocalKB, defaultValue: [] }),
  searchTokenizer: coreUserSettings.searchTokenizer,
  foundLocalChineseText: flag("foundLocalChineseText2", LocalKB),
  userDebugInfo: createSetting<any[]>({ key: "userDebugInfo", syncType: Sync, defaultValue: [] }),
  /** When this computer last got another version of the application. No time: it still has its first one. */
  lastUpdatedDesktopApp: orNull<{ timestamp: number | null; version: string }>("lastUpdatedDesktopApp", Local),
  /** How the user wants to be called. */
  realUserNameForAi: createSetting<string>({ key: "realUserNameForAi", syncType: Sync, defaultValue: "" }),
  firstViewedMCATContentTimestamp: createSetting<number>({ key: "firstViewedMCATContentTimestamp", syncType: Sync }),
  lastViewedMCATContentTimestamp: createSetting<number>({ key: "lastViewedMCATContentTimestamp", syncType: Sync }),
  seenExperimentsNested: createNestedSetting<any>({ key: "seenExperimentsNested", syncType: Sync }),
  /** The developer panel stands in the sidebar on the right. */
  devToolsOpen: flag("devToolsOpen", Sync),
  /** Both float above every screen. */
  openProfiler: flag("openProfiler", Sync),
  testRecorder: { isOpen: flag("testRecorder.isOpen", Sync) },
  /** "auto" shows the row of tabs as long as nobody has decided. */
  enableTabs: createSetting<boolean | "auto">({ key: "enableTabs", syncType: Sync, defaultValue: "auto" }),
  installedPlugins: {
    currentlyInstalled: createNestedSetting<boolean>({ key: "installedPluginsInstalled", syncType: Sync }),
    pluginData: createNestedSetting<any>({ key: "installedPlugins", syncType: Sync }),
  },
  pluginDemoHistoryZibData: createSetting<any[]>({
    key: "plugin|demo_history|zibData",
    syncType: Sync,
    defaultValue: [],
  }),
  hasRunFlatListMigration: flag("hasRunFlatListMigration5", SyncKB),
  // Each version has a flag and a document of its own: 7 gives the key "hasMigratedAccountV7", and
  // setting it leaves version 6 at false. A call makes a new definition, which does no harm to
  // reads and writes because values are found by key and sync type. In a view component, keep one
  // definition across renders, since `useHook` has the definition among its dependencies. While
  // the store is loading, `get` gives false, just as for a migration that has not run; `getFromDb`
  // waits for the stored answer.
  hasRunGlobalMigrationUpToVersion: (version: number) => flag(`hasMigratedAccountV${version}`, SyncKB),
  lateLegacyPracticeDataReconciledOnDevice: flag("lateLegacyPracticeDataReconciledOnDevice", LocalKB),
  may2026CriticalPowerupMigrationDoneOnDevice: flag("may2026CriticalPowerupMigrationDoneOnDevice", LocalKB),
  may2026PowerupMigrationNumAlreadyMigrated: createSetting<number>({
    key: "may2026PowerupMigrationNumAlreadyMigrated",
    syncType: LocalKB,
    defaultValue: 0,
  }),
  // The name becomes part of the stored key as it is, so the same spelling must be used for
  // writing and for reading. The dot does not make this a nested setting: "a" gives a whole
  // document with the key "may2026PowerupTypeChildrenMigrated.a", not an entry in a shared record.
  // Writes for different names therefore take different locks and don't wait for each other.
  may2026PowerupTypeChildrenMigrated: (name: string) => flag(`may2026PowerupTypeChildrenMigrated.${name}`, LocalKB),
};

/** The daily target of a knowledge base that practised before it had one. */
export const INCLUDE_IN_GLOBAL_CAP = "include_in_global_cap";

/**
 * Has to remain a function declaration: the table above calls it during module evaluation, which
 * works because declarations are hoisted, while a constant holding an arrow function would throw
 * there. Without a third argument the flag reads false until something is stored. With true, as
 * for `enableTodoPage`, it reads true until somebody stores false; that false is kept, because
 * `get` tests for a stored document and not for a truthy value.
 */
function flag(key: string, syncType: SettingSyncType, defaultValue = false) {
  // Passing a default selects the overload that gives a plain boolean. `oldDarkMode` has none and
  // so may read as undefined, which tells "never written" from false. Here the two look alike to
  // `get`, and only `getObject` can tell them apart.
  return createSetting<boolean>({ key, syncType, defaultValue });
}

/**
 * For settings where having no value must be visible to the reader: null comes back while nothing
 * is stored, in place of a made-up number or text. No parameter mentions T, so TypeScript cannot
 * infer it, and each caller has to name the type, as in `orNull<number>("maxDailyTarget", Sync)`.
 * Null can also be written on purpose, which `get` reports in the same way as nothing stored.
 */
function orNull<T>(key: string, syncType: SettingSyncType) {
  return createSetting<T | null>({ key, syncType, defaultValue: null });
}

/**
 * Each member is a nested setting with its own document: "amount" gives the key
 * "historicalTargetForCardsNested.amount", and the dot is simply a character of that key. The
 * table asks for "amount" with both SyncKB and Sync, which makes two records that share a key but
 * not a collection. The member is part of the stored key, so renaming one would make existing
 * records unreachable under the new name.
 */
function historicalTarget(member: string, syncType: SettingSyncType) {
  // With null as the default, `getNested` and `getNestedDict` give undefined while nothing is
  // stored, rather than an empty record. Writing needs no record to start from: `setNested` treats
  // a missing value as an empty one, so a first `setNested("a", 12)` sets the path `value.a.v` to
  // 12.
  return createNestedSetting<number>({
    key: `historicalTargetForCardsNested.${member}`,
    syncType,
    defaultValue: null,
  });
}
