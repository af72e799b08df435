/*
 * Grades the due cards of the last practice in the open list without showing them, and reports the
 * count in a toast. The cards are loaded from the queue's props, filtered to what is due, cut to
 * the goal if asked, and handed to answerCard in that order. If no practice is open, a toast asks
 * for a queue and nothing is answered.
 */
import { answerCard } from "#client/cards/answer_cards.ts";
import { gradeOf } from "#client/records/grades.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getRemainingTowardCurrentGoal } from "../../goal/goal_display.ts";
import { loadCardsOfQueue } from "../../practice/controller/card_sources.ts";
import { openPractices } from "../../practice/open_practices.ts";

interface BulkAnswer {
  score: Grade;
  /** Only as many as today's goal still wants. */
  limitToCurrentGoalRemaining: boolean;
}

/** For trying things out: answers what is due as if somebody had practised. */
export async function answerDueCardsInOpenQueue({ limitToCurrentGoalRemaining, score }: BulkAnswer): Promise<void> {
  const practice = openPractices.getNonReactive().at(-1);
  if (!practice) {
    toast.info(translate("Open a queue first."));
    return;
  }
  const { props } = practice;
  const { cards } = await loadCardsOfQueue(props, []);
  const due = cards.filter(({ card }) => card.isDue());
  // With 12 due cards and 5 left toward the goal, the first five are taken; with 3 due cards, all
  // three.
  const wanted = limitToCurrentGoalRemaining
    ? due.slice(0, getRemainingTowardCurrentGoal(Tracker.nonreactive(() => practice.goal)))
    : due;
  // Each answer is awaited before the next begins. If one fails, the loop ends there and no toast
  // follows.
  for (const item of wanted) {
    await answerCard(item, { score, responseTime: 0, revealTime: 0, subQueueId: props.subQueueId });
  }
  const values = { count: wanted.length, scoreLabel: translate(gradeOf(score).label) };
  toast.info(
    limitToCurrentGoalRemaining
      ? translate("Answered {{count, number}} due cards toward the current goal with {{scoreLabel}}.", values)
      : translate("Answered {{count, number}} due cards with {{scoreLabel}}.", values),
  );
}
