import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type NextTimeExplanation, NextTimeExplanationType } from "#client/records/card_fields.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { NextDate } from "../scheduling/schedule_request.ts";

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
      ...(isDone && due ? { cards_in_queue_in_deck: due - 1 } : {}),
      ...(isNewlyPlaced && deck._id === examId
        ? { cards_scheduled_for_retrievability_period: (deck.cards_scheduled_for_retrievability_period ?? 0) + 1 }
        : {}),
    };
    return Object.keys(changes).length > 0 ? [{ deck, changes }] : [];
  });
  if (changed.length === 0) return;
  await writeGuarantee("updateDeckInCounts", { pauseUndoRedo: true }, async () => {
    for (const { deck, changes } of changed) await deck.update(changes);
  });
  // What was kept may have drifted: a deck must not say that it is done while cards are left.
  const done = changed.filter(({ changes }) => changes.cards_in_queue_in_deck === 0);
  if (done.length > 0) await waitUntilFinishedAllConsumerJobs();
  for (const { deck } of done) await deck.countOfActiveAndDueCardsRecomputeAndCache();
}
