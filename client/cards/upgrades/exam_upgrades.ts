import { forEachZibWithPowerup } from "#client/model/upgrades/stored_documents.ts";
import type { UpgradeAction } from "#client/model/upgrades/upgrade_step.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { redistributeRemainingCards, upgradeExamLearningPlanIfNeeded } from "../learning_plan/plan_building.ts";
import { getLearningProjectCards } from "../learning_plan/project_cards.ts";

const { Deck } = BuiltInPowerupCode;
const { ExamConfig } = PowerupSlotCodes.Deck;

/** Plans once counted in sections of documents. The weeks keep their shares. */
export const examLearningPlanCardUnits: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migrateExamLearningPlansToCardUnits", Deck, async (deck) => {
    const config = deck.getPowerupPropertyJSON(Deck, ExamConfig);
    const { learningCardUnitsPerWeek, learningSectionsPerWeek = {}, version } = config ?? {};
    if (version !== 2 || learningCardUnitsPerWeek || Object.keys(learningSectionsPerWeek).length === 0) return;
    const cards = await getLearningProjectCards(deck, { includeLearnedCards: true });
    const units = redistributeRemainingCards(learningSectionsPerWeek, cards);
    const text = JSON.stringify({ ...config, learningCardUnitsPerWeek: units });
    await deck.setPowerupPropertyAsEnum(Deck, ExamConfig, text);
  });

/** Each plan is a write of its own, after it has been worked out. */
export const examLearningPlan: UpgradeAction = async ({ knowledgeBaseId }) => {
  const ids = await (await getTinyGraphAsync(knowledgeBaseId)).getZibIdsTaggedWithPowerupAsync(Deck);
  for (const deck of await getZibCollection(knowledgeBaseId).findManyAsync(ids)) {
    await upgradeExamLearningPlanIfNeeded(deck);
  }
};
