import { shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { checkFreeStreakDay } from "#client/cards/streaks/free_day.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { pages } from "#client/model/decks/needs.ts";
import { beginCanvasAtCover } from "#client/model/payloads/canvas_view.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { type GradeDescription, grades } from "#client/records/grades.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { isTaskCompleted } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { isBeautifulQueueDisplayMode, isIntroPopupDue } from "../display_mode.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";
import { countAgain, readQueueCount } from "../goal/queue_count.ts";
import { getQueueGoalDisplay } from "../goal/queue_goal.ts";
import { currentRoute, examProgress, queueEvents } from "../needs.ts";
import { type CardItem, isCardItem } from "../queue_items.ts";
import { answerShapeOf } from "./card/answer_lines.ts";
import { createQueueCard } from "./card/create_queue_card.ts";
import type { SpacedRepetitionBase } from "./card/spaced_repetition_base.ts";
import type { CheckpointRef } from "./checkpoint.ts";
import type { QueueController } from "./controller/queue_controller.ts";
import { isGlobalQueue, type QueueProps } from "./controller/queue_props.ts";
import { isCardGone } from "./controller/stored_ports.ts";
import { openStoredQueue, type StoredQueue } from "./controller/stored_queue.ts";
import { openPractices } from "./open_practices.ts";

/** Neither a goal of a card or two is worth a pause, nor one right before the end. */
const A_HANDFUL = 5;

const twoGrades = grades.filter(({ score }) => score === RepetitionScore.AGAIN || score === RepetitionScore.GOOD);

/** One queue on screen: what its page, its keys and the bar above it have in common. */
export class Practice {
  readonly queue: QueueController;
  readonly checkpointRef: CheckpointRef = {};
  /** Cards that an earlier run, which this one takes up, was done with. */
  readonly numResumed: number;
  /** One in a document takes neither keys nor the focus until the user has clicked there. */
  isInUse: boolean;
  private readonly stored: StoredQueue;
  private readonly computations: Computation[];
  private readonly editedItem = new ReactiveVar<CardItem | undefined>(undefined, Object.is, "editedItem");
  private shown?: { card: SpacedRepetitionBase; answerShape: string };
  /** Of a deck's cards for today: those that were done with before this run. 0 until they are counted. */
  private readonly doneBefore = new ReactiveVar<number>(0, Object.is, "doneBefore");

  constructor(
    readonly props: QueueProps,
    /** Puts a new run in the place of this one. */
    private readonly reopen: () => void,
  ) {
    this.stored = openStoredQueue(props);
    this.queue = this.stored.queue;
    // All cards there come only when they are asked for.
    this.isInUse = !props.embedded || props.subQueueAllMode === true;
    this.numResumed = this.stored.finishedCards?.cardIds.length ?? 0;
    this.computations = [
      this.watchCardOnScreen(),
      this.watchEndOfDay(),
      ...(props.embedded || props.article ? [] : [this.watchGoal(), this.greetOnce()]),
      ...(props.subQueueId && !props.subQueueAllMode && !props.cardIds ? [this.countDeck(props.subQueueId)] : []),
    ];
    if (isGlobalQueue(props)) void countAgain().catch(captureException);
    if (!props.embedded) openPractices.set([...openPractices.getNonReactive(), this]);
  }

  close(): void {
    openPractices.set(openPractices.getNonReactive().filter((each) => each !== this));
    for (const computation of this.computations) computation.stop("closed");
    this.stored.close();
    examProgress().checkIfBehindOnExams();
    queueEvents().emit("QueueExit", {});
  }

  /** The card on screen, as soon as the queue has come to it: keys don't wait for the next paint. Reactive. */
  get card(): SpacedRepetitionBase | undefined {
    const { props, queue, shown } = this;
    const item = queue.currentCard;
    if (!isCardItem(item)) return undefined;
    const answerShape = item.cardType === FORWARD_CARD_TYPE ? answerShapeOf(item.q) : "";
    const before = shown?.card.item === item ? shown.card : undefined;
    if (before && shown?.answerShape === answerShape) return before;
    const card = Tracker.nonreactive(() => createQueueCard({ item, props, queue }, before));
    this.shown = { card, answerShape };
    return card;
  }

  /** Cards of what is practised that are done with today. One that was forgotten is not. Reactive. */
  get numStudied(): number {
    return this.queue.numDone.get() + Math.max(this.numResumed, this.doneBefore.get());
  }

  /** Reactive. Of the day's practice it tells what all places tell: the queue itself knows only when it ends. */
  get goal(): GoalDisplayInfo {
    const { cardIds, knowledgeBaseId, subQueueAllMode, subQueueId } = this.props;
    const { due, isCounted } = isGlobalQueue(this.props) ? readQueueCount() : { due: 0, isCounted: false };
    return getQueueGoalDisplay({
      knowledgeBaseId,
      subQueueId,
      isOfItsOwn: !!(cardIds || subQueueAllMode),
      // A table or a cluster is asked as a whole, also beyond what the day has room for.
      numberOfCards: (isCounted && due) || this.queue.numRemaining.get(),
      studiedInSession: this.numStudied,
    });
  }

  /** Reactive. */
  get gradedQueue(): { isCompactQueue: boolean; subQueueAllMode: boolean } {
    return { isCompactQueue: !isBeautifulQueueDisplayMode(), subQueueAllMode: !!this.props.subQueueAllMode };
  }

  /** Reactive. */
  get offeredGrades(): readonly GradeDescription[] {
    return shouldShowFourGradeButtons(this.gradedQueue) ? grades : twoGrades;
  }

  /** Reactive. */
  get canGoBack(): boolean {
    return this.queue.backHistory.canGoBack || !!this.card?.canGoBackWithin;
  }

  /** Within the card, or else to the one before. */
  back(): void {
    if (!this.isEditing && !this.card?.overrideDefaultBackAction()) this.queue.backHistory.back();
  }

  /** Reactive. */
  get isEditing(): boolean {
    return this.editedItem.get() !== undefined && this.editedItem.get() === this.queue.currentCard;
  }

  /** A whole document is opened, a line is written in place. */
  editNow(): void {
    const item = this.card?.item;
    if (item && isOpenedAsPage(item.q)) void beginCanvasAtCover(item.q, item.cardType).then(() => item.q.zoomIntoZib());
    else {
      this.editedItem.set(item);
      this.queue.isCurrentCardHeld = true;
    }
  }

  /** Of the cards that wait. It is asked when it has been written anew. */
  editCard(item: CardItem): void {
    const waiting = this.queue.allCardsInQueue().find(({ cardId }) => cardId === item.cardId);
    this.queue.setCurrentCardAndPushPriorToFront(waiting ?? item);
    this.editNow();
  }

  /** The first time the user learns what it does. */
  async skip(): Promise<void> {
    const { card, props } = this;
    if (!card) return;
    if (card.earlierGrade === undefined && !isTaskCompleted(Trackables.SkippedFlashcard)) {
      const whatHappens = [
        translate("The card comes back in about an hour and your schedule for it doesn't change."),
        props.subQueueAllMode && translate("In this session it moves to the end of the queue instead."),
      ];
      const isAccepted = await confirmUser(whatHappens.filter(Boolean).join(" "), {
        title: translate("Skip this card?"),
        acceptButtonLabel: translate("Skip Card"),
      });
      if (!isAccepted || Tracker.nonreactive(() => this.card) !== card) return;
    }
    card.skip();
  }

  endEditing(): void {
    this.editedItem.set(undefined);
    this.queue.isCurrentCardHeld = false;
  }

  /** Shows some documents and concepts that cards are left of. Answers false when there is nothing to choose. */
  async offerTopics(): Promise<boolean> {
    const { props, queue } = this;
    const clusterIds = new Set(queue.allCardsInQueue().flatMap((item) => item.clusterIds ?? []));
    const zibs = await getZibCollection(props.knowledgeBaseId).findManyFromNumberIdsAsync([...clusterIds]);
    const zibsById = new Map(zibs.filter(isTopic).map((zib) => [zib[X_NUMBER_ID], zib]));
    const sampled = queue.chain.clusterer?.randomlySampleClusters((id) => zibsById.has(id)) ?? [];
    const topics = sampled.map((topic) => ({ ...topic, zib: zibsById.get(topic.clusterId)! }));
    if (topics.length > 0) queue.setCurrentCardAndPushPriorToFront({ QueueType: "SelectTopic", topics });
    return topics.length > 0;
  }

  async startOver(): Promise<void> {
    await this.stored.finishedCards?.clear();
    this.reopen();
  }

  /** To where the user was before. Of the decks on the flashcards home the one that was practised has the focus then. */
  handleExitQueue(): void {
    const { subQueueId } = this.props;
    const place = Tracker.nonreactive(() => currentRoute().placeBehindPractice());
    if (subQueueId && place === "home") FastSession.currentFocusedZibId.set(subQueueId);
    pages().open("FlashcardsClose", {});
  }

  /** A pause when the day's goal is reached, and at each further target, if cards are left. */
  private watchGoal(): Computation {
    let day: string | undefined;
    let reachedBefore: number | undefined;
    return Tracker.autorun(() => {
      const today = getDateBucket();
      if (day !== today) {
        day = today;
        reachedBefore = undefined;
        // It tells of the day before: the computer may have slept since.
        Tracker.nonreactive(() => this.queue.currentCard?.QueueType === "GoalReached" && this.queue.leaveSlide());
      }
      const { firstGoalTarget, isFirstGoalDone, stretchTargets, studiedToday, totalDue } = this.goal;
      const reached = isFirstGoalDone ? 1 + stretchTargets.filter((target) => target <= studiedToday).length : 0;
      const isWorthIt = Math.min(firstGoalTarget, totalDue) >= A_HANDFUL && this.queue.hasAnsweredCard;
      // Another window may reach the goal while a card is half answered here.
      const isUntouched = Tracker.nonreactive(() => this.card?.revealedAnswer === false && !this.isEditing);
      if (reachedBefore !== undefined && reached > reachedBefore && isWorthIt) {
        const slide = { QueueType: "GoalReached" } as const;
        if (isUntouched) Tracker.nonreactive(() => this.queue.setCurrentCardAndPushPriorToFront(slide));
        else this.queue.showBeforeNextCard(slide);
      }
      reachedBefore = Math.max(reached, reachedBefore ?? 0);
    }, "watchGoal");
  }

  /** Perhaps all is done that should be asked today, be it deck by deck. The user may leave at the slide that advises to. */
  private watchEndOfDay(): Computation {
    return Tracker.autorun(() => {
      const { chain, currentCard, queueLoader } = this.queue;
      // What the user is still asked about is nobody's duty today.
      const isQuestion = ["PracticeBuried", "ExtraNewCards", "ExtraStaleCards"].includes(currentCard?.QueueType ?? "");
      const isOver = isQuestion || (!currentCard && queueLoader.loadedCount > 0);
      if (!isOver) return;
      Tracker.nonreactive(() => {
        const leftForLater = (chain.buried?.withheldCards ?? []).filter(
          ({ card, examDeck }) => examDeck || card.isDue(),
        );
        void checkFreeStreakDay(this.props.knowledgeBaseId, leftForLater.length);
      });
    }, "watchEndOfDay");
  }

  /** Its note may stop asking this at any time: it is edited, removed or disabled, here or elsewhere. */
  private watchCardOnScreen(): Computation {
    return Tracker.autorun(() => {
      const item = this.queue.currentCard;
      if (!isCardItem(item) || this.isEditing || !isCardGone(item, this.props)) return;
      Tracker.nonreactive(() => this.queue.removeCardIfIncluded(item));
    }, "confirmCardStillExists");
  }

  /** Whoever has come to the beautiful practice sees what can be chosen there, beside the first card. */
  private greetOnce(): Computation {
    let hasGreeted = false;
    return Tracker.autorun(() => {
      if (hasGreeted || !isCardItem(this.queue.currentCard) || !isIntroPopupDue()) return;
      hasGreeted = true;
      void import("./grading_choice/intro_popup.tsx").then((intro) =>
        intro.openBeautifulQueueIntroPopup(this.queue.allCardsInQueue()),
      );
    }, "BeautifulQueueIntroPopupTrigger");
  }

  /** Anew with each answer: more may be due by then. */
  private countDeck(deckId: string): Computation {
    return Tracker.autorun(() => {
      this.queue.numRemaining.get();
      const count = async () => {
        const deck = await getZibCollection(this.props.knowledgeBaseId).findOneAsync(deckId);
        // Before the queue has loaded, everything would count as done.
        if (this.queue.queueLoader.loadedCount === 0) return;
        // A card that was skipped or switched off is neither done nor due once that is written.
        await this.queue.answers.settled();
        const { total = 0 } = (await deck?.practicedTodayCounts()) ?? {};
        const { numDone, numRemaining } = this.queue;
        this.doneBefore.set(total - numRemaining.getNonReactive() - numDone.getNonReactive());
      };
      void count().catch(captureException);
    }, "countDeck");
  }
}

export function isOpenedAsPage(zib: ZibObject): boolean {
  const { HandwrittenDocument, UploadedFile } = BuiltInPowerupCode;
  return zib.isTaggedAsDocument() || zib.hasPowerup(HandwrittenDocument) || zib.hasPowerup(UploadedFile);
}

function isTopic(zib: ZibObject): boolean {
  const isFit = zib.isTaggedAsDocument() ? !zib.isExplicitFolder() : zib.getType() === ZibType.CONCEPT;
  return isFit && !zib.getHasAncestorWithPrivatePowerup();
}
