/*
 * Warns when this computer's clock cannot be relied on, and shows developers when they have
 * overridden the date. One banner compares the clock with the time stored at the last look,
 * another reads from the sync sessions how far exchanged data lies ahead. Both wait through
 * useHeld before they show such a state, whereas a refused sync is shown at once. They share one
 * explanation popup, which offers to delete the local databases only for a synced knowledge base.
 */
import { type ReactElement, useEffect } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { appClock, currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { getDatabaseForOwner } from "#client/storage/documents/database.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { dateAndTime, durationWords } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon, HistoryIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { reloadPage } from "#client/window/leaving/reload.ts";
import { DeleteLocalDatabasesButton } from "#client/window/trouble/delete_local_databases.tsx";
import { isCurrentKnowledgeBaseSynced } from "#client/window/trouble/repair.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { useHeld } from "./use_held.ts";

/* Cards are due by the clock, and the newer of two edits wins by it. */

/** Of this device: another one's clock may go ahead of ours. */
const lastSeenTime = createSetting<number>({ key: "lastSeenTime", syncType: SettingSyncType.Local });
/**
 * Kept outside the component, so the finding, or its having been closed, outlasts a remount of the
 * banner.
 */
const hasClockMovedBack = new ReactiveVar<boolean>(false, Object.is, "hasClockMovedBack");
let hasLookedAtClock = false;

async function lookAtClock(): Promise<void> {
  if (hasLookedAtClock) return;
  // Set before the first await, so that a second mount cannot start another look. That one would
  // compare with the time stored below, find nothing wrong and take the warning away.
  hasLookedAtClock = true;
  const last = (await lastSeenTime.getFromDb()) ?? 0;
  // Must come before the new time is stored. With 5000 stored and a clock at 3000 this is true;
  // 3000 is stored then, so the next start compares with that and stays quiet. Without a stored
  // time it compares with 0 and finds nothing.
  hasClockMovedBack.set(currentTimeMs() < last);
  await lastSeenTime.set(currentTimeMs(), NOT_FOR_UNDO);
}

/** A clock that the system sets right by itself soon after the start is no news. */
const CLOCK_SETTLES_MS = 120_000;

export function ClockMovedBackBanner(): ReactElement | null {
  useEffect(() => void lookAtClock(), []);
  const isMovedBack = hasClockMovedBack.useHook();
  // useHeld stands first so that it is called in each render, as hooks must be. The second check
  // hides the banner as soon as it is closed, whatever useHeld still answers.
  if (!useHeld(isMovedBack, CLOCK_SETTLES_MS) || !isMovedBack) return null;
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={translate("Your Computer's Date Has Changed - Kessaro might not work.")}
      action={<ExplainButton />}
      onClose={() => hasClockMovedBack.set(false)}
      dataTest="time-changed-banner"
    />
  );
}

/**
 * Twelve hours. Data 11 hours ahead raises no banner, data 14 hours ahead does once that has
 * lasted for SYNC_SETTLES_MS.
 */
const MOST_TIME_AHEAD_MS = 43_200_000;
const SYNC_SETTLES_MS = 60_000;

/** What was exchanged with the backend bears times that have not come yet. */
export function SyncClockBanner(): ReactElement | null {
  const { isRefused, aheadMs } = useReactive(readSyncClock, [], "syncClock");
  // Has to stay above the return for a refused sync, since hooks must run in the same order in
  // each render.
  const isFarAhead = useHeld(aheadMs > MOST_TIME_AHEAD_MS, SYNC_SETTLES_MS);
  if (isRefused) {
    return (
      <Banner
        theme="error"
        icon={AlertTriangleIcon}
        text={translate("Syncing is paused, because this computer's date seems to be wrong. Please check it.")}
        dataTest="future-sync-timestamp-banner"
      />
    );
  }
  // The second check keeps a wait of zero or less from being announced when the time has been
  // reached but isFarAhead still holds.
  if (!isFarAhead || aheadMs <= 0) return null;
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={translate("Did You Change Your Computer Time? - Need to Wait {{humanizedDelta}} to Sync", {
        humanizedDelta: durationWords(aheadMs),
      })}
      action={<ExplainButton />}
      dataTest="sync-data-timestamp-too-big-banner"
    />
  );
}

/**
 * One refused collection is enough to count as refused. Without an open database there are no
 * collections and nothing is refused, and a missing lead counts as 0, which is below the limit.
 */
function readSyncClock(): { isRefused: boolean; aheadMs: number } {
  const collections = getDatabaseForOwner(currentKnowledgeBaseId())?.collections ?? [];
  return {
    isRefused: collections.some(({ owner, collectionName }) =>
      TabSyncedSession.futureSyncTimestamps(`${owner}:${collectionName}`).get(),
    ),
    aheadMs: TabSyncedSession.syncDataInMemoryTooBig.get() ?? 0,
  };
}

function ExplainButton(): ReactElement {
  const explain = () =>
    setPopupContent(<ClockExplanation />, { title: translate("Your Computer's Date Has Changed"), size: "sm" });
  return (
    <Button size="small" onClick={explain}>
      {translate("What can I do?")}
    </Button>
  );
}

/** Only notes that a backend has too can be fetched again. */
function ClockExplanation(): ReactElement {
  return (
    <div className="flex select-text flex-col gap-3 text-ui">
      <p>
        {translate(
          "Have you manually changed the date/time on your computer? This might interfere with Kessaro's functionality. Please change your date & time back.",
        )}
      </p>
      {isCurrentKnowledgeBaseSynced() && (
        <>
          <p>
            {translate(
              "After changing your time back, please click the button below if you're still experiencing issues:",
            )}
          </p>
          <DeleteLocalDatabasesButton dueToError />
        </>
      )}
    </div>
  );
}

/** While a developer has moved the application's clock to another day. */
export function DateOverrideBanner(): ReactElement | null {
  // An empty value counts as no override, like a missing one.
  if (!readLocalStorage("overrideDate")) return null;
  const end = () => {
    // Must be gone before the reload, or the reloaded page would find it and show this banner
    // again. The other windows reload too, because they share this storage.
    localStorageIfAny()?.removeItem("overrideDate");
    reloadPage("overrideDate", { alsoOtherWindows: true });
  };
  return (
    <Banner
      theme="warning"
      icon={HistoryIcon}
      text={translate("[Dev Only] Date overridden to {{dateOverride}}. ", {
        dateOverride: dateAndTime(appClock.now()),
      })}
      action={
        <Button size="small" onClick={end}>
          {translate("Use the real date")}
        </Button>
      }
      dataTest="dev-date-changed-banner"
    />
  );
}
