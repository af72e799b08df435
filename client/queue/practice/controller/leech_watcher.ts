import { captureException } from "#client/diagnostics/error_reporter.ts";
import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { unansweredItem } from "../../queue_items.ts";
import type { QueueController } from "./queue_controller.ts";
import type { QueueControllerPlugin } from "./queue_ports.ts";

/** Offers help with a card that has been forgotten too often. It comes again after as many new failures. */
export function leechWatcher(queue: Pick<QueueController, "showBeforeNextCard">): QueueControllerPlugin {
  return {
    async onLeaveCard({ countAsPracticedCard, currentCard, extraBackData }) {
      const { answer, score } = extraBackData;
      const { card } = currentCard;
      const replacesAnswer = isGradeScore(currentCard.extraBackData?.score);
      if (!countAsPracticedCard || score !== RepetitionScore.AGAIN) return;
      if (!card.isLeechAfterScore(score, replacesAnswer)) return;
      queue.showBeforeNextCard({ QueueType: "Leech", card: unansweredItem(currentCard) });
      // Where nothing is recorded, nothing is to be counted anew.
      if (!(await answer)) return;
      try {
        const { addLeechInteraction } = await import("#client/cards/card/answers.ts");
        await addLeechInteraction(card);
      } catch (error) {
        captureException(error);
      }
    },
  };
}
