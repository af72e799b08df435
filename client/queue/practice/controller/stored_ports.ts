/*
 * Gives a practice queue its functions for loading cards, preparing them to be shown, checking
 * whether they still belong, and writing answers. A load notes the time of each card it brings,
 * and the due check later compares the stored card with that time. Preparing brings the note's
 * surroundings and answer lines into memory, then its cluster, and only then counts the card as
 * ready. These notes live as long as the object that one call returns.
 */
import { answerCard } from "#client/cards/answer_cards.ts";
import { cardTypesInZib } from "#client/cards/card_set/card_types.ts";
import { answerAboutExtraCards } from "#client/cards/goals/practice_limits.ts";
import { getQueueCutoffSeconds } from "#client/cards/learning_days.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CardItem } from "../../queue_items.ts";
import { tellAuthorsOfAnswer } from "../card/curriculum_card.ts";
import { preloadMedia } from "../faces/preload_media.ts";
import { loadCardsOfQueue } from "./card_sources.ts";
import { ClusterBranches } from "./cluster_branches.ts";
import type { QueuePorts } from "./queue_ports.ts";
import { isGlobalQueue, type QueueProps } from "./queue_props.ts";

/** Connects a queue to the notes and cards of a knowledge base. */
export function storedPorts(props: QueueProps, finishedCardIds: readonly string[] = []): QueuePorts {
  const { noSRS, subQueueAllMode, subQueueId } = props;
  const preparedIds = new Set<string>();
  const clusters = new ClusterBranches(loadLine);
  /** A deck also asks what comes due later in the day. Such a card stays until somebody moves it. */
  const loadedTimesById = new Map<string, number>();
  return {
    async load(idsToIgnore) {
      // The finished ids are added at every load, so they stay on the ignore list even after the
      // loader has cleared its used cards.
      const load = () => loadCardsOfQueue(props, [...finishedCardIds, ...idsToIgnore]);
      const result = await runJob("Queue", "loadItems", { errorHandling: "propagate" }, load);
      for (const { card, cardId } of result.cards) loadedTimesById.set(cardId, card.nextTime);
      return result;
    },
    waitUntilCardsAreMade: waitUntilFinishedAllConsumerJobs,
    isReadyToShow: ({ cardId, q }) => preparedIds.has(cardId) || clusters.has(q),
    async prepareToShow(items) {
      const prepare = async ({ cardId, q }: CardItem) => {
        await loadWhatIsShownWith(q);
        await clusters.load(q);
        // Comes last: if a load above rejects, the card stays unprepared and the next call tries
        // it again.
        preparedIds.add(cardId);
      };
      await Promise.all(items.filter(({ cardId }) => !preparedIds.has(cardId)).map(prepare));
    },
    clusterAround: (item) => clusters.around(item),
    isGone: (item) => isCardGone(item, props),
    isStillDue({ card, cardId }) {
      const nextTime = card.refind({ reactive: false })?.nextTime;
      if (nextTime === undefined) return false;
      // With a cutoff of 1000 s, a card loaded at 1,500,000 ms passes because its time is
      // unchanged. Moved to 1,800,000 it fails both comparisons; moved to 900,000 it passes again
      // by the cutoff.
      return (
        !!subQueueAllMode || nextTime === loadedTimesById.get(cardId) || nextTime <= getQueueCutoffSeconds() * 1000
      );
    },
    async writeAnswer(item, answer) {
      if (noSRS) return undefined;
      tellAuthorsOfAnswer(item, answer);
      // The two fields follow the spread, so they win over fields of the same name in the answer.
      return answerCard(item, { ...answer, isCram: subQueueAllMode, subQueueId });
    },
    answerAboutExtraCards(sort, count) {
      // This calls the import, since a method's name is not in scope in its own body. Nobody
      // awaits it, so a failure is caught here.
      void answerAboutExtraCards(sort, count).catch(captureException);
    },
    answerWasNotSaved(error) {
      captureException(error);
      toast.error(translate("Your answer was not saved. The card will come again."), { id: "answer-not-saved" });
    },
    loadingHasFailed: (error) => captureException(error),
  };
}

/** The note was removed, or no longer asks this. Whoever chooses paused cards gets them. Reactive. */
export function isCardGone({ cardType, q }: CardItem, props: QueueProps): boolean {
  const zib = q.reactOnUpdates();
  if (!zib || zib.interactive_learn_saved_card?.retiredQuickCard) return true;
  return !cardTypesInZib(zib, { ignorePausing: !isGlobalQueue(props) }).includes(cardType);
}

/** Where the note stands, the notes that it names, and the lines that belong to the answer. */
async function loadWhatIsShownWith(zib: ZibObject): Promise<void> {
  const loadAnswer = async (line: ZibObject): Promise<void> => {
    const children = await loadLine(line);
    // Every child is loaded, but only card items are followed further down.
    await Promise.all(children.filter((child) => child.getIsCardItem()).map(loadAnswer));
  };
  const [ancestors] = await Promise.all([zib.getAncestorsAsync(), loadAnswer(zib)]);
  // Needs the finished list of ancestors, so it can't join the step above.
  await Promise.all(ancestors.map((ancestor) => ancestor.zibsBeingReferencedAsync()));
}

/** Answers the lines below it. */
async function loadLine(line: ZibObject): Promise<ZibObject[]> {
  // Nothing waits for the media here; the promise covers only children and referenced notes.
  preloadMedia(line);
  const [children] = await Promise.all([line.childrenZibAsync(), line.zibsBeingReferencedAsync()]);
  return children;
}
