import { isPassingScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { type LessonExtraCheck, lessonChecks } from "../../needs.ts";
import { type CardItem, isCardItem } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { QueueControllerPlugin } from "../controller/queue_ports.ts";

/**
 * Who knows the question of a lesson for the first time is asked the same in another way, where the lesson can do that: words may be
 * remembered without what they mean.
 */
export function extraCheckWatcher(queue: Pick<QueueController, "showBeforeNextCard">): QueueControllerPlugin {
  let ready: { cardId: string; check: LessonExtraCheck | undefined } | undefined;
  let shown: unknown;
  return {
    async onCurrentCardChanged(item) {
      shown = item;
      ready = undefined;
      const { find } = lessonChecks();
      if (!find || !isCardItem(item) || item.inLookbackMode || !isAskedFirst(item)) return;
      const check = await find(item.q);
      if (shown === item) ready = { cardId: item.cardId, check };
    },
    onLeaveCard({ countAsPracticedCard, currentCard, extraBackData }) {
      const check = ready?.cardId === currentCard.cardId ? ready.check : undefined;
      if (!check || !countAsPracticedCard || !isPassingScore(extraBackData.score)) return;
      queue.showBeforeNextCard({ QueueType: "LessonCheck", card: currentCard, check });
    },
  };
}

/** What the lesson itself has asked is no practice yet. */
const isAskedFirst = ({ card, q }: CardItem): boolean =>
  q[ZibFieldKeys.INTERACTIVE_LEARN_SAVED_CARD] !== undefined &&
  card.history.every(({ metadata }) => metadata?.lessonReviewRepetitionId !== undefined);
