/*
 * Repairs stored notes that carry the powerups of decks, exams, multiple choice questions and
 * disabled cards. Most steps visit the notes with one powerup through forEachZibWithPowerup and
 * change only those that still need it, so that a second run finds little to do. The last step
 * starts from the graph instead and goes through the notes it names in batches. Work on the cards
 * themselves is handed on to cardUpkeep or inCards.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { cardUpkeep } from "../card_settings/needs.ts";
import { getTinyGraphAsync, getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { inCards } from "./needs.ts";
import { forEachZibWithPowerup, inBatches } from "./stored_documents.ts";
import type { UpgradeAction } from "./upgrade_step.ts";

/** Decks, exams and what makes a card. */

const { Deck, DisableCards, MultiLineCard, MultipleChoice, QuizExplanation } = BuiltInPowerupCode;
const { ExamSchedulerCollection } = PowerupSlotCodes.Deck;
const {
  BACKUP_POWERUP_CACHE,
  CREATED_AT,
  DEPRECATED_POWERUP_CACHE,
  IS_OR_WAS_NEED_TO_LEARN_CARD,
  MULTIPLE_CHOICE_CORRECT_ANSWER,
} = ZibFieldKeys;

export const fixSuspendedCards: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "fixSuspendedCards", DisableCards, async (zib) => {
    // The children are included because their cards may depend on the powerup of the note above.
    // One note after the other is done, itself first.
    for (const each of [zib, ...(await zib.childrenZibAsync())]) await cardUpkeep().ensureCardsExistForZib(each);
  });

/** Options that were made together with the question. */
const MADE_TOGETHER_MS = 2000;

/** The right answer was the option that the question was made with. */
export const multipleChoiceCards: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "multipleChoiceCards", MultipleChoice, async (question) => {
    const options = await question.childrenZibAsync();
    // An answer that is marked already is kept, which also makes a second run harmless.
    if (options.some((option) => option[MULTIPLE_CHOICE_CORRECT_ANSWER])) return;
    // Not a number when one of the times is missing: then nobody knows.
    const earliest = Math.min(...options.map((option) => option[CREATED_AT] ?? Number.NaN));
    // With options made at 1000, 2500 and 9000 the limit is 3000, so the first two qualify and the
    // one that stands first among the children is taken. Without options nothing is found and
    // nothing is written.
    const answer = options.find((option) => option[CREATED_AT]! <= earliest + MADE_TOGETHER_MS);
    await answer?.update({ [MULTIPLE_CHOICE_CORRECT_ANSWER]: true });
  });

export const fixBadQuizExplanation: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "fixBadQuizExplanation", QuizExplanation, async (zib) => {
    if (zib.hasPowerup(MultiLineCard)) await zib.removePowerupByCode(MultiLineCard);
  });

export const removeExamDates: UpgradeAction = (context) =>
  forEachZibWithPowerup(context, "removeExamDates", Deck, async (deck) => {
    // A deck with exam data keeps its status. Only one that waits for an exam without having any
    // goes back to active.
    if (deck.getDeckStatus() === DeckStatus.UpcomingExam && !deck.getDeckExamData()) {
      await deck.setDeckStatus(DeckStatus.Active);
    }
  });

/** Which documents an exam covers has to be known before its cards are counted. */
export const migrateExamSchedulerConfigsToV2: UpgradeAction = async (context) => {
  await forEachZibWithPowerup(context, "migrateExamSchedulerConfigsToV2", Deck, async (deck) => {
    const isCollection = oldSlotText(deck, "emtc") === "true";
    // A value in the new place wins over the old one, so what was set since is not overwritten.
    if (!isCollection || deck.getPowerupProperty(Deck, ExamSchedulerCollection)) return;
    await deck.setPowerupPropertyAsEnum(Deck, ExamSchedulerCollection, "true");
  });
  await inCards("rewriteExamConfigs")(context);
};

/**
 * Reads a slot from the caches of the former format, where a text stands under "s".
 */
function oldSlotText(deck: ZibObject, slotCode: string): string | undefined {
  // The choice is made for the deck's whole entry: if the first cache has one that lacks this
  // slot, the second is not asked.
  const values = deck[DEPRECATED_POWERUP_CACHE]?.[Deck] ?? deck[BACKUP_POWERUP_CACHE]?.[Deck];
  return (values as Record<string, { s?: string }> | undefined)?.[slotCode]?.s;
}

export const flagZibsOfNotYetLearnedCards: UpgradeAction = async ({ knowledgeBaseId }) => {
  // The graph knows notes by numbers, while the batches below go by their ids, so the numbers are
  // translated first.
  const numberIds = (
    await getTinyGraphAsync(knowledgeBaseId)
  ).getZibNumberIdsWithNotYetLearnedCardsMissingNeedToLearnFlag();
  const collection = getZibCollection(knowledgeBaseId);
  const ids = (await collection.findManyFromNumberIdsAsync(numberIds)).map(({ _id }) => _id);
  await inBatches(collection, "flagZibsOfNotYetLearnedCards", ids, (zibs) =>
    Promise.all(zibs.map((zib) => zib.update({ [IS_OR_WAS_NEED_TO_LEARN_CARD]: true }))),
  );
};
