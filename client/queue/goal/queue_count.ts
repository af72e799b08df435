import { Cards } from "#client/cards/card/card_collection.ts";
import { queueCount } from "#client/cards/needs.ts";
import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { provide } from "#libs/shared/service.ts";

/** Cards that can be practised now. Nothing until they were counted. */
const dueCards = new ReactiveVar<{ knowledgeBaseId: string; count: number } | undefined>(undefined);
/** What an open queue has left. It knows before anybody has counted. */
const cardsInOpenQueue = new ReactiveVar<number | undefined>(undefined, Object.is, "cardsInOpenQueue");
/** Loads with the first count: the first screen doesn't wait for the rules of goals. */
const goals = new ReactiveVar<typeof import("./queue_goal.ts") | undefined>(undefined, Object.is, "goals");

/** Cards become due while nobody does anything. */
const RECOUNT_INTERVAL_MS = 60_000;
/** A note that is written, or a card that is answered, is seldom the last one. */
const RECOUNT_DELAY_MS = 1500;

let stopListening: (() => void) | undefined;
let countedKnowledgeBaseId: string | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

export interface QueueCount {
  /** Cards to practise until today's goal is reached, and then until the next one. */
  toGoal: number;
  /** The same, but 0 once today's goal is reached. */
  remainingToDailyTarget: number;
  /** Cards that could be practised now. */
  due: number;
  /** Until they are counted, all of this is 0. */
  isCounted: boolean;
}

/** For the sidebar. */
export function useQueueCount(): QueueCount {
  return useTrackerReactive(readQueueCount, [], "queueCount");
}

/** Reactive. */
export function readQueueCount(): QueueCount {
  const knowledgeBaseId = currentKnowledgeBaseId();
  if (countedKnowledgeBaseId !== knowledgeBaseId) follow(knowledgeBaseId);
  const counted = dueCards.get();
  const known = cardsInOpenQueue.get() ?? (counted?.knowledgeBaseId === knowledgeBaseId ? counted.count : undefined);
  const due = known ?? 0;
  const indicator = due > 0 ? goals.get()?.getQueueIndicator(knowledgeBaseId, due) : undefined;
  return {
    due,
    isCounted: known !== undefined && goals.get() !== undefined,
    toGoal: indicator?.displayCount ?? 0,
    remainingToDailyTarget: indicator?.remainingToDailyTarget ?? 0,
  };
}

/** Nothing when the queue is closed. Its last count stands until the cards are counted. */
export function tellCardsInOpenQueue(count: number | undefined): void {
  const last = cardsInOpenQueue.getNonReactive();
  if (count === undefined && last !== undefined && countedKnowledgeBaseId) {
    dueCards.set({ knowledgeBaseId: countedKnowledgeBaseId, count: last });
    recountSoon(RECOUNT_DELAY_MS);
  }
  cardsInOpenQueue.set(count);
}

/** Counted anew with each change of a card, and when a day begins. */
function follow(knowledgeBaseId: string): void {
  countedKnowledgeBaseId = knowledgeBaseId;
  stopListening?.();
  stopListening = Cards(knowledgeBaseId).ReactiveStore.changes.addListener(noteChange);
  recountSoon(0);
}

let isChangeNoted = false;

/** Thousands may change at once, and a new timer for each would hold them up. */
function noteChange(): void {
  if (isChangeNoted) return;
  isChangeNoted = true;
  queueMicrotask(() => {
    isChangeNoted = false;
    recountSoon(RECOUNT_DELAY_MS);
  });
}

function recountSoon(delay: number): void {
  clearTimeout(timer);
  timer = setTimeout(() => void recount(), delay);
}

async function recount(): Promise<void> {
  const knowledgeBaseId = countedKnowledgeBaseId!;
  const ownTimer = timer;
  try {
    goals.set(await import("./queue_goal.ts"));
    const { renewSmallGoal } = await import("#client/cards/todays_goal/todays_goal.ts");
    const count = (await heavyWorkerFunctions.numActionItemsInQueueSlowAsync(knowledgeBaseId)) as number;
    // What has changed meanwhile is counted again soon. Until then the last count and its differences are nearer to the truth.
    if (timer !== ownTimer && dueCards.getNonReactive()?.knowledgeBaseId === countedKnowledgeBaseId) return;
    dueCards.set({ knowledgeBaseId, count });
    renewSmallGoal(knowledgeBaseId, count);
  } finally {
    if (timer === ownTimer) recountSoon(RECOUNT_INTERVAL_MS);
  }
}

let pendingDelta: number | undefined;

/** All changes of one operation at once: the count never shows what is true only between two of its writes. */
async function updateCachedReactiveQueueCount(delta: number): Promise<void> {
  const isScheduled = pendingDelta !== undefined;
  pendingDelta = (pendingDelta ?? 0) + delta;
  if (isScheduled) return;
  await waitUntilFinishedAllWriteGuarantees("updateCachedReactiveQueueCount");
  const due = dueCards.getNonReactive();
  if (due) dueCards.set({ ...due, count: Math.max(0, due.count + pendingDelta) });
  pendingDelta = undefined;
}

export function provideQueueCount(): void {
  provide(queueCount, { updateCachedReactiveQueueCount: (delta) => void updateCachedReactiveQueueCount(delta) });
  const recountNow = () => countedKnowledgeBaseId && recountSoon(0);
  addNewDayListener(recountNow);
  // The computer may have slept.
  browserFocusEvents.gained.addListener(recountNow);
}
