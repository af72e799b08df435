import { captureException } from "#client/diagnostics/error_reporter.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { DeckActiveStatus } from "#client/storage/tinygraph/graph_codes.ts";
import type { DayLimits } from "#client/storage/tinygraph/queries/queue.ts";
import {
  type BackData,
  type CardItem,
  isCardItem,
  isSameItem,
  isWithheldCardsItem,
  type LoadingItem,
  type QueueItem,
  queueItemKey,
  type SlideItem,
  unansweredItem,
} from "../../queue_items.ts";
import { buildProviderChain, type ChainRules, type ProviderChain } from "../providers/provider_chain.ts";
import { AnswerWrites } from "./answer_writes.ts";
import { BackHistory, type PreviousCard } from "./back_history.ts";
import { QueueLoader } from "./queue_loader.ts";
import type { LoadResult, QueueControllerPlugin, QueuePorts } from "./queue_ports.ts";

export interface QueueOptions {
  ports: QueuePorts;
  rules: ChainRules;
  /** The set of cards does not change while it is practised, whether or not they are due. */
  isFixedCardSetQueue?: boolean;
  onNoCardsToStart?(): void;
}

interface LeaveOptions {
  countAsPracticedCard?: boolean;
}

const NUM_PREPARED_CARDS = 10;
/** So many cards come before the one that was just forgotten, when all others were done. */
const MOST_BETWEEN = 5;

/** The decks that go first are practised to their end, and a slide says so. */
const slidesAfterPhase: { [Phase in DeckActiveStatus]?: SlideItem } = {
  [DeckActiveStatus.InAnyExam]: { QueueType: "EndExamPractice" },
  [DeckActiveStatus.InAnyActive]: { QueueType: "TransitionOutOfActive" },
};

/** The item of the queue that changed it last. */
export const ReactiveCurrentQueueCard = new ReactiveVar<QueueItem | undefined>(undefined, Object.is, "queueCard");
// For people who look into a window from its console.
Object.assign(globalThis, { ReactiveCurrentQueueCard });

/**
 * One run of practice: what is on screen, what comes next, and the way back. It never waits to show the next item: what is
 * not ready becomes a loading item, which the queue leaves by itself.
 */
export class QueueController {
  readonly chain: ProviderChain;
  readonly queueLoader: QueueLoader;
  readonly answers: AnswerWrites;
  readonly backHistory = new BackHistory((previous) => this.showAgain(previous));
  readonly queueControllerPlugins: QueueControllerPlugin[] = [];
  /** How many cards have been answered since the queue was opened, without those that are asked again. */
  readonly numDone = new ReactiveVar<number>(0, Object.is, "numDone");
  /** How many cards are left with the one on screen, also those that are not loaded yet. */
  readonly numRemaining = new ReactiveVar<number>(0, Object.is, "numRemaining");
  /** While the user rewrites the card on screen, it stays whatever becomes of it. */
  isCurrentCardHeld = false;
  /** Any card since the queue was opened, also one that is asked again. */
  hasAnsweredCard = false;
  private readonly current = new ReactiveVar<QueueItem | undefined>(undefined, Object.is, "currentCard");
  private readonly doneCardIds = new Set<string>();
  /** Still due, but left for later: the next answer would fail as well, and the run could never end. */
  private readonly unsavedCards = new Map<string, CardItem>();
  private readonly ports: QueuePorts;
  private cardPhase: DeckActiveStatus | undefined;
  /** They come before the next card, one after the other. */
  private pendingSlides: SlideItem[] = [];
  /** The card that was answered last. */
  private lastLeftCardId: string | undefined;
  /** It was forgotten when all others were done. More were loaded, so that it isn't asked at once. */
  private waitingAlone: { item: CardItem; slide?: SlideItem } | undefined;
  private extraExternalCardsToFetch = 0;
  private mayHaveMore = false;
  /** The last load brought only cards whose turn comes after those of this phase. */
  private isPhaseOver = false;
  private extraCards: DayLimits = { fresh: 0, stale: 0 };
  private hasStopped = false;
  private wasLeft: ((item: CardItem) => boolean) | undefined;

