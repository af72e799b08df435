import { isGradeScore, RepetitionScore } from "#client/records/repetition_scores.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { AddToFrontCardProvider } from "../providers/add_to_front.ts";
import type { BuriedCardProvider } from "../providers/buried.ts";
import type { CardProvider } from "../providers/card_provider.ts";
import { MoveToEndCardProvider } from "../providers/move_to_end.ts";
import {
  type BackData,
  type CardItem,
  isCardItem,
  isSameItem,
  type LoadingItem,
  type QueueItem,
  queueItemKey,
  type SlideItem,
} from "../queue_items.ts";
import { AnswerWrites } from "./answer_writes.ts";
import { QueueLoader } from "./queue_loader.ts";
import type { LoadResult, QueuePorts } from "./queue_ports.ts";

export interface QueueOptions {
  ports: QueuePorts;
  /** Where the cards wait, and in which order. */
  cards: CardProvider;
  /** Holds cards back that others give away. */
  bury?(cards: CardProvider): BuriedCardProvider;
  /** The set of cards does not change while it is practised, whether or not they are due. */
  isFixedCardSet?: boolean;
}

const NUM_PREPARED_CARDS = 10;

/**
 * One run of practice: what is on screen, what comes next, and the way back. It never waits to show the next item: what is
 * not ready becomes a loading item, which the queue leaves by itself.
 */
export class QueueController {
  readonly loader: QueueLoader;
  readonly answers: AnswerWrites;
  readonly buried: BuriedCardProvider | undefined;
  /** How many cards have been answered since the queue was opened, without those that are asked again. */
  readonly numDone = new ReactiveVar<number>(0, Object.is, "numDone");
  /** How many cards are left with the one on screen, also those that are not loaded yet. */
  readonly numRemaining = new ReactiveVar<number>(0, Object.is, "numRemaining");
  readonly canGoBack = new ReactiveVar<boolean>(false, Object.is, "canGoBack");
  private readonly current = new ReactiveVar<QueueItem | undefined>(undefined, Object.is, "currentCard");
  private readonly head: CardProvider;
  private readonly addToFront: AddToFrontCardProvider;
  private readonly moveToEnd: MoveToEndCardProvider;
  private readonly doneCardIds = new Set<string>();
  private readonly previousCards: { item: CardItem; backData: BackData }[] = [];
  private readonly ports: QueuePorts;
  /** Cards that this queue has had. Loading leaves them out. */
  private readonly usedCardIds = new Set<string>();
  private numCardsToFetch = 0;
  private hasStopped = false;

  constructor({ ports, cards, bury, isFixedCardSet }: QueueOptions) {
    this.ports = ports;
    this.moveToEnd = new MoveToEndCardProvider(cards);
    this.buried = bury?.(this.moveToEnd);
    this.addToFront = new AddToFrontCardProvider(this.buried ?? this.moveToEnd);
    this.head = this.addToFront;
    this.answers = new AnswerWrites(ports);
    this.loader = new QueueLoader(this, ports, isFixedCardSet);
  }

  /** Reactive. Nothing when the queue is finished, and before it has started. */
  get currentCard(): QueueItem | undefined {
    return this.current.get();
  }

  start(): void {
    this.showNext();
  }

  /** Nothing changes on screen after that; answers on their way are still written. */
  stop(): void {
    this.hasStopped = true;
  }

  /** The user has answered the card, or skipped it. With `comesBack` it is asked again when all others are done. */
  leaveCard(item: CardItem, backData: BackData, { comesBack = false } = {}): void {
    if (!isSameItem(item, this.current.getNonReactive())) return;
    this.previousCards.push({ item, backData });
    if (comesBack) this.moveToEnd.addCardsToEndOfQueue([asNew(item)]);
    if (comesBack) this.doneCardIds.delete(item.cardId);
    else if (backData.answer && isGradeScore(backData.score)) this.doneCardIds.add(item.cardId);
    this.showNext();
  }

  /** The card is no longer practised: it leaves without a way back. */
  removeCard(item: CardItem): void {
    this.head.removeCard(item);
    const index = this.previousCards.findIndex((previous) => isSameItem(previous.item, item));
    if (index >= 0) this.previousCards.splice(index, 1);
    if (isSameItem(item, this.current.getNonReactive())) this.showNext();
    else this.updateCounts();
  }

  /** A card that was removed is practised after all: it comes next. */
  bringBack(item: CardItem): void {
    this.addToFront.addCardsToFront([asNew(item)]);
    if (this.current.getNonReactive()) this.updateCounts();
    else this.showNext();
  }

  /** Shows the card before this one again, with what was answered. Answers false when there is none. */
  back(): boolean {
    const previous = this.previousCards.pop();
    if (!previous) return false;
    const current = this.current.getNonReactive();
    this.head.removeCard(previous.item);
    if (isCardItem(current) && !isSameItem(current, previous.item)) this.addToFront.addCardsToFront([current]);
    this.show({ ...previous.item, extraBackData: previous.backData, inLookbackMode: true });
    return true;
  }

  /** The user wants the cards that others have given away too. */
  practiceBuriedCards(): void {
    if (this.buried) this.buried.practiceBuriedCards = true;
    this.showNext();
  }

  /** Shows the slide before the card on screen, which the user has not seen yet. */
  interrupt(slide: SlideItem): void {
    this.putBackCurrentCard();
    this.show(slide);
  }

  /** The user goes on, or tries again what has failed. */
  leaveSlide(): void {
    this.showNext();
  }

