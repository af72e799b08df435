/*
 * Ties a QueueController to the stored cards: it picks the order of the cards, supplies the ports
 * through which the queue loads, checks and answers them, and passes on changes in the card
 * collection. Changes are noted at once but followed only after a pause, and a timer refreshes
 * long sessions. The caller must call close, which ends the listening and the timers and recounts
 * the deck once pending answers are settled.
 */
import { Cards } from "#client/cards/card/card_collection.ts";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { getQueueCutoffSeconds } from "#client/cards/learning_days.ts";
import { answerCard } from "#client/cards/practice.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { isPassingScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { BuriedCardProvider } from "../providers/buried.ts";
import type { CardProvider } from "../providers/card_provider.ts";
import { ClustererCardProvider } from "../providers/clusterer.ts";
import { InOrderCardProvider, RandomCardProvider } from "../providers/plain_orders.ts";
import { addRecentlySeenCard, latestSpoilerSeenAt } from "../providers/spoilers.ts";
import { type CardItem, queueItemKey } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { noteDeckPractice, recountDeck } from "./deck_practice.ts";
import { loadCardsOfScope, type PracticeScope } from "./due_cards.ts";
import { QueueController } from "./queue_controller.ts";
import type { QueuePorts } from "./queue_ports.ts";

const REFRESH_INTERVAL_MS = 6 * 3_600_000;
/** Others answer many cards one after the other. */
const REFRESH_DELAY_MS = 1000;

/** A queue over the cards that are stored. It follows what other windows and devices answer until it is closed. */
export function openStoredQueue(scope: PracticeScope): { queue: QueueController; close(): void } {
  // With showInOrder no provider holds cards back, so the order of the notes stays whole. A fixed
  // set also keeps its list of used cards when it runs empty, so the queue ends instead of
  // starting over.
  const queue = new QueueController({
    ports: portsOf(scope),
    cards: orderFor(scope),
    bury: scope.showInOrder ? undefined : (cards) => new BuriedCardProvider(cards, latestSpoilerSeenAt),
    isFixedCardSet: scope.subQueueAllMode,
  });
  const refresh = () => void queue.loader.refreshItems();
  const interval = scope.subQueueAllMode ? undefined : setInterval(refresh, REFRESH_INTERVAL_MS);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopListening = Cards(scope.knowledgeBaseId).ReactiveStore.changes.addListener(({ _id }) => {
    if (scope.subQueueAllMode) return;
    // Noted before the delay, so that a queue reaching its end in the meantime already knows it
    // has to load again.
    queue.noteChangedCard(_id);
    // Each change restarts the wait: changes at 0, 400 and 900 ms lead to one followChanges at
    // 1900 ms.
    clearTimeout(timer);
    timer = setTimeout(() => queue.followChanges(), REFRESH_DELAY_MS);
  });
  queue.start();
  return {
    queue,
    close() {
      // Stops the queue first, so that answers or loads still on their way can no longer put a
      // card on screen.
      queue.stop();
      stopListening();
      clearInterval(interval);
      clearTimeout(timer);
      const { knowledgeBaseId, subQueueId } = scope;
      const hasAnswered = queue.numDone.getNonReactive() > 0;
      // The recount waits for the last answers, as it would otherwise miss those still being
      // written.
      if (subQueueId && hasAnswered) void queue.answers.settled().then(() => recountDeck(subQueueId, knowledgeBaseId));
    },
  };
}

function orderFor({ showInOrder }: PracticeScope): CardProvider {
  if (showInOrder) return new InOrderCardProvider();
  const { clusterDocuments, clusterReferences, clusterTypeParents } = queueSettings;
  // One of the three settings is enough for clustering; showInOrder has already overruled them
  // above.
  const isClustered = [clusterDocuments, clusterReferences, clusterTypeParents].some((each) => each.getNonReactive());
  return isClustered ? new ClustererCardProvider() : new RandomCardProvider();
}

function portsOf(scope: PracticeScope): QueuePorts {
  // Keys stay for the life of the queue, so a card that is asked again is shown without another
  // load.
  const preparedKeys = new Set<string>();
  return {
    load: (ignoredCardIds) => loadCardsOfScope(scope, ignoredCardIds),
    waitUntilCardsAreMade: waitUntilFinishedAllConsumerJobs,
    isReadyToShow: (item) => preparedKeys.has(queueItemKey(item)),
    async prepareToShow(items) {
      const open = items.filter((item) => !preparedKeys.has(queueItemKey(item)));
      await Promise.all(open.map(loadWhatIsShownWith));
      // Marked only when all loads have succeeded. If one fails, none of them counts as ready and
      // the next call tries them all again. Without the mark the queue would show its loading item
      // over and over.
      for (const item of open) preparedKeys.add(queueItemKey(item));
    },
    isGone: ({ cardType, q }) => {
      // Looks the note up anew, as the item may have been loaded long before it is shown.
      const zib = q.refind({ reactive: false });
      return !zib || !cardTypesInZib(zib, { ignorePausing: true }).includes(cardType);
    },
    isStillDue({ card }) {
      // Who practises a paused deck gets its cards all the same.
      if (scope.subQueueId) return card.nextTime <= getQueueCutoffSeconds() * 1000;
      return !!card.refind({ reactive: false })?.isDue();
    },
    async writeAnswer(item, answer) {
      const { knowledgeBaseId, noSRS, subQueueAllMode, subQueueId } = scope;
      const recorded = noSRS ? undefined : await answerCard(item, { ...answer, isCram: subQueueAllMode, subQueueId });
      // Runs with noSRS too, where no answer is recorded. If answerCard rejects, this is not
      // reached and the error goes on to the caller.
      if (subQueueId && isPassingScore(answer.score)) await noteDeckPractice(subQueueId, knowledgeBaseId);
      return recorded;
    },
    cardIsShown: (item) => void addRecentlySeenCard(item),
    answerWasNotSaved(error) {
      captureException(error);
      toast.error(translate("Your answer was not saved. The card will come again."));
    },
    loadingHasFailed: (error) => captureException(error),
  };
}

/** Where the note stands, the notes that it names, and the lines that belong to the answer. */
async function loadWhatIsShownWith({ q }: CardItem): Promise<void> {
  const [, lines] = await Promise.all([q.getAncestorsAsync(), q.childrenZibAsync(), q.zibsBeingReferencedAsync()]);
  // Only lines that are card items need their own children and references loaded, which is why
  // this second round has to wait for the first.
  const answer = lines.filter((line) => line.getIsCardItem());
  await Promise.all(answer.flatMap((line) => [line.childrenZibAsync(), line.zibsBeingReferencedAsync()]));
}
