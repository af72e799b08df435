import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { dailyDocTimestamp } from "./daily_dates.ts";
import { multipleChoiceCards, removeExamDates } from "./decks.ts";
import { pdfPageMigration } from "./files.ts";
import { migrateClozeHintsPlugin, removeClozeHintsPowerup } from "./line_texts.ts";
import { inCards } from "./needs.ts";
import {
  dontShowAutomaticSearchPortals,
  editLaterCreationDate,
  migrateHiddenColumnsToBeASearchPortalProperty,
} from "./search_portals.ts";
import { fixKBList, mergeDupeUserDatItems } from "./settings.ts";
import {
  migrateAutoTemplateToNewSystem,
  migrateOldTagListsToFlatListsAndTemplates,
  migrateOldTemplatesToTags,
  migrateTemplates,
} from "./tags_and_templates.ts";
import type { UpgradeContext } from "./upgrade_step.ts";

/** What people who help a user run from the console of a window, by the names that they know. */
export const upgradesByHand = {
  dailyDocTimestampMigration: dailyDocTimestamp,
  dontShowAutomaticSearchPortals,
  editLaterCreationDate,
  // Where drawings are saved.
  fixDuplicateDrawingItems: ({ knowledgeBaseId }: UpgradeContext) =>
    heavyWorkerFunctions.fixDuplicateDrawingItems(knowledgeBaseId),
  fixKBList,
  mergeDupeUserDataItems: mergeDupeUserDatItems,
  migrateAutoTemplateToNewSystem,
  migrateClozeHintsPlugin,
  migrateHiddenColumnsToBeASearchPortalProperty,
  migrateOldTagListsToFlatListsAndTemplates,
  migrateOldTemplatesToTags,
  migrateRepetitionDateStringsToEpoch: inCards("migrateRepetitionDateStringsToEpoch"),
  migrateTemplates,
  migrateToAnkiSM2: inCards("migrateToAnkiSM2"),
  multipleChoiceCardsMigration: multipleChoiceCards,
  pdfPageMigration,
  removeClozeHintsPowerup,
  removeExamDates,
  setCardMasteryLevelMigration: inCards("setCardMasteryLevel"),
};
