import { learnNewCardsFirst, saveScheduleOfExam } from "#client/cards/exams/exam_writes.ts";
import { examDateText } from "#client/model/decks/exams.ts";
import { addDays, daysBetween, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import { forEachZibWithPowerup } from "#client/model/upgrades/stored_documents.ts";
import type { UpgradeAction } from "#client/model/upgrades/upgrade_step.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { type ExamConfig as ExamConfigRecord, normalizeExamConfig } from "#client/records/exam_config.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
import {
  examConfigLock,
  redistributeRemainingCards,
  upgradeExamLearningPlanIfNeeded,
} from "../learning_plan/plan_building.ts";
import { getLearningProjectCards } from "../learning_plan/project_cards.ts";
import { getDailyLearningGoal, getStudyDays, spreadCardsOverWeeks } from "../learning_plan/spreading.ts";
import { getToday } from "../learning_plan/weeks.ts";

const { Deck } = BuiltInPowerupCode;
const { ExamConfig, ExamSchedulerDate } = PowerupSlotCodes.Deck;

/** Those of the first form become like those of today. An exam that lies ahead gets a plan for the cards that are still new. */
export const rewriteExamConfigs: UpgradeAction = async ({ knowledgeBaseId }) => {
  for (const deck of await findDecks(knowledgeBaseId)) {
    await rewriteExamConfig(deck);
    // Until an exam says when its last review begins, its cards are scheduled as if there were none.
    if (isUpcomingExamDeck(deck) && !deck.getDeckExamData()) await saveScheduleOfExam(deck);
  }
};

async function rewriteExamConfig(deck: ZibObject): Promise<void> {
  const text = deck.getPowerupProperty(Deck, ExamConfig);
  const stored = text && deck.getPowerupPropertyJSON(Deck, ExamConfig);
  if (!stored || typeof stored !== "object" || Array.isArray(stored) || stored.version === 2) return;
  const examDate = deck.getExamDate() ?? readStoredDate(stored.examDate);
  if (Number.isNaN(examDate.getTime())) return;
  const config = normalizeExamConfig(stored, examDate);
  const plan = await planForNewCards(deck, config);
  const isWritten = await withLock(examConfigLock(deck), async () => {
    if (deck.getPowerupProperty(Deck, ExamConfig) !== text) return false;
    // The deck comes last: were this cut short, the next start would go on with it.
    if (plan) await learnNewCardsFirst(deck);
    await writeGuarantee("rewriteExamConfig", { pauseUndoRedo: true }, async () => {
      // A deck that is no exam any more does not become one again.
      const lacksDate = isExam(deck) && !deck.getExamDate();
      if (lacksDate) await deck.setPowerupPropertyAsEnum(Deck, ExamSchedulerDate, examDateText(examDate));
      await deck.setExamConfig({ ...config, ...plan });
    });
    return true;
  });
  // The user has saved another one meanwhile.
  if (!isWritten) await rewriteExamConfig(deck);
}

/** A day without a time is that day in every time zone. Its noon is, too. */
function readStoredDate(stored: string | number | undefined): Date {
  const day = parseDayText(String(stored));
  return day ? new Date(day.setHours(12)) : new Date(stored ?? Number.NaN);
}

const isExam = (deck: ZibObject) => deck.getDeckStatus() === DeckStatus.UpcomingExam;

/** Only an exam to come has its cards learnt: for any other, nobody would ask them any more. */
async function planForNewCards(
  deck: ZibObject,
  config: ExamConfigRecord,
): Promise<Partial<ExamConfigRecord> | undefined> {
  const today = getToday(deck.owner);
  const daysLeft = daysBetween(today, config.examDate);
  if (!isExam(deck) || daysLeft < 1) return undefined;
  const cards = await deck.allCardsInDeck({ onlyDueCards: false });
  const newCards = cards.filter((card) => card.isNew() && !card.isNotYetLearned());
  const toLearn = newCards.length + (await getLearningProjectCards(deck)).length;
  if (toLearn === 0) return undefined;
  const end = addDays(config.examDate, -Math.ceil(Math.max(1, Math.min(daysLeft / 4, 7))));
  const dayKeys = config.prioritizedStudyDays;
  const perWeek = spreadCardsOverWeeks(toLearn, today, end, { dayKeys });
  const studyDays = getStudyDays(today, end, dayKeys, today);
  return {
    learningStartDate: toDayText(today),
    learningEndDate: toDayText(end),
    learningCardUnitsPerWeek: perWeek,
    learningScheduleType: "self_studying_exam",
    dailyNumberOfLearningProjectSectionsInNeedToLearnGoal: getDailyLearningGoal(perWeek, studyDays, today, end),
  };
}

/** Plans once counted in sections of documents. The weeks keep their shares. */
export const examLearningPlanCardUnits: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "migrateExamLearningPlansToCardUnits", Deck, async (deck) => {
    const config = deck.getPowerupPropertyJSON(Deck, ExamConfig);
    const { learningCardUnitsPerWeek, learningSectionsPerWeek = {}, version } = config ?? {};
    if (version !== 2 || learningCardUnitsPerWeek || Object.keys(learningSectionsPerWeek).length === 0) return;
    const cards = await getLearningProjectCards(deck, { includeLearnedCards: true });
    const units = redistributeRemainingCards(learningSectionsPerWeek, cards, getToday(deck.owner));
    const text = JSON.stringify({ ...config, learningCardUnitsPerWeek: units });
    await deck.setPowerupPropertyAsEnum(Deck, ExamConfig, text);
  });

/** Each plan is a write of its own, after it has been worked out. */
export const examLearningPlan: UpgradeAction = async ({ knowledgeBaseId }) => {
  for (const deck of await findDecks(knowledgeBaseId)) await upgradeExamLearningPlanIfNeeded(deck);
};

async function findDecks(knowledgeBaseId: string): Promise<ZibObject[]> {
  const ids = await (await getTinyGraphAsync(knowledgeBaseId)).getZibIdsTaggedWithPowerupAsync(Deck);
  return getZibCollection(knowledgeBaseId).findManyAsync(ids);
}