  constructor({ ports, rules, isFixedCardSetQueue, onNoCardsToStart }: QueueOptions) {
    this.ports = ports;
    this.chain = buildProviderChain(rules);
    this.answers = new AnswerWrites(ports, (item) => this.noteUnsavedAnswer(item));
    this.queueLoader = new QueueLoader(this, ports, isFixedCardSetQueue, onNoCardsToStart);
  }

  /** The card at which the user left an earlier run comes first, if it is still to be practised. */
  start(wasLeft?: (item: CardItem) => boolean): void {
    this.wasLeft = wasLeft;
    this.showNext();
  }

  /** Nothing changes on screen after that; answers on their way are still written. */
  stop(): void {
    this.hasStopped = true;
    if (ReactiveCurrentQueueCard.getNonReactive() === this.onScreen) ReactiveCurrentQueueCard.set(undefined);
  }

  // What it has

  /** Reactive. Nothing when the queue is finished, and before it has started. */
  get currentCard(): QueueItem | undefined {
    return this.current.get();
  }

  /** Without the one on screen. */
  numRemainingCards({ ignoreNonLoadedCards = false } = {}): number {
    return this.chain.head.numRemainingCards() + (ignoreNonLoadedCards ? 0 : this.extraExternalCardsToFetch);
  }

  /** The user has put all that is left off for later, and would only be asked about it again. */
  get isAllLeftForLater(): boolean {
    const { withholding } = this.chain;
    const numPostponed = withholding.reduce((sum, link) => sum + (link.isPostponed ? link.withheldCards.length : 0), 0);
    return numPostponed === this.numRemaining.get();
  }

  /** Those that are loaded, the one on screen first. */
  allCardsInQueue(): CardItem[] {
    const { onScreen } = this;
    return [...(isCardItem(onScreen) ? [onScreen] : []), ...this.chain.head.allCards()];
  }

  hasCard(cardId: string): boolean {
    return this.allCardsInQueue().some((item) => item.cardId === cardId);
  }

  /** Reactive. Cards that are still to be learnt are counted apart only while one of them is on screen. */
  remainingCardCounts(): { needToLearn: number; review: number; total: number } {
    const total = this.numRemaining.get();
    const { currentCard } = this;
    const isLearning = isCardItem(currentCard) && currentCard.card.notYetLearned;
    const needToLearn = isLearning ? this.allCardsInQueue().filter(({ card }) => card.notYetLearned).length : 0;
    return { needToLearn, review: total - needToLearn, total };
  }

  /** Without the text of any note. */
  getDebugInfo(): string {
    const figures = {
      current: this.onScreen?.QueueType,
      loads: this.queueLoader.loadedCount,
      phase: this.cardPhase,
      waiting: this.chain.head.numRemainingCards(),
      toFetch: this.extraExternalCardsToFetch,
      done: this.doneCardIds.size,
      isSaving: this.answers.isSaving(),
      ...Object.fromEntries(this.chain.withholding.map(({ name, withheldCards }) => [name, withheldCards.length])),
    };
    return JSON.stringify(figures);
  }

  // What the user does

  /** The card on screen is done for this run. */
  removeCurrentCardFromQueue(extraBackData: BackData, options?: LeaveOptions): void {
    this.leaveCard(extraBackData, false, options);
  }

  /** The card on screen is asked again when all others are done. */
  moveCurrentCardToBackOfQueue(extraBackData: BackData, options?: LeaveOptions): void {
    this.leaveCard(extraBackData, true, options);
  }

  /** The user takes the card out of practice. Going back to it undoes that. */
  removeDisabledCard(item: CardItem, undoDisable: () => Promise<unknown>, others: readonly CardItem[] = []) {
    const previous: PreviousCard = { item, undoDisable, others };
    for (const other of others) this.chain.head.removeCard(other);
    this.removeCardIfIncluded(item);
    this.backHistory.add(previous);
    return previous;
  }

