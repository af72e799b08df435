import { service } from "#libs/shared/service.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

type CardStep =
  | "checkCards"
  | "deleteTooManySchedulers"
  | "examLearningPlan"
  | "examLearningPlanCardUnits"
  | "fixCardsWithBadSyncMetadataTimestamps"
  | "fixImportedCards"
  | "migrateDailyGoalAndCountersToCRDT"
  | "migrateRepetitionDateStringsToEpoch"
  | "migrateSRS"
  | "migrateToAnkiSM2"
  | "perKbStreakAndGoals"
  | "setCardMasteryLevel"
  | "setSchedulerOwners"
  | "rewriteExamConfigs"
  | "staleCards";

/** The steps that know cards, schedulers and goals. Few sessions ever load them. */
export const cardUpgrades = service<{ load(): Promise<Record<CardStep, UpgradeAction>> }>("cardUpgrades");

export const inCards =
  (step: CardStep): UpgradeAction =>
  async (context) =>
    (await cardUpgrades().load())[step](context);
