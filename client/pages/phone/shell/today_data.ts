/*
 * Computes the day's numbers for the phone's own flashcard page and sends them to the shell when
 * they differ from the last ones sent. The same computation serves a direct request from the shell
 * and the push: it waits for the settings, fetches the queue counts, then reads goal, streak and
 * week in one go. Pushes go through one shared object, which lets a single computation run at a
 * time. The deck summary stands apart from this and turns a deck into plain fields.
 */
import { getActionsInQueueCounter, getTodaysRemainingGoal } from "#client/cards/goals/daily_goal.ts";
import { userAverageTimePerCardSeconds } from "#client/cards/goals/practice_limits.ts";
import { getDateBucket, getStartOfDay } from "#client/cards/learning_days.ts";
import { getCurrentStreakDays, isDailyGoalMetOn, isStreakCreditedOn } from "#client/cards/streaks/streak_credit.ts";
import { addDays } from "#client/model/todos/calendar_days.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getQueueIndicatorDataAsync, getTodaysGoalSegments } from "#client/queue/goal/queue_goal.ts";
import { MasteryLevelKind } from "#client/records/card_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { phoneShell } from "./shell.ts";

const LONGEST_LOAD_MS = 10_000;

export async function waitUntilSettingsAreLoaded(): Promise<void> {
  await orAfter(LONGEST_LOAD_MS, UserDataStoreUtils.waitUntilLoaded(), () => {
    throw new Error("UserDataStoreUtils.waitUntilLoaded timeout");
  });
}

/** What the phone's own page of flashcards shows without asking this one. */
export async function getFlashcardHomeTodayData() {
  await waitUntilSettingsAreLoaded();
  return runJob("Native", "getFlashcardHomeTodayData", async () => {
    const computedAt = currentTimeMs();
    const kbId = currentKnowledgeBaseId();
    // Awaited before the object is built, because the callback below is synchronous.
    const { displayCount, numActivePhaseCardsInQueue } = await getQueueIndicatorDataAsync(kbId);
    // These reads create no reactive dependencies. The practice time is rounded up to whole
    // minutes: 30 cards at 9 seconds are 270 seconds, or 4.5 minutes, and give 5.
    return Tracker.nonreactive(() => ({
      ...{ kbId, computedAt, nextDayStartsAt: getNextDayStartsAtHour() },
      todaysGoal: getTodaysGoalSegments(kbId),
      weeklySummary: lastDays(kbId),
      practiceBanner: {
        hitDailyGoalToday: isDailyGoalMetOn(getDateBucket(), kbId),
        hitStreakGoalToday: isStreakCreditedOn(getDateBucket(), kbId),
        streakDays: getCurrentStreakDays(kbId),
        cardsRemaining: displayCount,
        activeCardsRemaining: numActivePhaseCardsInQueue,
        approximateTimeToPractice: Math.ceil((displayCount * userAverageTimePerCardSeconds()) / 60),
        studiedToday: getActionsInQueueCounter(kbId).getForToday(),
        dailyTarget: getTodaysRemainingGoal(kbId)?.totalGoal ?? 0,
      },
    }));
  });
}

/** The week until today. */
function lastDays(kbId: KnowledgeBaseId) {
  return Array.from({ length: 7 }, (_, index) => {
    // Index 0 gives -6, six days ago, and index 6 gives 0, today, so the oldest day comes first.
    const day = addDays(getStartOfDay(), index - 6).toDateString();
    return { day, hitDailyGoal: isDailyGoalMetOn(day, kbId), hitStreakGoal: isStreakCreditedOn(day, kbId) };
  });
}

/** Sends what has changed, one after the other. Who asks meanwhile gets one more turn. */
class ChangedDataPush<Data extends { kbId: string; computedAt: number }> {
  private isRunning = false;
  /**
   * Holds one request at most: three calls during a run lead to one further run, not three.
   */
  private isWantedAgain = false;
  private lastSent?: string;

  constructor(
    private readonly eventName: string,
    private readonly compute: () => Promise<Data>,
  ) {}

  async push(): Promise<void> {
    if (this.isRunning) {
      this.isWantedAgain = true;
      return;
    }
    this.isRunning = true;
    try {
      const data = await this.compute();
      // The time of computing differs from run to run. Set to undefined, it drops out of the JSON,
      // so equal numbers compare as equal.
      const content = JSON.stringify({ ...data, computedAt: undefined });
      // The user may have changed to another knowledge base during the computation, and its page
      // must not get the numbers of the former one.
      if (data.kbId === currentKnowledgeBaseId() && content !== this.lastSent) {
        this.lastSent = content;
        await phoneShell().pushToNative(this.eventName, data);
      }
    } catch (error) {
      // The error ends here, so the lines below still run. Otherwise isRunning would stay true and
      // later pushes would only leave a wish.
      console.error(`[PushRegistry] Failed to push ${this.eventName}:`, error);
    }
    this.isRunning = false;
    if (!this.isWantedAgain) return;
    // Cleared before the next turn, so that a request arriving during that turn is noted afresh.
    this.isWantedAgain = false;
    await this.push();
  }
}

const todayData = new ChangedDataPush("flashcardHomeTodayData", getFlashcardHomeTodayData);
export const pushFlashcardHomeTodayData = (): Promise<void> => todayData.push();

/** A deck, as the phone's own list has it. */
export function buildNativeDeckSummary(
  deck: ZibObject,
  knowledgeBaseId: KnowledgeBaseId,
  labelFor: (deck: ZibObject, knowledgeBaseId: KnowledgeBaseId, needToLearnCards: number) => string,
) {
  const cardsInQueue = deck.countOfActiveCardsInDeckAndInQueue() || 0;
  const deckMasteryLevelCounts = deck.deckMasteryLevelCounts() ?? {};
  const needToLearnCards = deckMasteryLevelCounts[MasteryLevelKind.NotYetLearned] ?? 0;
  // New cards already in the queue are not counted as upcoming: 12 new with 5 in the queue leave
  // 7, while 3 new with 5 in the queue give 0 instead of -2.
  return {
    ...{ id: deck._id, name: deck.getKeyAsString(), cardsInQueue, dueCards: cardsInQueue },
    upcomingCards: Math.max(0, (deckMasteryLevelCounts[MasteryLevelKind.New] ?? 0) - cardsInQueue),
    needToLearnCards,
    needToLearnButtonLabel: needToLearnCards > 0 ? labelFor(deck, knowledgeBaseId, needToLearnCards) : undefined,
    deckMasteryLevelCounts,
    deckStatus: deck.getDeckStatus(),
    examDate: deck.getExamDate()?.toISOString(),
  };
}
