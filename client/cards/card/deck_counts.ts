import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type NextTimeExplanation, NextTimeExplanationType } from "#client/records/card_fields.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { isUpcomingExamDeck } from "../decks/exam_decks.ts";
import type { NextDate } from "../scheduling/schedule_request.ts";
import { computeAndSaveTodaysTargetNumberOfItems } from "../todays_goal/todays_goal.ts";

const { RetrievabilityPeriodPreExam } = NextTimeExplanationType;

/** After an answer: one due card less in the decks, and one more that has its place in an exam's last review. */
export async function adjustDeckCounts(
  decks: readonly ZibObject[],
  next: NextDate,
  before: { wasDue: boolean; nextTimeExplanation?: NextTimeExplanation | null },
  isDue: boolean,
): Promise<void> {
  const examId = next.explanation?.type === RetrievabilityPeriodPreExam ? next.explanation.examId : undefined;
  const isNewlyPlaced =
    !!examId &&
    (before.nextTimeExplanation?.type !== RetrievabilityPeriodPreExam || before.nextTimeExplanation.examId !== examId);
  const isDone = before.wasDue && !isDue;
  const changed = decks.flatMap((deck): { deck: ZibObject; changes: Partial<ZibObject> }[] => {
    const due = deck.cards_in_queue_in_deck;
    const changes = {
      // An exam that nobody has counted yet is counted now.
      ...(isDone && (due || isUpcomingExamDeck(deck)) ? { cards_in_queue_in_deck: Math.max(0, (due ?? 0) - 1) } : {}),
      ...(isNewlyPlaced && deck._id === examId
        ? { cards_scheduled_for_retrievability_period: (deck.cards_scheduled_for_retrievability_period ?? 0) + 1 }
        : {}),
    };
    return Object.keys(changes).length > 0 ? [{ deck, changes }] : [];
  });
  if (changed.length === 0) return;
  await writeGuarantee("updateDeckInCounts", async () => {
    for (const { deck, changes } of changed) await deck.update(changes, { dontAddToUndoRedo: true });
  });
  // What was kept may have drifted: a deck must not say that it is done while cards are left.
  const done = changed.filter(({ changes }) => changes.cards_in_queue_in_deck === 0);
  if (done.length > 0) await waitUntilFinishedAllConsumerJobs();
  for (const { deck } of done) {
    const counts = await deck.countOfActiveAndDueCardsRecomputeAndCache();
    // What is left of the exam's part of today's goal can no longer be reached.
    if (counts?.dueCardsCount === 0 && isUpcomingExamDeck(deck)) {
      await computeAndSaveTodaysTargetNumberOfItems(deck.owner, { reason: "exam_ran_out_of_due_cards" });
    }
  }
}
