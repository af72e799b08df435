import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import { createQueueCard } from "../card/create_queue_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import type { PracticeScope } from "../controller/due_cards.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { openStoredQueue } from "../controller/stored_queue.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";
import { getQueueGoalDisplay, renewGoalBeforePractice } from "../goal/queue_goal.ts";
import { cardsInOpenQueue } from "../queue_count.ts";
import { isCardItem, type QueueItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";

/** Who has reached a goal of a card or two has only begun. */
const SMALLEST_GOAL = 5;

/** What one queue on screen has in common with the bar above it. */
export class Practice {
  readonly queue: QueueController;
  readonly isEditing = new ReactiveVar<boolean>(false, Object.is, "isEditingCard");
  readonly close: () => void;
  private shown?: { item: QueueItem | undefined; isTyping: boolean; card: QueueCard | undefined };

  constructor(readonly scope: PracticeScope) {
    const { close, queue } = openStoredQueue(scope);
    this.queue = queue;
    const counting = Tracker.autorun(() => {
      const count = queue.numRemaining.get();
      if (!scope.subQueueId && !scope.cardIds && queue.loader.hasLoaded) cardsInOpenQueue.set(count);
    }, "cardsInOpenQueue");
    if (!scope.subQueueId && !scope.cardIds) {
      const { knowledgeBaseId } = scope;
      // The load that has just begun.
      const loaded = queue.loader.loadItems();
      loaded.then(() => renewGoalBeforePractice(knowledgeBaseId, queue.numRemaining.getNonReactive())).catch(() => {});
    }
    const watching = this.watchGoal();
    this.close = () => {
      counting.stop("closed");
      watching.stop("closed");
      cardsInOpenQueue.set(undefined);
      close();
    };
  }

  /** The card on screen, as soon as the queue has come to it: keys don't wait for the next paint. Reactive. */
  get card(): QueueCard | undefined {
    const item = this.queue.currentCard;
    const isTyping = queueSettings.queueTypeAnswer.get();
    if (item !== this.shown?.item || isTyping !== this.shown?.isTyping) {
      const card = isCardItem(item) ? Tracker.nonreactive(() => createQueueCard(item, this.queue)) : undefined;
      this.shown = { item, isTyping, card };
    }
    return this.shown?.card;
  }

  /** Reactive. */
  get goal(): GoalDisplayInfo {
    const { knowledgeBaseId, subQueueId } = this.scope;
    return getQueueGoalDisplay({
      knowledgeBaseId,
      subQueueId,
      numberOfCards: this.queue.numRemaining.get(),
      studiedInSession: this.queue.numDone.get(),
    });
  }

  /** One pause on the day: when the goal is reached and cards are left. */
  private watchGoal(): Computation {
    let wasReached: boolean | undefined;
    return Tracker.autorun(() => {
      const { firstGoalTarget, isFirstGoalDone } = this.goal;
      const hasAnswered = this.queue.numDone.get() > 0;
      const isCardLeft = isCardItem(this.queue.currentCard);
      if (wasReached === false && isFirstGoalDone && hasAnswered && isCardLeft && firstGoalTarget >= SMALLEST_GOAL) {
        Tracker.nonreactive(() => this.queue.interrupt({ QueueType: "GoalReached", id: "slide" }));
      }
      wasReached = isFirstGoalDone;
    }, "watchGoal");
  }

  readonly edit = (): void => {
    this.isEditing.set(true);
  };

  /** The note may no longer ask what the card asks. */
  endEditing(): void {
    this.isEditing.set(false);
    this.queue.leaveGoneCard();
  }
}

/** The one that was opened last stands last. */
export const openPractices = new ReactiveVar<readonly Practice[]>([], Object.is, "openPractices");
