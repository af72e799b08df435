/*
 * Puts the upgrade steps of the neighbouring modules into one table, by number. The steps still in
 * use are written out with a name and an action, the retired numbers are then filled in with an
 * action that does nothing, and a map is built from both. Nothing is upgraded here: loading the
 * module only makes the table, and whoever reads the map runs the actions. The map is a copy of
 * the table as it stands at that moment, so everything has to be entered before it is built.
 */
import { dailyDocTimestamp, ensureDatePowerupInstancesHaveSingletonKeys } from "./daily_dates.ts";
import {
  fixBadQuizExplanation,
  fixSuspendedCards,
  flagZibsOfNotYetLearnedCards,
  migrateExamSchedulerConfigsToV2,
  multipleChoiceCards,
  removeExamDates,
} from "./decks.ts";
import { recordEarlierUse } from "./earlier_use.ts";
import {
  fixDuplicateDrawingItems,
  fixLargeDrawingItems,
  migrateAudioRecordings,
  migrateLearnPdfContentToChildren,
  migratePDFTitleGenerationState,
  moveGeneratedFlashcardsToZibField,
  pdfPageMigration,
  pdfPageNumbers,
  removeDeprecatedOutlineFieldsFromLearnPdfState,
  splitLearnPdfGenerationSpineOutOfLearnPdfState,
} from "./files.ts";
import { legacyGlobalUpdate } from "./legacy_global_update.ts";
import {
  checkForChineseText,
  codeBlockMigration,
  fixLatexWithClozesAfter,
  keepPathnamesOnlyForCustomDocumentIconURLs,
  migrateClozeHintsPlugin,
} from "./line_texts.ts";
import { migrateYoutubeLinks } from "./link_titles.ts";
import { inCards } from "./needs.ts";
import {
  ensureHasCreatedAt,
  fixFractionalIndices,
  recomputeDerivedFields,
  removeDetachedTransientPortals,
} from "./order_and_times.ts";
import {
  fixCorruptedCRT,
  revertPowerupNames,
  runMay2026CriticalPowerupMigrationOnDeviceIfNeeded,
} from "./powerup_format.ts";
import {
  dontShowAutomaticSearchPortals,
  editLaterCreationDate,
  migrateDocumentSidebarFractionalIndices,
  migrateHiddenColumnsToBeASearchPortalProperty,
} from "./search_portals.ts";
import {
  changeMcqAnswersType,
  clearAiCallLogs,
  clearCardCacheForStreakEmails,
  clearDeprecatedUserDebugInfo,
  convertMcpModelKindToModel,
  ensureNoUndefinedAiLanguage,
  fixBadAiLanguageSetting,
  mergeDupeUserDatItems,
  migrateAiImageOcclusionFlag,
  migrateConceptUnderlineLocationSettings,
  migratePreviewZibOnHover,
  migrateStreamingTranscriptionLanguagePreference,
  migrateTextToSpeechVoiceToLocal,
  swapAIEnablementBoolean,
  trimDemoHistoryPluginZibData,
} from "./settings.ts";
import {
  applyTagsPowerup,
  fixApplyTagsPowerup,
  migrateTemplates,
  repairCopiedTables,
  updateAllPropertyInstancesToBeADescriptor,
  usedAsTag,
} from "./tags_and_templates.ts";
import type { GlobalUpgrade } from "./upgrade_step.ts";

/**
 * Steps that nobody needs any more. They only hold their numbers. 84 does what 45, 63 and 71 did, and 129 what 128 did: many
 * knowledge bases say that they have had that one, and have not.
 */
const retired = [
  22, 23, 24, 31, 35, 36, 39, 40, 42, 43, 45, 51, 52, 53, 55, 56, 61, 63, 64, 65, 66, 68, 69, 70, 71, 72, 73, 77, 78,
  89, 90, 100, 102, 103, 104, 127, 128,
];

/**
 * Several numbers may share one action, so that it runs again where the first number is already
 * done: 26 and 41 both date daily documents, 21 and 86 both repair imported cards, and 59 and 113
 * both delete schedulers. Such an action has to bear a second run; the one for daily documents
 * skips those that have a date. The order matters where steps touch the same data: 34 turns
 * headings into page numbers before 46 looks for pages without one, and 115 drops old outlines
 * from the state that 124 copies from.
 */