  /** Wherever it is, and without a way back. */
  removeCardIfIncluded(item: CardItem): void {
    this.chain.head.removeCard(item);
    this.backHistory.forgetAnswersTo(item);
    if (isSameItem(item, this.onScreen)) this.showNext();
    else this.updateCounts();
  }

  /** The card that was on screen comes next. */
  setCurrentCardAndPushPriorToFront(item: QueueItem): void {
    const { onScreen: prior } = this;
    this.chain.head.removeCard(item);
    this.unsavedCards.delete(queueItemKey(item));
    if (isCardItem(prior) && !isSameItem(prior, item)) this.chain.head.addCardsToFront([prior]);
    this.setCurrentCard(item);
  }

  /** Before all others, as soon as it can be drawn. */
  async showFirst(item: CardItem): Promise<void> {
    await this.ports.prepareToShow([item]);
    this.setCurrentCardAndPushPriorToFront(item);
  }

  /** The user goes on, or tries again what has failed. Cards that the slide told of are left for later. */
  leaveSlide(): void {
    const { onScreen: slide } = this;
    if (!slide || isCardItem(slide)) return;
    for (const provider of this.chain.withholding) provider.isPostponed ||= provider.slide === slide.QueueType;
    this.showNext();
  }

  /** The user wants the cards that the slide tells of, whatever speaks against it. */
  practiceWithheldCards(): void {
    for (const provider of this.chain.withholding) provider.isLifted ||= provider.slide === this.onScreen?.QueueType;
    this.leaveSlide();
  }

  /** The user wants more cards than the day has room for, or no more of that sort today. */
  answerAboutExtraCards(isWanted: boolean): void {
    const { extraCards, onScreen: slide } = this;
    if (slide?.QueueType !== "ExtraNewCards" && slide?.QueueType !== "ExtraStaleCards") return;
    const sort = slide.QueueType === "ExtraNewCards" ? "fresh" : "stale";
    this.extraCards = { ...extraCards, [sort]: 0 };
    this.ports.answerAboutExtraCards?.(sort, isWanted ? slide.numCards + this.countLeftForLater(sort) : 0);
    this.mayHaveMore ||= isWanted;
    this.leaveSlide();
  }

  /** They keep their room in the day. Hidden ones and those of exams take none. */
  private countLeftForLater(sort: keyof DayLimits): number {
    const hiding = this.chain.withholding.find(({ slide }) => slide === "PrivateCards");
    const isLimited = (item: CardItem) => !item.examDeck && !hiding?.isWithheld(item);
    const isOfSort = ({ card }: CardItem) => (sort === "fresh" ? card.isNew() : card.isStale());
    return this.allCardsInQueue().filter((item) => isLimited(item) && isOfSort(item)).length;
  }

  /** The exam's cards come again tomorrow. */
  removeCardsOfExam(examId: string): void {
    const cards = this.allCardsInQueue().filter(({ examDeck }) => examDeck?._id === examId);
    for (const item of cards) this.chain.head.removeCard(item);
    this.mayHaveMore = true;
    // It was not practised to its end, and no slide says so.
    this.cardPhase = undefined;
    this.waitingAlone = undefined;
    if (cards.includes(this.onScreen as CardItem)) this.showNext();
  }

  /** The user wants the cards that others have given away too. */
  practiceBuriedCards(): void {
    if (this.chain.buried) this.chain.buried.practiceBuriedCards = true;
    this.leaveSlide();
  }

  /** The cards of the topic come next, also before one that was put back for the question. */
  selectTopic(clusterId: number): void {
    const { clusterer, head } = this.chain;
    const unseen = head.takeCardsFromFront((item) => !item.inLookbackMode);
    head.addCards(unseen.map(unansweredItem));
    clusterer?.setNextClusterAndLoadCards(clusterId);
    this.leaveSlide();
  }

