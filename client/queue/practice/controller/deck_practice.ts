/*
 * Keeps a deck's record of its own practice up to date while its cards are answered. Leaving a
 * card marks the deck's count as stale; a passing answer that counts as practice also moves the
 * deck to the front of the recent list and stamps the time on it. The count written then is the
 * queue's own cheap number, and a full recount follows once that reaches zero.
 */
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { isPassingScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { waitUntilFinishedAllConsumerJobs } from "#client/storage/locks/consumer_jobs.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { QueueController } from "./queue_controller.ts";
import type { LeftCard, QueueControllerPlugin } from "./queue_ports.ts";
import type { QueueProps } from "./queue_props.ts";

const { CARDS_IN_QUEUE_IN_DECK, LAST_PRACTICED } = ZibFieldKeys;
const MOST_RECENT = 100;

/** The last one first. */
export const recentlyPracticedFolders = createSetting<readonly string[]>({
  key: "recentlyPracticedFolders",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/** A deck keeps when it was practised last, and how many of its cards are due. */
export class DeckPracticeRecorder implements QueueControllerPlugin {
  private needsRecount = false;

  constructor(
    private readonly queue: Pick<QueueController, "answers" | "numRemaining">,
    private readonly props: QueueProps & { subQueueId: string },
  ) {}

  async onLeaveCard({ countAsPracticedCard, extraBackData: { answer, score } }: LeftCard): Promise<void> {
    // Set before the early return, so that a failed or uncounted card also leads to a recount
    // later.
    this.needsRecount = true;
    if (!countAsPracticedCard || !isPassingScore(score)) return;
    // Writing the answer lowers the count too, and must have done so before it is set here.
    await answer;
    await this.onFinishedCard();
    if (this.queue.numRemaining.getNonReactive() === 0) await this.recount();
  }

  /** Never call it inside a write: it waits for work that waits for writes. */
  async recount(): Promise<void> {
    if (!this.needsRecount) return;
    // Cleared before the waiting starts: a card left meanwhile sets it again, and the next call
    // counts anew.
    this.needsRecount = false;
    await this.queue.answers.settled();
    await waitUntilFinishedAllConsumerJobs();
    await this.deck?.countOfActiveAndDueCardsRecomputeAndCache();
  }

  /**
   * Looked up at each use; where no deck is found, the updates are skipped.
   */
  private get deck() {
    return getZibCollection(this.props.knowledgeBaseId).findOne(this.props.subQueueId, { reactive: false });
  }

  private onFinishedCard(): Promise<void> {
    const { noSRS, subQueueAllMode, subQueueId } = this.props;
    return writeGuarantee("recordFinishedSubQueueCard", { pauseUndoRedo: true }, async () => {
      // With "b" practised, ["a", "b", "c"] becomes ["b", "a", "c"]: no deck stands twice, and the
      // oldest drop out beyond the limit.
      const withDeckFirst = (ids: readonly string[]) =>
        [subQueueId, ...ids.filter((id) => id !== subQueueId)].slice(0, MOST_RECENT);
      if (recentlyPracticedFolders.getNonReactive()[0] !== subQueueId)
        await recentlyPracticedFolders.set(withDeckFirst);
      // Otherwise the number of cards left in the queue need not be the number due, so only the
      // time is written.
      const holdsWhatIsDue = !subQueueAllMode && !noSRS;
      await this.deck?.update({
        [LAST_PRACTICED]: currentTimeMs(),
        ...(holdsWhatIsDue && { [CARDS_IN_QUEUE_IN_DECK]: this.queue.numRemaining.getNonReactive() }),
      });
    });
  }
}
