import { Cards } from "#client/cards/card/card_collection.ts";
import { needsInternet } from "#client/cards/card_set/card_types.ts";
import { getDateBucket } from "#client/cards/learning_days.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { isTimeToAskForGradingButtons } from "../../display_mode.ts";
import { queueEvents, signUp } from "../../needs.ts";
import { type CardItem, isCardItem, type QueueItem, unansweredItem } from "../../queue_items.ts";
import { allClustersDisabled } from "../../queue_settings.ts";
import { extraCheckWatcher } from "../lesson_cards/extra_check.ts";
import { handoffWatcher } from "../native_queue/handoff.ts";
import type { CardProvider } from "../providers/card_provider.ts";
import { ClustererCardProvider } from "../providers/clusterer.ts";
import { InOrderCardProvider, RandomCardProvider } from "../providers/plain_orders.ts";
import type { ChainRules } from "../providers/provider_chain.ts";
import { addRecentlySeenCard, latestSpoilerSeenAt, wasSeenLast } from "../providers/spoilers.ts";
import { practiceResults } from "../rewards/practice_results.ts";
import type { PreviousCard } from "./back_history.ts";
import { QueueCheckpointTracker } from "./checkpoint_tracker.ts";
import { DeckPracticeRecorder } from "./deck_practice.ts";
import { isForExamTomorrow, isTimeForExamWarnings, markExamsDoneWhenOnlyBuriedCardsLeft } from "./exam_goals.ts";
import { FinishedCards } from "./finished_cards.ts";
import { leechWatcher } from "./leech_watcher.ts";
import { QueueController } from "./queue_controller.ts";
import type { QueueControllerPlugin } from "./queue_ports.ts";
import { isGlobalQueue, type QueueProps } from "./queue_props.ts";
import { storedPorts } from "./stored_ports.ts";

const REFRESH_INTERVAL_MS = 6 * 3_600_000;
/** Others answer many cards one after the other. */
const REFRESH_DELAY_MS = 1000;

export interface StoredQueue {
  queue: QueueController;
  /** Where a run that was left is taken up again. */
  finishedCards?: FinishedCards;
  close(): void;
}

/** Where the user left practice, perhaps to look at the document of the card on screen. */
interface LeftRun {
  cardId?: string;
  previousCards: readonly PreviousCard[];
  day: string;
}

/** By what was practised. */
const leftRuns = new Map<string, LeftRun>();

/** A queue over the cards that are stored. It follows what other windows and devices answer until it is closed. */
export function openStoredQueue(props: QueueProps): StoredQueue {
  const { article, embedded, subQueueAllMode, subQueueId } = props;
  const isApart = !!(article || embedded);
  const finishedCards = FinishedCards.of(props);
  const ports = storedPorts(props, finishedCards?.cardIds);
  const queue = new QueueController({
    ports,
    rules: rulesFor(props),
    isFixedCardSetQueue: subQueueAllMode,
    onNoCardsToStart: props.onNoCardsToStart,
  });
  const deck = subQueueId && !isApart ? new DeckPracticeRecorder(queue, { ...props, subQueueId }) : undefined;
  const results = practiceResults(props);
  const plugins = [
    results,
    buryingWatcher(queue, props),
    eventsForPlugins(),
    new QueueCheckpointTracker(),
    deck,
    finishedCards,
    props.noSRS ? undefined : leechWatcher(queue),
    extraCheckWatcher(queue),
    isApart ? undefined : handoffWatcher(queue, props),
  ];
  queue.queueControllerPlugins.push(...plugins.filter((plugin) => plugin !== undefined));
  const stopFollowing = followChanges(queue, props);
  const run = JSON.stringify(props);
  const leftRun = leftRuns.get(run);
  // Where cards need not be due, the one that was seen last may have been answered.
  const wasLeft = (item: CardItem) =>
    leftRun ? item.cardId === leftRun.cardId : !subQueueAllMode && wasSeenLast(item);
  if (leftRun?.day === getDateBucket()) queue.backHistory.previousCards.set(leftRun.previousCards);
  if (isGlobalQueue(props) && isTimeForExamWarnings(props.knowledgeBaseId)) {
    queue.showBeforeNextCard({ QueueType: "ExamWarnings" });
  }
  // What goes by an order of its own finds its place by itself.
  queue.start(finishedCards ? undefined : wasLeft);
  return {
    queue,
    finishedCards,
    close() {
      const left = Tracker.nonreactive(() => queue.currentCard);
      if (isCardItem(left)) leftRuns.set(run, leftRunOf(queue, left));
      else leftRuns.delete(run);
      queue.stop();
      results.close();
      stopFollowing();
      deck?.recount().catch((error) => captureException(error));
    },
  };
}

function leftRunOf({ backHistory, chain }: QueueController, left: CardItem): LeftRun {
  // Their slides are gone.
  const withoutSlide = (previous: PreviousCard) => ({ ...previous, item: { ...previous.item, cluster: undefined } });
  const previousCards = backHistory.previousCards.getNonReactive().map(withoutSlide);
  const day = getDateBucket();
  const { extraBackData, inLookbackMode } = left;
  if (!inLookbackMode || !extraBackData) return { cardId: left.cardId, previousCards, day };
  // The user had gone back to it from the one that comes next.
  const [next] = chain.head.peekNextCards(1);
  const cardId = isCardItem(next) ? next.cardId : undefined;
  return { cardId, previousCards: [...previousCards, { item: unansweredItem(left), extraBackData }], day };
}

