/*
 * Connects the code for cards with services that the model and storage declare, so that those can
 * read, renew and plan cards without importing this code. Card reading and practice times are
 * answered directly, while moving cards, upgrades and exams load their modules when they are
 * called. Once the services are registered, provideCards attaches its listeners and starts the
 * upkeep and the background jobs. The bare imports count too: they run for their effect alone.
 */
import { cardUpkeep } from "#client/model/card_settings/needs.ts";
import { examPlans } from "#client/model/decks/needs.ts";
import { beforeZibsAreRemoved } from "#client/model/removal/clean_ups.ts";
import { cardUpgrades } from "#client/model/upgrades/needs.ts";
import { type CardDocument, CardFieldKeys } from "#client/records/card_fields.ts";
import { isNewHistory, masteryLevelOfCard } from "#client/records/card_rules.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { BackgroundJobManager } from "#client/storage/jobs/background_job_manager.ts";
import { enableCardBackgroundJobManager } from "#client/storage/jobs/background_jobs.ts";
import { cardReader, practiceTimes } from "#client/storage/tinygraph/needs.ts";
import { provide } from "#libs/shared/service.ts";
// Defines the collection of cards.
import "./card/card_collection.ts";
import { recomputeCardStatus } from "./card/card_history.ts";
import { historyMerged } from "./card/unheard_answers.ts";
import { keepCardsUpToDate } from "./card_set/card_upkeep.ts";
import { ensureCardsExistForZib } from "./card_set/ensure_cards.ts";
import { getEndOfDay, getQueueCutoffSeconds } from "./learning_days.ts";
import { examSimulation } from "./needs.ts";
// Defines the methods of notes that are about cards.
import "./zib_methods/deck_burden.ts";
import "./zib_methods/deck_practice.ts";
import "./zib_methods/zib_cards.ts";

const { HARD, GOOD, EASY } = RepetitionScore;

/** For windows and the heavy worker, before the first knowledge base opens. */
export function provideCards(): void {
  // The fields under readPart and the history are what describeCard below reads. Whoever lets it
  // read another field has to name that field here as well.
  provide(cardReader, {
    readPart: {
      only: [
        CardFieldKeys.ZIB_ID,
        CardFieldKeys.ACTIVE_NEXT_TIME,
        CardFieldKeys.DOESNT_REQUIRE_INTERNET_ACTIVE_NEXT_TIME,
        CardFieldKeys.NO_LONGER_NEEDED,
        CardFieldKeys.NEXT_TIME,
        CardFieldKeys.NOT_YET_LEARNED,
        CardFieldKeys.STALE_TIME,
        CardFieldKeys.LAST_REPETITION_TIME,
      ],
      // After a good answer the card is not new, whatever came before.
      shortened: { list: CardFieldKeys.HISTORY, field: "score", numbers: [HARD, GOOD, EASY] },
    },
    // Reduces a stored card to plain facts. Missing fields are expected: without a history the
    // list is empty, a missing or zero activeNextTime makes the card inactive, and a
    // lastRepetitionTime of null becomes undefined.
    describeCard: (document) => {
      const card = document as CardDocument;
      const { activeNextTime, h = [], lastRepetitionTime, nextTime, notYetLearned, offlineActiveNextTime } = card;
      return {
        zibId: card.zibId,
        isActive: !!activeNextTime,
        worksOffline: !!offlineActiveNextTime,
        isWanted: !card.noLongerNeeded,
        isNew: isNewHistory(h),
        isNotYetLearned: !!notYetLearned,
        masteryLevel: masteryLevelOfCard(h, nextTime, lastRepetitionTime, notYetLearned),
        nextTime,
        staleTime: card.staleTime,
        lastRepetitionTime: lastRepetitionTime ?? undefined,
      };
    },
    // Also gets mere changes to a card; when these don't touch the note's id, the result is
    // undefined.
    zibIdOfCard: (documentOrChanges) => documentOrChanges[CardFieldKeys.ZIB_ID] as string | undefined,
  });
  provide(practiceTimes, {
    // No date is given, so it is the end of the present learning day, in milliseconds.
    endOfDay: (knowledgeBaseId) => getEndOfDay(undefined, knowledgeBaseId).getTime(),
    queueCutoffSeconds: getQueueCutoffSeconds,
  });
  provide(cardUpkeep, {
    ensureCardsExistForZib,
    // The module is loaded at the first call and reused by later ones, so starting up doesn't wait
    // for it.
    moveCards: async (...words) => (await import("./card_set/moved_cards.ts")).moveCards(...words),
    renameClozes: async (...clozes) => (await import("./card_set/moved_cards.ts")).renameClozes(...clozes),
  });
  provide(cardUpgrades, { load: () => import("./upgrades/card_steps.ts") });
  provide(examPlans, {
    removeExamDate: async (deck) => (await import("./exams/exam_dates.ts")).removeExamWithinWrite(deck),
    bringBack: async (deck) => (await import("./exams/exam_dates.ts")).followAndSettleExam(deck),
  });
  provide(examSimulation, {
    // Takes the place of the default that knows no plan and returns undefined. The planner's
    // totalCards is handed on as numCards; if planning fails, the caller gets the rejection.
    async burdenOf({ _id, owner }) {
      const { examPlanner } = await import("./exams/exam_planner.ts");
      const { totalCards: numCards, totalCardsPerDay, totalInteractions } = await examPlanner.schedule(_id, owner);
      return { numCards, totalCardsPerDay, totalInteractions };
    },
  });
  // The exam module is loaded only if one of the removed notes has an exam date. Exams are
  // released one after another, and a failure ends the loop and reaches whoever waits for this
  // callback.
  beforeZibsAreRemoved(async (removed) => {
    const exams = removed.filter((zib) => zib.getExamDate());
    if (exams.length === 0) return;
    const { releaseRemovedExam } = await import("./exams/exam_dates.ts");
    for (const exam of exams) await releaseRemovedExam(exam);
  });
  // Nobody waits for the recomputation, so it can overlap with an answer to the same card.
  historyMerged.addListener((card) => void recomputeCardStatus(card));
  keepCardsUpToDate();
  enableCardBackgroundJobManager();
}

/** Nothing is derived from cards behind the scenes: each write brings all fields. */
export const createCardBackgroundJobManager = async () => new BackgroundJobManager("cards", []);
