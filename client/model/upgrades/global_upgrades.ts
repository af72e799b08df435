/** The data upgrades of a knowledge base by their numbers. A number is stored when its step is done: never reuse one. */
export interface GlobalUpgrade {
  name: string;
  /** Without one this build cannot do the step, and leaves the knowledge base as it is. */
  action?(context: { knowledgeBaseId: string }): Promise<void>;
}

/** Steps that nobody needs any more. They only hold their numbers. */
const retired = [
  22, 23, 24, 31, 35, 36, 39, 40, 42, 43, 51, 52, 53, 55, 56, 61, 64, 65, 66, 68, 69, 70, 72, 73, 77, 78, 89, 90, 100,
  102, 103, 104,
];

const steps: Record<number, GlobalUpgrade> = {
  19: { name: "legacyGlobalUpdate" },
  20: { name: "fixSuspendedCards" },
  21: { name: "fixImportedCards" },
  25: { name: "fixCorruptedCRT" },
  26: { name: "dailyDocTimestamp" },
  27: { name: "fixZibCardsMissingDerivedFields" },
  28: { name: "fixFractionalIndices" },
  29: { name: "fixLatexWithClozesAfter" },
  30: { name: "revertPowerupNames" },
  32: { name: "ensureHasCreatedAt" },
  33: { name: "mergeDupeUserDatItems" },
  34: { name: "pdfPageNumbers" },
  37: { name: "applyTagsPowerup" },
  38: { name: "setCardMasteryLevel" },
  41: { name: "dailyDocTimestamp2" },
  44: { name: "staleCards" },
  45: { name: "reActivateCards" },
  46: { name: "pdfPageMigration" },
  47: { name: "migrateSRS" },
  48: { name: "codeBlockMigration" },
  49: { name: "migrateYoutubeLinks" },
  50: { name: "fixApplyTagsPowerup" },
  54: { name: "dontShowAutomaticSearchPortals" },
  57: { name: "editLaterCreationDate" },
  59: { name: "deleteTooManySchedulers" },
  60: { name: "migrateTemplates" },
  62: { name: "usedAsTag" },
  63: { name: "reActivateCards2" },
  67: { name: "removeDetachedTransientPortals" },
  71: { name: "reActivateCards3" },
  74: { name: "updateTrackablesForKessaro114NewLeftSidebarTutorials" },
  75: { name: "updateAllPropertyInstancesToBeADescriptor" },
  76: { name: "swapAIEnablementBoolean" },
  79: { name: "keepPathnamesOnlyForCustomDocumentIconURLs" },
  80: { name: "multipleChoiceCards" },
  81: { name: "migrateRepetitionDateStringsToEpoch" },
  82: { name: "removeExamDates" },
  83: { name: "migrateClozeHintsPlugin" },
  84: { name: "checkCards" },
  85: { name: "migrate-previewZibOnHover" },
  86: { name: "fixImportedCards2" },
  87: { name: "clearaiCallLogs" },
  88: { name: "migrateHiddenColumnsToBeASearchPortalProperty" },
  91: { name: "fixCardsWithBadSyncMetadataTimestamps" },
  92: { name: "changeMcqAnswersType" },
  93: { name: "fixBadAiLanguageSetting" },
  94: { name: "convertMcpModelKindToModel" },
  95: { name: "ensureNoUndefinedAiLanguage" },
  96: { name: "checkForChineseText" },
  97: { name: "moveGeneratedFlashcardsToZibField" },
  98: { name: "migrateAudioRecordings" },
  99: { name: "migratePDFTitleGenerationState" },
  101: { name: "fixBadQuizExplanation" },
  105: { name: "migrateStreamingTranscriptionLanguagePreference" },
  106: { name: "fixDuplicateDrawingItems" },
  107: { name: "clearDeprecatedUserDebugInfo" },
  108: { name: "ensureDatePowerupInstancesHaveSingletonKeys" },
  109: { name: "fixLargeDrawingItems" },
  110: { name: "trimDemoHistoryPluginZibData" },
  111: { name: "clearCardCacheForStreakEmails" },
  112: { name: "migrateTextToSpeechVoiceToLocal" },
  113: { name: "deleteTooManySchedulersAgain" },
  114: { name: "migrateLearnPdfContentToChildren" },
  115: { name: "removeDeprecatedOutlineFieldsFromLearnPdfState" },
  116: { name: "migrateAiImageOcclusionFlag" },
  117: { name: "migrateConceptUnderlineLocationSettings" },
  118: { name: "migrateExamSchedulerConfigsToV2" },
  119: { name: "dailyGoalAndCounterCRDT" },
  120: { name: "perKbStreakAndGoals" },
  121: { name: "migrateDocumentSidebarFractionalIndices" },
  122: { name: "may2026PowerupMigration" },
  123: { name: "examLearningPlanCardUnits" },
  124: { name: "splitLearnPdfGenerationSpineOutOfLearnPdfState" },
  125: { name: "flagZibsOfNotYetLearnedCards" },
  126: { name: "examLearningPlan" },
};

for (const number of retired) steps[number] = { name: "retired", action: async () => {} };

/** In the order in which they run. */
export const globalUpgrades: ReadonlyMap<number, GlobalUpgrade> = new Map(
  Object.keys(steps).map((number) => [Number(number), steps[Number(number)]!]),
);

/** A knowledge base that has this number stored needs none of the steps. */
export const GLOBAL_UPGRADE_VERSION = Math.max(...globalUpgrades.keys());
