import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import { callWindowFunction } from "#client/storage/worker/window_calls.ts";
import { registerWindowFunctions } from "#client/storage/worker/window_functions.ts";
import { service } from "#libs/shared/service.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

type CardStep =
  | "cardsNeverMade"
  | "cardsOfClozesInCells"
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
  | "rewriteExamConfigs"
  | "setCardMasteryLevel"
  | "setSchedulerOwners"
  | "staleCards";

/** The steps that know cards, schedulers and goals. Few sessions ever load them. */
// Filled in client/cards/provide_cards.ts
export const cardUpgrades = service<{ load(): Promise<Record<CardStep, UpgradeAction>> }>("cardUpgrades");

export const inCards =
  (step: CardStep): UpgradeAction =>
  async (context) => {
    const steps = await cardUpgrades().load();
    // On a new device they may come after the notes, which would get new ones.
    await getCardCollection(
      context.knowledgeBaseId,
    ).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
    return steps[step](context);
  };

interface PageTitles {
  /** Nothing for a page without one, or out of reach. */
  titleOf(address: string): Promise<string | undefined>;
}

const PAGE_TITLES = "pageTitles";

/** The steps run in the heavy worker, and only windows can ask sites. */
// Filled nowhere
export const pageTitles = service<PageTitles>(PAGE_TITLES, {
  titleOf: (address) => callWindowFunction(PAGE_TITLES, "titleOf", [address]),
});

export const lendPageTitlesToWorker = ({ titleOf }: PageTitles): void =>
  registerWindowFunctions(PAGE_TITLES, { titleOf });