  /** The user wants to practise after all, after the end or after leaving cards for later. */
  async goOn(): Promise<void> {
    if (this.onScreen) return;
    for (const provider of this.chain.withholding) provider.isPostponed = false;
    this.chain.head.addCards([...this.unsavedCards.values()]);
    this.unsavedCards.clear();
    this.showNext();
    if (!this.onScreen) await this.queueLoader.refreshItems();
  }

  /** For those that watch the queue, while the user leaves a card. */
  showBeforeNextCard(slide: SlideItem): void {
    if (!this.pendingSlides.some((each) => isSameItem(each, slide))) this.pendingSlides.push(slide);
  }

  // What the loader does

  /** Takes up new cards; those that are here already stay where they are. Answers those that it is done with. */
  loadCards({ cardPhase, cards, extraCards, extraExternalCardsToFetch, mayHaveMore }: LoadResult): readonly CardItem[] {
    const known = new Set([...this.allCardsInQueue().map(({ cardId }) => cardId), ...this.unsavedCards.keys()]);
    const added = cards.filter((item) => !known.has(item.cardId) && !this.ports.isGone(item));
    if (extraCards) this.extraCards = extraCards;
    const slideBetween = added.length > 0 ? this.slideBefore(cardPhase) : undefined;
    const alone = this.forgottenAlone;
    const isAskedFirst = this.hasCardToShow() || this.peekPresentItem()?.QueueType === "PracticeBuried";
    if (slideBetween && !alone && isAskedFirst) {
      // Their turn has not come.
      this.isPhaseOver = true;
      this.extraExternalCardsToFetch = added.length + extraExternalCardsToFetch;
      this.mayHaveMore = true;
      this.updateCounts();
      return [];
    }
    if (added.length > 0) {
      this.cardPhase = cardPhase;
      this.isPhaseOver = false;
    }
    if (alone && added.length > 0) {
      alone.slide ??= slideBetween;
      this.chain.moveToEnd.comeAfter(MOST_BETWEEN);
    } else if (slideBetween && this.doneCardIds.size > 0) this.showBeforeNextCard(slideBetween);
    this.chain.head.addCards(added);
    const left = this.wasLeft && added.find(this.wasLeft);
    this.wasLeft = undefined;
    if (left) {
      this.chain.head.removeCard(left);
      this.chain.head.addCardsToFront([left]);
    }
    this.extraExternalCardsToFetch = cards.length > 0 ? extraExternalCardsToFetch : 0;
    this.mayHaveMore = cards.length > 0 && (mayHaveMore || extraExternalCardsToFetch > 0);
    if (!this.onScreen || isWithheldCardsItem(this.onScreen)) this.showNext();
    else this.updateCounts();
    return cards;
  }

  /** Those among the given ones that are no longer due, or no longer there. */
  removeCardsThatAreDone(cardIds?: ReadonlySet<string>): CardItem[] {
    const { onScreen, ports } = this;
    const isDone = (item: CardItem) =>
      (cardIds?.has(item.cardId) ?? true) && (ports.isGone(item) || !(item.inLookbackMode || ports.isStillDue(item)));
    const done = this.allCardsInQueue().filter(
      (item) => isDone(item) && !(item === onScreen && this.isCurrentCardHeld),
    );
    for (const item of done) this.chain.head.removeCard(item);
    const isOutdatedSlide = isWithheldCardsItem(onScreen) && done.length > 0;
    if (isOutdatedSlide || done.includes(onScreen as CardItem)) this.showNext();
    else this.updateCounts();
    return done;
  }

  private get onScreen(): QueueItem | undefined {
    return this.current.getNonReactive();
  }

  private slideBefore(nextPhase: DeckActiveStatus | undefined): SlideItem | undefined {
    const { cardPhase } = this;
    return cardPhase !== undefined && (nextPhase ?? cardPhase) < cardPhase ? slidesAfterPhase[cardPhase] : undefined;
  }

