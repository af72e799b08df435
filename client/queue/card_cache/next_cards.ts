/*
 * Makes up to ten of today's cards and some for the user's decks, and hands them to the native
 * queue where there is one. Calls made during a run share its promise, and the debounced call
 * waits until a minute has passed without another. A time kept in local storage marks a run under
 * way. It is removed only at the successful end, so a run that broke off holds back unforced ones
 * for a day.
 */
import { todaysCards } from "#client/cards/answer_cards.ts";
import { shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { waitUntilFinishedAllWriteGuarantees } from "#client/storage/locks/write_guarantee.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { backgroundsOfChoice } from "#client/ui/theme/background_themes.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { isBeautifulQueueDisplayMode } from "../display_mode.ts";
import { getFlashcardHomeData } from "../overview/home/use_home_decks.ts";
import { getBackgroundChoice } from "../practice/background/page_background.ts";
import { type CardCacheOptions, type NativeQueueCardCacheInfo, nativeQueue } from "../practice/needs.ts";
import { cachedCard } from "./cached_card.ts";

const NUM_CACHED_CARDS = 10;
const RUN_DELAY_MS = 60_000;
/** Since when a run is under way, or was when the page went down. */
const CRASH_KEY = "lastCardsCrashTime";
/**
 * One day.
 */
const PAUSE_AFTER_CRASH_MS = 86_400_000;

let running: Promise<NativeQueueCardCacheInfo[]> | undefined;

/** Hands the next cards to the queue of the program around the page. Without one they are made only when `force` is set. */
export function cacheNextCardsForNativeAndEmails(force = false): Promise<NativeQueueCardCacheInfo[]> {
  // While a run is under way, a later call gets that run's result, and its own `force` has no
  // effect. Clearing in `finally` lets the next call start afresh after a failure too.
  running ??= run(force).finally(() => {
    running = undefined;
  });
  return running;
}

const delayedRun = new NamedTimer(
  "cacheNextCardsForNative",
  () => void cacheNextCardsForNativeAndEmails().catch((error) => console.error("Error caching cards:", error)),
  RUN_DELAY_MS,
);

/** After a burst of answers. */
export const cacheNextCardsForNativeDebounced = (): void => delayedRun.startOrRestart();

async function run(force: boolean): Promise<NativeQueueCardCacheInfo[]> {
  const { keepNextCards } = nativeQueue();
  const storage = localStorageIfAny();
  // A missing mark counts as 0, so the time since then is far more than a day and nothing is held
  // back. A mark from an hour ago gives 3,600,000, which is below the limit, and the run is
  // skipped.
  const hasCrashed = Date.now() - Number(storage?.getItem(CRASH_KEY) ?? 0) < PAUSE_AFTER_CRASH_MS;
  if (!force && (!keepNextCards || hasCrashed)) return [];
  // Waiting comes before the mark is set, so a page closed during the wait doesn't count as a
  // crash.
  await waitUntilFinishedAllWriteGuarantees("cacheNextCardsForNativeAndEmails");
  storage?.setItem(CRASH_KEY, String(Date.now()));
  const cards = await runJob("Mobile Job", "Cache Next Cards", makeNextCards);
  const all = [...cards, ...(await makeCardsOfDecks())];
  // The mark goes only after the handover. An error in any step since it was set leaves it in
  // place, just as a crash does.
  await keepNextCards?.(all);
  storage?.removeItem(CRASH_KEY);
  return all;
}

async function makeNextCards(): Promise<NativeQueueCardCacheInfo[]> {
  const { cards } = await todaysCards(currentKnowledgeBaseId(), { shuffleOrder: true });
  // Read once for the whole run, without subscribing a surrounding computation to these settings.
  const options = Tracker.nonreactive(readOptions);
  const made: NativeQueueCardCacheInfo[] = [];
  for (const card of cards) {
    try {
      // One card that throws is logged and passed over. Neither it nor a card that can't be cached
      // counts towards the ten, so with three such cards among the first thirteen the loop ends at
      // the thirteenth.
      const cached = await cachedCard(card, options);
      if (cached) made.push(cached);
    } catch (error) {
      console.error(`Error caching card: ${card.cardId}`, error);
    }
    if (made.length >= NUM_CACHED_CARDS) break;
    // Somebody may be typing.
    await waitOneTick();
  }
  return made;
}

/** For who opens a deck on the phone. */
async function makeCardsOfDecks(): Promise<NativeQueueCardCacheInfo[]> {
  const knowledgeBaseId = currentKnowledgeBaseId();
  const { active, exams, maintaining } = await getFlashcardHomeData(knowledgeBaseId);
  // The order matters, because only the first decks with due cards are served: exams come before
  // the rest.
  const decks = [...exams, ...active, ...maintaining].map(({ due: dueCards, zibId: id }) => ({ id, dueCards }));
  const options = Tracker.nonreactive(readOptions);
  // A cancelled run answers undefined, which counts as no cards here.
  return (await heavyWorkerFunctions.getCardsToCacheInWorker(knowledgeBaseId, decks, options)) ?? [];
}

const readOptions = (): CardCacheOptions => ({
  isBeautifulQueue: isBeautifulQueueDisplayMode(),
  beautifulQueueBackgrounds: backgroundsOfChoice(getBackgroundChoice()),
  beautifulQueueFourGradeOptions: shouldShowFourGradeButtons({
    subQueueAllMode: true,
    isCompactQueue: !isBeautifulQueueDisplayMode(),
  }),
});
