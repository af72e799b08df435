import { renewSmallGoal } from "#client/cards/todays_goal/todays_goal.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import { createQueueCard } from "../card/create_queue_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import type { PracticeScope } from "../controller/due_cards.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { openStoredQueue } from "../controller/stored_queue.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";
import { getQueueGoalDisplay } from "../goal/queue_goal.ts";
import { tellCardsInOpenQueue } from "../queue_count.ts";
import { isCardItem, type QueueItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { viewOrDisableAncestors } from "./ancestors_popup.tsx";
import { askForNote } from "./ask_for_note.tsx";

/** Neither a goal of a card or two is worth a pause, nor one right before the end. */
const A_HANDFUL = 5;

/** What one queue on screen has in common with the bar above it. */
export class Practice {
  readonly queue: QueueController;
  readonly askForNote = askForNote;
  readonly skip = (): void => this.card?.skip();
  readonly viewAncestors = viewOrDisableAncestors;
  private readonly closeQueue: () => void;
  private readonly computations: Computation[];
  private readonly edited = new ReactiveVar<QueueCard | undefined>(undefined, Object.is, "editedCard");
  private shown?: { item: QueueItem | undefined; isTyping: boolean; card: QueueCard | undefined };

  constructor(readonly scope: PracticeScope) {
    const { close, queue } = openStoredQueue(scope);
    this.queue = queue;
    this.closeQueue = close;
    this.computations = [this.watchGoal()];
    if (!scope.subQueueId && !scope.cardIds) this.computations.push(this.tellCount());
  }

  close(): void {
    for (const computation of this.computations) computation.stop("closed");
    tellCardsInOpenQueue(undefined);
    this.closeQueue();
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
      const { firstGoalTarget, isFirstGoalDone, totalDue } = this.goal;
      const hasAnswered = this.queue.numDone.get() > 0;
      const isWorthIt = Math.min(firstGoalTarget, totalDue) >= A_HANDFUL && isCardItem(this.queue.currentCard);
      if (wasReached === false && isFirstGoalDone && hasAnswered && isWorthIt) {
        Tracker.nonreactive(() => this.queue.interrupt({ QueueType: "GoalReached", id: "slide" }));
      }
      wasReached = isFirstGoalDone;
    }, "watchGoal");
  }

  /** For the sidebar. */
  private tellCount(): Computation {
    let isFirst = true;
    return Tracker.autorun(() => {
      const count = this.queue.numRemaining.get();
      if (!this.queue.loader.hasLoaded) return;
      tellCardsInOpenQueue(count);
      if (isFirst) renewSmallGoal(this.scope.knowledgeBaseId, count);
      isFirst = false;
    }, "tellCount");
  }

  /** Reactive. */
  get isEditing(): boolean {
    return this.edited.get() !== undefined && this.edited.get() === this.card;
  }

  readonly edit = (): void => {
    this.edited.set(this.card);
  };

  /** The note may no longer ask what the card asks. */
  endEditing(): void {
    this.edited.set(undefined);
    this.queue.leaveGoneCard();
  }
}

/** The one that was opened last stands last. */
export const openPractices = new ReactiveVar<readonly Practice[]>([], Object.is, "openPractices");
