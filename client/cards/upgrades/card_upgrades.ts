/*
 * Upgrade steps that mend the stored cards of the knowledge base named in their context. Three of
 * them gather ids of notes, from the whole collection or by SQL over `quanta`, and pass them in
 * batches to `ensureCardsExistForZibs`. The others walk over the cards themselves through
 * `forEachCard` and write fields worked out from the card or its history.
 */
import { forEachDocument, idsOf, inBatches } from "#client/model/upgrades/stored_documents.ts";
import type { UpgradeAction } from "#client/model/upgrades/upgrade_step.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { CardFieldKeys, HISTORY_LAST_UPDATED_TIME, type RepetitionInteraction } from "#client/records/card_fields.ts";
import { M_CREATION_OR_LAST_UNDELETE_TIME, type StoredDocument, X_NUMBER_ID } from "#client/records/document_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { markAllFieldsAsEdited } from "#client/storage/documents/merging/edit_times.ts";
import { execQuery } from "#client/storage/sqlite/databases.ts";
import { Cards } from "../card/card_collection.ts";
import { recomputeCardStatus, withHistoryOf } from "../card/card_history.ts";
import type { Card } from "../card/card_object.ts";
import { ensureCardsExistForZibs } from "../card_set/ensure_cards.ts";
import { SpacedRepetitionSchedulerCollection } from "../schedulers/scheduler_collection.ts";

const { HISTORY, MASTERY_LEVEL, NEXT_TIME, STALE_TIME } = CardFieldKeys;

/**
 * Builds an action without running it. The collection is looked up only when the action gets its
 * context, so steps can be module constants.
 */
const forEachCard =
  (step: string, visit: (card: Card) => Promise<unknown>): UpgradeAction =>
  ({ knowledgeBaseId }) =>
    forEachDocument(Cards(knowledgeBaseId), step, visit);

/** Brings the cards of all notes in line with them. */
export const checkCards: UpgradeAction = async ({ knowledgeBaseId }) => {
  const zibs = getZibCollection(knowledgeBaseId);
  await inBatches(zibs, "checkCards", await idsOf(zibs), ensureCardsExistForZibs);
};

/** Clozes in the cells of a table were asked only where its column makes cards. Few notes have any in their second half. */
export const cardsOfClozesInCells: UpgradeAction = async ({ knowledgeBaseId }) => {
  // The extracted value is searched as JSON text, so a quoted key is found however deeply it is
  // nested.
  const back = `json_extract(doc, '$.${ZibFieldKeys.VALUE}')`;
  const text = `SELECT _id FROM quanta WHERE ${back} LIKE '%"cId"%' OR ${back} LIKE '%"latexClozes"%'`;
  const found = await execQuery<{ _id: string }>(knowledgeBaseId, { text, values: [] });
  const ids = found.map(({ _id }) => _id);
  await inBatches(getZibCollection(knowledgeBaseId), "cardsOfClozesInCells", ids, ensureCardsExistForZibs);
};

/** Lines that were written while the cards of their document were switched off got none, and no later write has made them. */
export const cardsNeverMade: UpgradeAction = async ({ knowledgeBaseId }) => {
  const isAnswerLine = `doc ->> '$.applied_powerups."${BuiltInPowerupCode.MultiLineCard}".v'`;
  // A note is a candidate if its value array is not empty, if a cloze key occurs anywhere in it,
  // or if one of its children is an answer line.
  const text = `SELECT _id, ${X_NUMBER_ID} AS number FROM quanta
    WHERE json_array_length(doc, '$.${ZibFieldKeys.VALUE}') > 0
      OR doc LIKE '%"cId"%' OR doc LIKE '%"latexClozes"%'
      OR _id IN (SELECT doc ->> '$.${ZibFieldKeys.PARENT}' FROM quanta WHERE ${isAnswerLine})`;
  const found = await execQuery<{ _id: string; number: number | null }>(knowledgeBaseId, { text, values: [] });
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  // A note with even one card in the graph drops out, so this step never completes a partial set.
  // A missing number is looked up as 0.
  const ids = found.filter(({ number }) => graph.cardNumberIdsInZib(number ?? 0).length === 0).map(({ _id }) => _id);
  await inBatches(getZibCollection(knowledgeBaseId), "cardsNeverMade", ids, ensureCardsExistForZibs);
};

/** Imports left cards without a next time. The schedulers of plugins know nothing of such cards. */
export const fixImportedCards: UpgradeAction = async (context) => {
  const schedulers = SpacedRepetitionSchedulerCollection(context.knowledgeBaseId);
  await schedulers.waitUntilReactiveStoreLoaded();
  // A single plugin scheduler ends the step for the whole knowledge base, not just for some cards.
  if (schedulers.findAllNonReactive().some((scheduler) => scheduler.isPluginScheduler())) return;
  await forEachCard("fixImportedCards", async (card) => {
    if (card[NEXT_TIME]) return;
    // Caught for each card, so that one failing history does not end the walk over the rest.
    try {
      await recomputeCardStatus(card);
    } catch (error) {
      console.warn(`The card ${card._id} has no next time`, error);
    }
  })(context);
};

export const setCardMasteryLevel = forEachCard("setCardMasteryLevel", (card) =>
  card.update({ [MASTERY_LEVEL]: card.masteryLevel(false) }),
);

export const staleCards = forEachCard("setStaleCardDates", async (card) => {
  if (card[NEXT_TIME]) await card.update({ [STALE_TIME]: card.recomputeStaleTime() });
});

/**
 * One text date is enough to write the whole history again, as it is a single field. Once all
 * dates are numbers nothing is written, so a second run changes nothing.
 */
export const migrateRepetitionDateStringsToEpoch = forEachCard("migrateRepetitionDateStringsToEpoch", (found) =>
  withHistoryOf(found, async (card) => {
    const history: readonly StoredInteraction[] = card.history;
    if (history.some(({ date }) => typeof date === "string")) {
      await card.update({ [HISTORY]: history.map(withTimeAsNumber) });
    }
  }),
);

type StoredInteraction = Omit<RepetitionInteraction, "date"> & { date: number | string };

/**
 * The text "2020-01-01T00:00:00.000Z" becomes 1577836800000 and stays readable in
 * `preMigrationDate`. An entry that has a number already gets no such field.
 */
function withTimeAsNumber(entry: StoredInteraction): RepetitionInteraction & { preMigrationDate?: string } {
  const { date } = entry;
  if (typeof date === "number") return { ...entry, date };
  return { ...entry, date: new Date(date).getTime(), preMigrationDate: date };
}

/** Other devices would take a history that seems older than its card for one of a former life of the card. */
export const fixCardsWithBadSyncMetadataTimestamps = forEachCard(
  "fixCardsWithBadSyncMetadataTimestamps",
  async (card) => {
    const { [HISTORY_LAST_UPDATED_TIME]: writtenAt, [M_CREATION_OR_LAST_UNDELETE_TIME]: madeAt = 0 } =
      card as StoredDocument;
    // Only a history written before its card was made goes on: 500 against 900 does, 900 against
    // 900 does not. A missing creation time counts as 0 and so ends here.
    if (!writtenAt || writtenAt >= madeAt || card.history.length === 0) return;
    const now = currentTimeMs();
    // The type demands an `_id`, but the update must not carry it, so it is split off.
    // `markAllFieldsAsEdited` works on `times` in place, and that same object is then written.
    const { _id, ...times }: StoredDocument = { _id: card._id, [HISTORY_LAST_UPDATED_TIME]: now };
    markAllFieldsAsEdited(times as StoredDocument, now);
    await card.update(times);
  },
);