  /** While nothing else is there to be shown. */
  private get forgottenAlone(): typeof this.waitingAlone {
    const { chain, onScreen, waitingAlone } = this;
    const isNext = !isCardItem(onScreen) && isSameItem(waitingAlone?.item, chain.head.peekNextCards(1)[0]);
    return isNext ? waitingAlone : undefined;
  }

  private hasCardToShow(): boolean {
    return isCardItem(this.onScreen) || isCardItem(this.chain.head.peekNextCards(1)[0]);
  }

  private leaveCard(extraBackData: BackData, isMovedToBack: boolean, options: LeaveOptions = {}): void {
    const { onScreen: currentCard } = this;
    if (!isCardItem(currentCard)) return;
    const { countAsPracticedCard = true } = options;
    this.backHistory.add({ item: currentCard, extraBackData });
    currentCard.cluster?.scores.set(currentCard.cardId, extraBackData.score);
    if (isMovedToBack) {
      const { forgottenSubIds } = extraBackData;
      this.chain.moveToEnd.addCardsToEndOfQueue([{ ...unansweredItem(currentCard), forgottenSubIds }]);
    }
    if (isMovedToBack || !isGradeScore(extraBackData.score)) this.doneCardIds.delete(currentCard.cardId);
    else this.doneCardIds.add(currentCard.cardId);
    this.hasAnsweredCard ||= isGradeScore(extraBackData.score);
    this.lastLeftCardId = currentCard.cardId;
    if (!isMovedToBack && isSameItem(this.waitingAlone?.item, currentCard)) {
      if (this.waitingAlone?.slide) this.showBeforeNextCard(this.waitingAlone.slide);
      this.waitingAlone = undefined;
    }
    const left = { currentCard, extraBackData, countAsPracticedCard, isMovedToBack };
    this.tellPlugins((plugin) => plugin.onLeaveCard?.(left));
    this.showNext();
  }

  private noteUnsavedAnswer(item: CardItem): void {
    this.doneCardIds.delete(item.cardId);
    if (!this.hasCard(item.cardId)) this.unsavedCards.set(item.cardId, unansweredItem(item));
    this.updateCounts();
  }

  private showAgain(previous: PreviousCard): void {
    if ("extraBackData" in previous) {
      const { extraBackData, item } = previous;
      // It counts among those that are left while it is looked at.
      this.doneCardIds.delete(item.cardId);
      if (this.ports.isGone(item)) this.backHistory.back();
      else this.setCurrentCardAndPushPriorToFront({ ...item, extraBackData, inLookbackMode: true });
      return;
    }
    const enable = async () => {
      await previous.undoDisable();
      // A slide that they were on begins anew: it has gone on without them.
      const items = [previous.item, ...previous.others].map((item) => ({ ...item, cluster: undefined }));
      for (const item of items) this.chain.head.removeCard(item);
      this.chain.head.addCardsToFront(items);
    };
    this.setCurrentCardAndPushPriorToFront(loadingItem(translate("Enabling card"), enable));
  }

  private showNext(): void {
    if (!this.hasStopped) this.setCurrentCard(this.popCard());
  }

  private popCard(): QueueItem | undefined {
    const { answers, lastLeftCardId, ports, queueLoader } = this;
    const slide = this.pendingSlides.shift();
    if (slide) return slide;
    const next = this.peekPresentItem();
    if (isCardItem(next) && next.cardId === lastLeftCardId && this.hasMoreCardsToLoad()) {
      this.lastLeftCardId = undefined;
      this.waitingAlone = { ...this.waitingAlone, item: next };
      return loadingItem(translate("Loading cards"), () => queueLoader.loadItems());
    }
    const saving = () => loadingItem(translate("Saving your review"), () => answers.settled());
    if (isCardItem(next) && !ports.isReadyToShow(next)) {
      return loadingItem(translate("Loading the next card"), () => ports.prepareToShow([next]));
    }
    if (isCardItem(next) && answers.isSaving(next)) return saving();
    if (!next || isWithheldCardsItem(next)) {
      if (answers.isSaving()) return saving();
      const isEndOfPhase = next?.QueueType === "PracticeBuried" && this.isPhaseOver;
      if (this.hasMoreCardsToLoad() && !isEndOfPhase) {
        return loadingItem(translate("Loading cards"), () => queueLoader.loadItems());
      }
    }
    if (!next) return this.questionAboutExtraCards();
    if (isCardItem(next) && !next.cluster) this.gatherCluster(next);
    const item = this.chain.head.popCard();
    // A card that fails here is tried again, and the failure shown, when its turn comes.
    this.preloadCards().catch(() => {});
    return item;
  }