function rulesFor(props: QueueProps): ChainRules {
  return {
    leaf: leafFor(props),
    bury: props.showInOrder ? undefined : { isForExamTomorrow, latestSpoilerSeenAt },
    isHiddenAsPrivate: ({ q }) =>
      !FastSession.shouldDisplayPrivateZib.getNonReactive() && q.getHasAncestorWithPrivatePowerup(),
    isUnreachable: ({ q }) => globalThis.navigator?.onLine === false && needsInternet(q),
    isTimeToAskForGradingButtons: isGlobalQueue(props) ? isTimeToAskForGradingButtons : undefined,
    isWithoutAccount: signUp().isOffered() && !props.embedded ? () => signUp().isOffered() : undefined,
  };
}

function leafFor({ showInOrder }: QueueProps): CardProvider {
  if (showInOrder) return new InOrderCardProvider();
  return allClustersDisabled() ? new RandomCardProvider() : new ClustererCardProvider();
}

function buryingWatcher(queue: QueueController, { knowledgeBaseId }: QueueProps): QueueControllerPlugin {
  return {
    async onCurrentCardChanged(item) {
      if (isCardItem(item)) await addRecentlySeenCard(item);
      const buriedCards = item?.QueueType === "PracticeBuried" ? [...queue.chain.buried!.withheldCards] : [];
      if (!buriedCards.some(({ examDeck }) => examDeck)) return;
      // The exam's cards are counted by the heavy worker, which must have heard of the last answers.
      await waitUntilFinishedAllConsumerJobs();
      await markExamsDoneWhenOnlyBuriedCardsLeft(buriedCards, knowledgeBaseId);
    },
  };
}

/** A slide that the user has answered is over as a card is, without a grade. */
function eventsForPlugins(): QueueControllerPlugin {
  let shown: QueueItem | undefined;
  return {
    onCurrentCardChanged(item) {
      const isSlide = shown && !isCardItem(shown) && shown.QueueType !== "Loading";
      shown = item;
      if (isSlide) queueEvents().emit("QueueCompleteCard", {});
      if (item) queueEvents().emit("QueueLoadCard", { cardId: isCardItem(item) ? item.cardId : undefined });
    },
    onLeaveCard: ({ countAsPracticedCard, currentCard: { cardId }, extraBackData: { score } }) =>
      countAsPracticedCard && queueEvents().emit("QueueCompleteCard", { cardId, score }),
  };
}

/** Answers a function that ends it. */
function followChanges(queue: QueueController, { knowledgeBaseId, subQueueAllMode }: QueueProps): () => void {
  const { queueLoader } = queue;
  const cards = Cards(knowledgeBaseId);
  const report = (loading: Promise<void>) => void loading.catch((error) => captureException(error));
  const refresh = () => {
    // Beside cards that wait, a load would bring an exam's part of the day once more.
    const hasExamCards = !!queue.currentCard && queue.allCardsInQueue().some(({ examDeck }) => examDeck);
    if (hasExamCards) queueLoader.isOutdated ||= !subQueueAllMode;
    else report(queueLoader.refreshItems());
  };
  const changedIds = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const catchUp = () => {
    timer = undefined;
    queueLoader.removeDoneCards(changedIds);
    changedIds.clear();
    // Not as an item on screen: it would come and go with each note that somebody writes.
    if (queueLoader.isOutdated && !queue.currentCard) report(queueLoader.loadItems());
  };
  const stopHearingOfCards = cards.ReactiveStore.changes.addListener(({ _id }) => {
    if (cards.findOne(_id, { reactive: false })?.isDue() !== false) queueLoader.noteDueCard(_id);
    changedIds.add(_id);
    const { currentCard } = queue;
    // Else somebody could answer once more what another window has just answered.
    const isOnScreen = isCardItem(currentCard) && currentCard.cardId === _id;
    if (isOnScreen) {
      clearTimeout(timer);
      timer = setTimeout(catchUp);
    }
    timer ??= setTimeout(catchUp, REFRESH_DELAY_MS);
  });
  // Cards of other devices need not be in memory here.
  const stopHearingOfSync = cards.addReceivedSyncUpdateListener(() => {
    queueLoader.isOutdated ||= !subQueueAllMode;
    timer ??= setTimeout(catchUp, REFRESH_DELAY_MS);
  });
  const stopHearingOfDays = addNewDayListener(refresh);
  const interval = subQueueAllMode ? undefined : setInterval(refresh, REFRESH_INTERVAL_MS);
  const closed = new AbortController();
  const onOnline = () => (queue.currentCard?.QueueType === "OfflineCards" ? queue.leaveSlide() : refresh());
  globalThis.addEventListener?.("online", onOnline, { signal: closed.signal });
  return () => {
    stopHearingOfCards();
    stopHearingOfSync();
    stopHearingOfDays();
    closed.abort();
    clearInterval(interval);
    clearTimeout(timer);
  };
}
