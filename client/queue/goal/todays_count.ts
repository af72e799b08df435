import { dequal } from "dequal/lite";
import { Cards } from "#client/cards/card/card_collection.ts";
import { getPracticedByScopeForTodayIncludingPending, getTodaysRemainingGoal } from "#client/cards/goals/daily_goal.ts";
import { goalSettings } from "#client/cards/goals/goal_settings.ts";
import { getPendingAnswers } from "#client/cards/goals/pending_answers.ts";
import { getDayLimits, isAskedAbout } from "#client/cards/goals/practice_limits.ts";
import { getQueueCutoffSeconds } from "#client/cards/learning_days.ts";
import { countCardsOfToday, type TodaysCounts } from "#client/cards/todays_cards.ts";
import { renewSmallGoal } from "#client/cards/todays_goal/todays_goal.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { deckStatusChanged } from "#client/model/decks/deck_status.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { coreUserSettings } from "#client/settings/core_user_settings.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import type { QueueCount } from "./queue_count.ts";
import { getQueueIndicator } from "./queue_goal.ts";

/** Cards become due while nobody does anything. */
const RECOUNT_INTERVAL_MS = 60_000;
/** Thousands may change at once, and the next card is painted first. */
const RECOUNT_DELAY_MS = 300;

const counted = new ReactiveVar<(TodaysCounts & { knowledgeBaseId: string }) | undefined>(undefined, dequal);
/** Cards that were answered since. The goal has them at once, and "3 of 5" must not turn into "4 of 6" for a moment. */
const answered = new ReactiveVar<readonly string[]>([], Object.is, "answeredSinceCount");

let followed: string | undefined;
let stopFollowing: (() => void)[] = [];

/** Today's cards by the parts of the goal. Reactive. Nothing until they are counted. */
export function readTodaysCounts(knowledgeBaseId: string): TodaysCounts | undefined {
  if (followed !== knowledgeBaseId) Tracker.nonreactive(() => follow(knowledgeBaseId));
  const counts = counted.get();
  if (counts?.knowledgeBaseId !== knowledgeBaseId) return undefined;
  return { ...counts, total: Math.max(0, counts.total - answered.get().length) };
}

/**
 * Cards outside of exams that today's goal counts on. Answers to exam cards that were forgotten may have taken their place in it.
 * Reactive. 0 on a day without exams.
 */
export function countWaitingBesideExams(knowledgeBaseId: string): number {
  const goal = getTodaysRemainingGoal(knowledgeBaseId);
  if (!Object.values(goal?.examGoalsByExamId ?? {}).some((part) => part > 0)) return 0;
  const besideExams = ({ active = 0, other = 0 }: Record<string, number>) => active + other;
  const wanted = Math.ceil((goal?.activeGoal ?? 0) + (goal?.nonActiveGoal ?? 0));
  const left = wanted - besideExams(getPracticedByScopeForTodayIncludingPending(knowledgeBaseId));
  return Math.max(0, Math.min(left, besideExams(readTodaysCounts(knowledgeBaseId)?.byScope ?? {})));
}

/** Reactive. */
export function countQueue(knowledgeBaseId: string): QueueCount | undefined {
  const counts = readTodaysCounts(knowledgeBaseId);
  if (!counts) return undefined;
  const { heldBack, total: due } = counts;
  const { displayCount, remainingToDailyTarget } = getQueueIndicator(knowledgeBaseId, due);
  const extra = (["fresh", "stale"] as const).reduce((sum, sort) => sum + (isAskedAbout(sort) ? heldBack[sort] : 0), 0);
  return { due, available: due + extra, isCounted: true, toGoal: displayCount, remainingToDailyTarget };
}

/** Counted anew with each change of a card, a deck or a setting that decides what is today's. */
function follow(knowledgeBaseId: string): void {
  followed = knowledgeBaseId;
  for (const stop of stopFollowing) stop();
  answered.set([]);
  const rules = Tracker.autorun(() => {
    getDayLimits(knowledgeBaseId);
    getQueueCutoffSeconds();
    coreUserSettings.upcomingExams.get();
    FastSession.shouldDisplayPrivateZib.get();
    goalSettings.dailyGoalNested.get({ owner: knowledgeBaseId });
    goalSettings.examGoalSatisfiedNested.get({ owner: knowledgeBaseId });
    recountSoon();
  }, "rulesOfToday");
  const answers = Tracker.autorun(() => {
    const done = getPendingAnswers(knowledgeBaseId).flatMap(({ doneCardId }) => doneCardId ?? []);
    const known = answered.getNonReactive();
    if (done.some((id) => !known.includes(id))) answered.set([...new Set([...known, ...done])]);
    // Also after one that could not be written.
    recountSoon();
  }, "answeredSinceCount");
  const interval = setInterval(recountSoon, RECOUNT_INTERVAL_MS);
  stopFollowing = [
    () => rules.stop("another knowledge base"),
    () => answers.stop("another knowledge base"),
    () => clearInterval(interval),
    Cards(knowledgeBaseId).ReactiveStore.changes.addListener(recountSoon),
    deckStatusChanged.addListener(recountSoon),
    // The computer may have slept.
    browserFocusEvents.gained.addListener(recountSoon),
  ];
}

const recountTimer = new NamedTimer("countTodaysCards", () => void recount().catch(captureException), RECOUNT_DELAY_MS);
const recountSoon = (): void => recountTimer.startIfNotRunning();

export async function recount(): Promise<void> {
  const knowledgeBaseId = followed;
  if (!knowledgeBaseId) return;
  // What is true only between two writes is shown to nobody.
  await waitUntilFinishedAllWriteGuarantees("countTodaysCards");
  const known = answered.getNonReactive();
  const stillWritten = Tracker.nonreactive(() => getPendingAnswers(knowledgeBaseId));
  const without = stillWritten.flatMap(({ doneCardId }) => doneCardId ?? []);
  const counts = await countCardsOfToday(knowledgeBaseId, { without });
  if (followed !== knowledgeBaseId) return;
  counted.set({ ...counts, knowledgeBaseId });
  if (known.length > 0) answered.set(answered.getNonReactive().filter((id) => !known.includes(id)));
  renewSmallGoal(knowledgeBaseId, counts.total);
}
