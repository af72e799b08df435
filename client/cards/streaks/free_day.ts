import { addNewDayListener } from "#client/model/daily/day_clock.ts";
import { toasts } from "#client/model/needs.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { NamedTimer } from "#client/runtime/named_timer.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Cards } from "../card/card_collection.ts";
import { actionsCounter } from "../goals/daily_goal.ts";
import { getDateBucket } from "../learning_days.ts";
import { getCurrentStreakDays, isStreakCreditedOn, recordStreakCreditForToday } from "./streak_credit.ts";

/**
 * A day without due cards must not end a streak. Nor may one keep a streak from beginning on which everything due was
 * practised: the goal of a small day asks for ten cards, and with a small collection fewer are due on most days. Call it
 * whenever that may have come true.
 */
export async function checkFreeStreakDay(owner: string = CURRENT_KNOWLEDGE_BASE): Promise<void> {
  await UserDataStoreUtils.waitUntilLoaded({ knowledgebaseId: owner });
  // While cards are still arriving for the first time, none being due says nothing.
  await Cards(owner).waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  const graph = await getTinyGraphAsync(owner);
  const isFree = Tracker.nonreactive(
    () =>
      !isStreakCreditedOn(getDateBucket(), owner) &&
      (getCurrentStreakDays(owner) > 0 || actionsCounter(owner).getForToday() > 0) &&
      graph.hasNonzeroPresentCards() &&
      graph.todaysCardsCount(currentTimeMs(), Number.POSITIVE_INFINITY) === 0,
  );
  if (!isFree) return;
  await recordStreakCreditForToday(owner);
  const text = "You have no cards due today, so we're automatically giving you credit for today's streak!";
  toasts().success(translate(text));
}

const CHECK_DELAY_MS = 1000;
const checkTimer = new NamedTimer("checkFreeStreakDay", () => void checkFreeStreakDay(), CHECK_DELAY_MS);

/** Once for each page: looks now, when a learning day begins and when the user comes back to the window. */
export function watchForFreeStreakDay(): void {
  const check = () => checkTimer.startIfNotRunning();
  check();
  addNewDayListener(check);
  window.addEventListener("focus", check);
}
