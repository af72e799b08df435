import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { toasts } from "#client/model/needs.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Cards } from "../card/card_collection.ts";
import { getActionsInQueueCounter } from "../goals/daily_goal.ts";
import { getDateBucket, getEndOfDay } from "../learning_days.ts";
import { countCardsOfToday } from "../todays_cards.ts";
import {
  creditDayLeftOutByTravel,
  getCurrentStreakDays,
  isStreakCreditedOn,
  recordStreakCreditForToday,
} from "./streak_credit.ts";

/**
 * A day without due cards must not end a streak. Nor may one keep a streak from beginning on which everything due was
 * practised: the goal of a small day asks for ten cards, and with a small collection fewer are due on most days. Cards that
 * practice itself leaves for later don't stand in the way then. Call it whenever that may have come true.
 */
export async function checkFreeStreakDay(owner = currentKnowledgeBaseId(), numLeftForLater = 0): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  // While cards are still arriving for the first time, none being due says nothing.
  for (const collection of [getZibCollection(owner), Cards(owner)]) {
    await collection.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  }
  await creditDayLeftOutByTravel(owner);
  const graph = await getTinyGraphAsync(owner);
  const hasPractised = Tracker.nonreactive(() => getActionsInQueueCounter(owner).getForToday() > 0);
  const mayBeFree = Tracker.nonreactive(
    () =>
      !isStreakCreditedOn(getDateBucket(undefined, owner), owner) &&
      (getCurrentStreakDays(owner) > 0 || hasPractised) &&
      graph.hasNonzeroPresentCards(),
  );
  if (!mayBeFree) return;
  // Leaving an exam for today earns nothing by itself.
  const { total } = await countCardsOfToday(owner, { withExamsLeft: !hasPractised });
  if (total > (hasPractised ? numLeftForLater : 0)) return;
  await recordStreakCreditForToday(owner);
  // Whoever has just answered all cards has earned the day, and sees that at the end of the queue.
  if (hasPractised) return;
  // Who practises in the evening has nothing to do in the morning, but not for the whole day.
  const { total: dueLater } = await countCardsOfToday(owner, {
    until: Tracker.nonreactive(() => getEndOfDay(undefined, owner)),
  });
  toasts().success(
    dueLater > 0
      ? translate("No cards are due yet, and today already counts for your streak.")
      : translate("You have no cards due today, so we're automatically giving you credit for today's streak!"),
  );
}

const CHECK_DELAY_MS = 1000;
const checkTimer = new NamedTimer("checkFreeStreakDay", () => void checkFreeStreakDay(), CHECK_DELAY_MS);

/** Once for each page: looks now, when a learning day begins, when the user comes back and when cards arrive by sync. */
export function watchForFreeStreakDay(): void {
  const check = () => checkTimer.startIfNotRunning();
  check();
  addNewDayListener(check);
  browserFocusEvents.gained.addListener(check);
  let stopListening: (() => void) | undefined;
  Tracker.autorun(() => {
    const owner = currentKnowledgeBaseId();
    stopListening?.();
    stopListening = Tracker.nonreactive(() => Cards(owner).addReceivedSyncUpdateListener(check));
  }, "freeStreakDayAfterSync");
}