const steps: Record<number, GlobalUpgrade> = {
  19: { name: "legacyGlobalUpdate", action: legacyGlobalUpdate },
  20: { name: "fixSuspendedCards", action: fixSuspendedCards },
  21: { name: "fixImportedCards", action: inCards("fixImportedCards") },
  25: { name: "fixCorruptedCRT", action: fixCorruptedCRT },
  26: { name: "dailyDocTimestamp", action: dailyDocTimestamp },
  27: { name: "fixZibCardsMissingDerivedFields", action: recomputeDerivedFields },
  28: { name: "fixFractionalIndices", action: fixFractionalIndices },
  29: { name: "fixLatexWithClozesAfter", action: fixLatexWithClozesAfter },
  30: { name: "revertPowerupNames", action: revertPowerupNames },
  32: { name: "ensureHasCreatedAt", action: ensureHasCreatedAt },
  33: { name: "mergeDupeUserDatItems", action: mergeDupeUserDatItems },
  34: { name: "pdfPageNumbers", action: pdfPageNumbers },
  37: { name: "applyTagsPowerup", action: applyTagsPowerup },
  38: { name: "setCardMasteryLevel", action: inCards("setCardMasteryLevel") },
  41: { name: "dailyDocTimestamp2", action: dailyDocTimestamp },
  44: { name: "staleCards", action: inCards("staleCards") },
  46: { name: "pdfPageMigration", action: pdfPageMigration },
  47: { name: "migrateSRS", action: inCards("migrateSRS") },
  48: { name: "codeBlockMigration", action: codeBlockMigration },
  49: { name: "migrateYoutubeLinks", action: migrateYoutubeLinks },
  50: { name: "fixApplyTagsPowerup", action: fixApplyTagsPowerup },
  54: { name: "dontShowAutomaticSearchPortals", action: dontShowAutomaticSearchPortals },
  57: { name: "editLaterCreationDate", action: editLaterCreationDate },
  59: { name: "deleteTooManySchedulers", action: inCards("deleteTooManySchedulers") },
  60: { name: "migrateTemplates", action: migrateTemplates },
  62: { name: "usedAsTag", action: usedAsTag },
  67: { name: "removeDetachedTransientPortals", action: removeDetachedTransientPortals },
  74: { name: "updateTrackablesForKessaro114NewLeftSidebarTutorials", action: recordEarlierUse },
  75: { name: "updateAllPropertyInstancesToBeADescriptor", action: updateAllPropertyInstancesToBeADescriptor },
  76: { name: "swapAIEnablementBoolean", action: swapAIEnablementBoolean },
  79: { name: "keepPathnamesOnlyForCustomDocumentIconURLs", action: keepPathnamesOnlyForCustomDocumentIconURLs },
  80: { name: "multipleChoiceCards", action: multipleChoiceCards },
  81: { name: "migrateRepetitionDateStringsToEpoch", action: inCards("migrateRepetitionDateStringsToEpoch") },
  82: { name: "removeExamDates", action: removeExamDates },
  83: { name: "migrateClozeHintsPlugin", action: migrateClozeHintsPlugin },
  84: { name: "checkCards", action: inCards("checkCards") },
  85: { name: "migrate-previewZibOnHover", action: migratePreviewZibOnHover },
  86: { name: "fixImportedCards2", action: inCards("fixImportedCards") },
  87: { name: "clearaiCallLogs", action: clearAiCallLogs },
  88: { name: "migrateHiddenColumnsToBeASearchPortalProperty", action: migrateHiddenColumnsToBeASearchPortalProperty },
  91: { name: "fixCardsWithBadSyncMetadataTimestamps", action: inCards("fixCardsWithBadSyncMetadataTimestamps") },
  92: { name: "changeMcqAnswersType", action: changeMcqAnswersType },
  93: { name: "fixBadAiLanguageSetting", action: fixBadAiLanguageSetting },
  94: { name: "convertMcpModelKindToModel", action: convertMcpModelKindToModel },
  95: { name: "ensureNoUndefinedAiLanguage", action: ensureNoUndefinedAiLanguage },
  96: { name: "checkForChineseText", action: checkForChineseText },
  97: { name: "moveGeneratedFlashcardsToZibField", action: moveGeneratedFlashcardsToZibField },
  98: { name: "migrateAudioRecordings", action: migrateAudioRecordings },
  99: { name: "migratePDFTitleGenerationState", action: migratePDFTitleGenerationState },
  101: { name: "fixBadQuizExplanation", action: fixBadQuizExplanation },
  105: {
    name: "migrateStreamingTranscriptionLanguagePreference",
    action: migrateStreamingTranscriptionLanguagePreference,
  },
  106: { name: "fixDuplicateDrawingItems", action: fixDuplicateDrawingItems },
  107: { name: "clearDeprecatedUserDebugInfo", action: clearDeprecatedUserDebugInfo },
  108: { name: "ensureDatePowerupInstancesHaveSingletonKeys", action: ensureDatePowerupInstancesHaveSingletonKeys },
  109: { name: "fixLargeDrawingItems", action: fixLargeDrawingItems },
  110: { name: "trimDemoHistoryPluginZibData", action: trimDemoHistoryPluginZibData },
  111: { name: "clearCardCacheForStreakEmails", action: clearCardCacheForStreakEmails },
  112: { name: "migrateTextToSpeechVoiceToLocal", action: migrateTextToSpeechVoiceToLocal },
  113: { name: "deleteTooManySchedulersAgain", action: inCards("deleteTooManySchedulers") },
  114: { name: "migrateLearnPdfContentToChildren", action: migrateLearnPdfContentToChildren },
  115: {
    name: "removeDeprecatedOutlineFieldsFromLearnPdfState",
    action: removeDeprecatedOutlineFieldsFromLearnPdfState,
  },
  116: { name: "migrateAiImageOcclusionFlag", action: migrateAiImageOcclusionFlag },
  117: { name: "migrateConceptUnderlineLocationSettings", action: migrateConceptUnderlineLocationSettings },
  118: { name: "migrateExamSchedulerConfigsToV2", action: migrateExamSchedulerConfigsToV2 },
  119: { name: "dailyGoalAndCounterCRDT", action: inCards("migrateDailyGoalAndCountersToCRDT") },
  120: { name: "perKbStreakAndGoals", action: inCards("perKbStreakAndGoals") },
  121: { name: "migrateDocumentSidebarFractionalIndices", action: migrateDocumentSidebarFractionalIndices },
  122: { name: "may2026PowerupMigration", action: runMay2026CriticalPowerupMigrationOnDeviceIfNeeded },
  123: { name: "examLearningPlanCardUnits", action: inCards("examLearningPlanCardUnits") },
  124: {
    name: "splitLearnPdfGenerationSpineOutOfLearnPdfState",
    action: splitLearnPdfGenerationSpineOutOfLearnPdfState,
  },
  125: { name: "flagZibsOfNotYetLearnedCards", action: flagZibsOfNotYetLearnedCards },
  126: { name: "examLearningPlan", action: inCards("examLearningPlan") },
  129: { name: "cardsOfClozesInCells", action: inCards("cardsOfClozesInCells") },
  130: { name: "repairCopiedTables", action: repairCopiedTables },
  131: { name: "cardsNeverMade", action: inCards("cardsNeverMade") },
};

// Has to stand between the table and the map: later the map would lack these numbers, and a number
// in both lists would lose its action here. The numbers are added last but don't come last. Keys
// that are whole numbers are listed in ascending order, whenever they were added, so 22 still
// comes between 21 and 25. To retire a step, take its line out of the table and add its number to
// the list. The empty action succeeds at once, so a retired number can be passed like any other.
for (const number of retired) steps[number] = { name: "retired", action: async () => {} };

/**
 * The data upgrades of a knowledge base by their numbers, in the order in which they run. A number is stored when its step
 * is done: never reuse one.
 */
export const globalUpgrades: ReadonlyMap<number, GlobalUpgrade> = new Map(
  Object.keys(steps).map((number) => [Number(number), steps[Number(number)]!]),
);