  private questionAboutExtraCards(): SlideItem | undefined {
    const { fresh, stale } = this.extraCards;
    if (stale > 0) return { QueueType: "ExtraStaleCards", numCards: stale };
    return fresh > 0 ? { QueueType: "ExtraNewCards", numCards: fresh } : undefined;
  }

  private peekPresentItem(): QueueItem | undefined {
    for (;;) {
      const [next] = this.chain.head.peekNextCards(1);
      if (!isCardItem(next) || !this.ports.isGone(next)) return next;
      this.chain.head.removeCard(next);
    }
  }

  /** The other cards of its branch come with it, wherever they wait. On one slide they give nothing away. */
  private gatherCluster(next: CardItem): void {
    const branch = this.ports.clusterAround(next);
    if (!branch) return;
    const { buried, head, withholding } = this.chain;
    const isWithheld = (item: CardItem) =>
      withholding.some((link) => link !== buried && !link.isLifted && link.isWithheld(item));
    const isAsked = (item: CardItem) => branch.placeOf(item) >= 0 && !this.ports.isGone(item) && !isWithheld(item);
    const cards = head.allCards().filter((item) => isSameItem(item, next) || isAsked(item));
    cards.sort((a, b) => branch.placeOf(a) - branch.placeOf(b));
    for (const item of cards) head.removeCard(item);
    const cluster = { ...branch, cards, scores: new Map() };
    head.addCardsToFront(cards.map((item) => ({ ...item, cluster })));
  }

  private hasMoreCardsToLoad(): boolean {
    return this.queueLoader.loadedCount === 0 || this.queueLoader.isOutdated || this.mayHaveMore;
  }

  private async preloadCards(): Promise<void> {
    await afterNextPaint();
    await this.ports.prepareToShow(this.chain.head.peekNextCards(NUM_PREPARED_CARDS).filter(isCardItem));
  }

  private setCurrentCard(item: QueueItem | undefined): void {
    this.isCurrentCardHeld = false;
    this.current.set(item);
    ReactiveCurrentQueueCard.set(item);
    this.updateCounts();
    this.tellPlugins((plugin) => plugin.onCurrentCardChanged?.(item));
    if (item?.QueueType === "Loading") void this.leaveWhenLoaded(item);
  }

  private async leaveWhenLoaded(item: LoadingItem): Promise<void> {
    try {
      await item.loadCards();
    } catch (error) {
      this.ports.loadingHasFailed(error);
      if (this.onScreen === item) this.current.set({ ...item, hasFailed: true });
      return;
    }
    if (this.onScreen === item) this.showNext();
  }

  private updateCounts(): void {
    this.numRemaining.set(this.numRemainingCards() + this.unsavedCards.size + Number(isCardItem(this.onScreen)));
    this.numDone.set(this.doneCardIds.size);
  }

  private tellPlugins(tell: (plugin: QueueControllerPlugin) => unknown): void {
    const tellOne = async (plugin: QueueControllerPlugin) => tell(plugin);
    for (const plugin of this.queueControllerPlugins) tellOne(plugin).catch((error) => captureException(error));
  }
}

let numLoadingItems = 0;
const loadingItem = (message: string, loadCards: () => Promise<unknown>): LoadingItem => ({
  QueueType: "Loading",
  id: ++numLoadingItems,
  message,
  loadCards,
});