  /** The user leaves the rest for another time. */
  finish(): void {
    this.putBackCurrentCard();
    this.show(undefined);
  }

  /** The user wants to practise after all, after the end or after leaving the rest for another time. */
  async goOn(): Promise<void> {
    if (this.current.getNonReactive()) return;
    this.showNext();
    if (!this.current.getNonReactive()) await this.loader.refreshItems();
  }

  /** After the note of the card on screen was edited. */
  leaveGoneCard(): void {
    const item = this.current.getNonReactive();
    if (isCardItem(item) && this.ports.isGone(item)) this.showNext();
  }

  /** Takes up new cards; those that are here already stay where they are. */
  loadCards({ cards, extraExternalCardsToFetch }: LoadResult): void {
    const known = new Set(
      [...this.head.allCards(), this.current.getNonReactive()].map((item) => item && queueItemKey(item)),
    );
    const added = cards.filter((item) => !known.has(queueItemKey(item)) && !this.ports.isGone(item));
    for (const { cardId } of cards) this.usedCardIds.add(cardId);
    this.head.addCards(added);
    this.numCardsToFetch = added.length > 0 ? extraExternalCardsToFetch : 0;
    this.updateCounts();
    if (this.loader.hasLoaded && !this.current.getNonReactive()) this.showNext();
  }

  /** Another window or device has answered them, or their time was changed. */
  removeDoneCards(): void {
    const isDone = (item: CardItem) => this.ports.isGone(item) || !this.ports.isStillDue(item);
    for (const item of this.head.allCards().filter(isDone)) {
      this.head.removeCard(item);
      // It may come to be due again, when a change is undone.
      this.usedCardIds.delete(item.cardId);
    }
    const current = this.current.getNonReactive();
    if (isCardItem(current) && !current.inLookbackMode && isDone(current)) this.showNext();
    else this.updateCounts();
  }

  /** A card was written, by whomever. One that this queue does not know may be due: it looks again at its end. */
  noteChangedCard(cardId: string): void {
    if (!this.usedCardIds.has(cardId)) this.loader.isOutdated = true;
  }

  /** After changes by others. A queue that had ended goes on when there is something new. */
  followChanges(): void {
    if (!this.loader.hasLoaded) return;
    this.removeDoneCards();
    // Not as an item on screen: it would come and go with each note that somebody writes.
    if (this.loader.isOutdated && !this.current.getNonReactive()) {
      this.loader.loadItems().catch((error) => this.ports.loadingHasFailed(error));
    }
  }

  /** Without the one on screen. */
  numWaitingCards(): number {
    return this.head.numRemainingCards();
  }

  getUsedCardIds(): string[] {
    return [...this.usedCardIds];
  }

  forgetUsedCards(): void {
    this.usedCardIds.clear();
  }

  private putBackCurrentCard(): void {
    const current = this.current.getNonReactive();
    if (isCardItem(current)) this.addToFront.addCardsToFront([current]);
  }

  private showNext(): void {
    if (!this.hasStopped) this.show(this.popCard());
  }

  private popCard(): QueueItem | undefined {
    let [next] = this.head.peekNextCards(1);
    while (isCardItem(next) && this.ports.isGone(next)) {
      this.head.removeCard(next);
      [next] = this.head.peekNextCards(1);
    }
    if (isCardItem(next) && !this.ports.isReadyToShow(next)) {
      const item = next;
      return loadingItem(translate("Loading the next card"), () => this.ports.prepareToShow([item]));
    }
    if (isCardItem(next) && this.answers.isSaving(next)) {
      return loadingItem(translate("Saving your review"), () => this.answers.settled());
    }
    if (next) {
      const item = this.head.popCard();
      void this.ports.prepareToShow(this.head.peekNextCards(NUM_PREPARED_CARDS).filter(isCardItem));
      return item;
    }
    if (this.answers.isSaving()) return loadingItem(translate("Saving your review"), () => this.answers.settled());
    if (this.loader.hasLoaded && !this.loader.isOutdated && this.numCardsToFetch === 0) return undefined;
    return loadingItem(translate("Loading cards"), () => this.loader.loadItems());
  }

  private show(item: QueueItem | undefined): void {
    this.current.set(item);
    this.updateCounts();
    if (isCardItem(item)) this.ports.cardIsShown(item);
    else if (item?.QueueType === "Loading") void this.leaveWhenLoaded(item);
  }

  private async leaveWhenLoaded(item: LoadingItem): Promise<void> {
    try {
      await item.loadCards();
    } catch (error) {
      this.ports.loadingHasFailed(error);
      if (this.current.getNonReactive() === item) this.current.set({ ...item, hasFailed: true });
      return;
    }
    if (this.current.getNonReactive() === item) this.showNext();
  }

  private updateCounts(): void {
    const isOnScreen = isCardItem(this.current.getNonReactive());
    this.numRemaining.set(this.numWaitingCards() + this.numCardsToFetch + Number(isOnScreen));
    this.numDone.set(this.doneCardIds.size);
    this.canGoBack.set(this.previousCards.length > 0);
  }
}

/** Whether a card is asked again in this run after that answer. */
export const comesBackAfter = (score: RepetitionScore): boolean => score === RepetitionScore.AGAIN;

function asNew({ inLookbackMode: _, extraBackData: __, ...item }: CardItem): CardItem {
  return item;
}

let numLoadingItems = 0;
const loadingItem = (message: string, loadCards: () => Promise<unknown>): LoadingItem => ({
  QueueType: "Loading",
  id: String(++numLoadingItems),
  message,
  loadCards,
});
