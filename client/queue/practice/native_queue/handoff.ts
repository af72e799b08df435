import { answerCard, loadQueueCards } from "#client/cards/answer_cards.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isCardItem } from "../../queue_items.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { QueueControllerPlugin } from "../controller/queue_ports.ts";
import { nativeQueue } from "../needs.ts";
import { RenderedNativeCard } from "./rendered_card.ts";

export interface NativeAnswer {
  cardId: string;
  score: RepetitionScore;
  /** In milliseconds. */
  responseTime: number;
  revealTime: number;
}

export interface NativeCurrentCard {
  firstCardId: string;
  answerRevealed?: boolean;
}

export interface NativeQueueHandoffState {
  currentCard?: NativeCurrentCard;
  finishedCards?: readonly NativeAnswer[];
}

interface HandedOverQueue {
  knowledgeBaseId: string;
  subQueueId?: string;
}

const LONGEST_DRAWING_MS = 10_000;

/** What the program around the page brings. */
export interface NativeQueueShell {
  /** Its queue stands before the page, whose own one is loading. */
  isInFront(): boolean;
  /** While it is, no finger reaches the cards. */
  setNativeQueueHandoffInteractionFrozen(isFrozen: boolean): Promise<void>;
  getNativeQueueHandoffState(subQueueId?: string): Promise<NativeQueueHandoffState>;
  switchToPage(): Promise<void>;
  forgetFinishedCards(cardIds: readonly string[], subQueueId?: string): Promise<void>;
}

/** Takes the user over from the queue that stands in front of the page. */
class NativeHandoff {
  readonly rendered = new RenderedNativeCard();

  /** Once the page's queue has its cards. The user sees nothing of it: here stands the same card. */
  async finish(queue: QueueController, { knowledgeBaseId, subQueueId }: HandedOverQueue): Promise<void> {
    const { shell } = nativeQueue();
    if (!shell) return;
    await shell.setNativeQueueHandoffInteractionFrozen(true);
    try {
      const { currentCard, finishedCards } = await shell.getNativeQueueHandoffState(subQueueId);
      const stored = storeNativeAnswers(finishedCards, { knowledgeBaseId, subQueueId }).catch((error) =>
        captureException(error),
      );
      const doneIds = new Set(finishedCards?.map(({ cardId }) => cardId));
      for (const item of queue.allCardsInQueue()) if (doneIds.has(item.cardId)) queue.removeCardIfIncluded(item);
      await this.ensureCurrentNativeCardIsRendered(queue, knowledgeBaseId, currentCard);
      await shell.switchToPage();
      await stored;
    } finally {
      await shell.setNativeQueueHandoffInteractionFrozen(false).catch((error) => captureException(error));
    }
  }

  private async ensureCurrentNativeCardIsRendered(
    queue: QueueController,
    knowledgeBaseId: string,
    { answerRevealed, firstCardId }: Partial<NativeCurrentCard> = {},
  ): Promise<void> {
    if (!firstCardId) return;
    const onScreen = queue.allCardsInQueue().find(({ cardId }) => cardId === firstCardId);
    const [item] = onScreen ? [onScreen] : await loadQueueCards([firstCardId], knowledgeBaseId);
    if (!item || (!onScreen && !item.card.isDue())) return;
    const drawn = this.rendered.waitForRenderedNativeCard([firstCardId], LONGEST_DRAWING_MS);
    await queue.showFirst(answerRevealed ? { ...item, isAnswerShown: true } : item);
    if (this.rendered.getRenderedNativeCardId() !== firstCardId) await drawn;
  }
}

/** Nothing where there is no such queue. */
export function handoffWatcher(queue: QueueController, handedOver: HandedOverQueue): QueueControllerPlugin | undefined {
  const { shell } = nativeQueue();
  if (!shell) return undefined;
  const handoff = new NativeHandoff();
  let hasBegun = false;
  return {
    async onCurrentCardChanged(item) {
      if (item?.QueueType === "Loading") return;
      if (!hasBegun && shell.isInFront())
        void handoff.finish(queue, handedOver).catch((error) => captureException(error));
      hasBegun = true;
      await afterNextPaint();
      if (isCardItem(item)) handoff.rendered.setRenderedNativeCardId(item.cardId);
    },
  };
}

/**
 * The first answer to a card counts. A card that is gone is told, and the others are written all the same. What could not be written
 * stays with the program around the page, for the next time.
 */
async function storeNativeAnswers(
  answers: readonly NativeAnswer[] | undefined,
  { knowledgeBaseId, subQueueId }: HandedOverQueue,
): Promise<void> {
  if (!answers) {
    toast.error(translate("Could not fetch native cards"));
    throw new Error("No cards finished on native");
  }
  const first = new Map<string, NativeAnswer>();
  for (const answer of answers) if (!first.has(answer.cardId)) first.set(answer.cardId, answer);
  const items = new Map((await loadQueueCards([...first.keys()], knowledgeBaseId)).map((item) => [item.cardId, item]));
  const done = new Set(first.keys());
  for (const { cardId, responseTime, revealTime, score } of first.values()) {
    const item = items.get(cardId);
    if (!item) {
      toast.error(translate("Couldn't find a natively-practiced card"));
      continue;
    }
    const answer = {
      score: score as Grade,
      responseTime,
      revealTime,
      subQueueId,
      metadata: { fromNativeMobile: true },
    };
    try {
      await answerCard(item, answer);
    } catch (error) {
      captureException(error);
      done.delete(cardId);
    }
  }
  await nativeQueue().shell?.forgetFinishedCards([...done], subQueueId);
}
