/*
 * Shows how the syncing stands, as a coloured dot and as a panel behind it. lookNow() reduces the
 * sync status to one word, which an autorun keeps in latestLook; a delayed copy calms the closed
 * dot, while the open panel reads the state as it is. Colours, the texts in sync_words.ts and the
 * advice all hang on that word. Opening the panel also starts a sync, so its text can change while
 * it is read.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { delayReactiveValue } from "#client/runtime/waiting/delay_reactive_value.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { serverSync } from "#client/storage/needs.ts";
import { knowledgeBaseLoadingState, type SyncStatus, syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { dateAndTime } from "#client/ui/display/time_words.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { Env } from "#libs/shared/env.ts";
import { type SyncLook, textOfSync } from "./sync_words.ts";

/** Each edit is on its way for some seconds: only what lasts longer shows. */
const SETTLES_MS = 3000;
/** On a phone. */
const COMES_AFTER_MS = 5000;
/**
 * Shorter than the wait before it comes, but long enough that a brief moment of being synced does
 * not make the dot flicker.
 */
const GOES_AFTER_MS = 1000;

/**
 * The type asks for a colour for each look, so a new kind of trouble does not compile until it has
 * one here.
 */
const colors: Record<SyncLook, string> = {
  synced: "var(--success)",
  syncing: "var(--content-accent)",
  offline: "var(--hue-gray)",
  throttled: "var(--hue-yellow)",
  error: "var(--hue-yellow)",
  clock: "var(--hue-yellow)",
  blocked: "var(--danger)",
  tooLarge: "var(--danger)",
  signIn: "var(--danger)",
  noAccess: "var(--danger)",
  upgrade: "var(--danger)",
};

/**
 * Starts as synced, and the autorun below sets it from the status at once. It is shared by the
 * dot, the delayed copy and the timer for phones.
 */
const latestLook = new ReactiveVar<SyncLook>("synced", undefined, "latestSyncLook");
Tracker.autorun(() => latestLook.set(lookNow()), "latestSyncLook");
/**
 * Made once for the module, so the delay does not start anew when the dot is drawn again.
 */
const look = delayReactiveValue(latestLook, SETTLES_MS, "syncIndicator");

const ON_PHONES = "-mx-2 size-10 transition-[width,margin,opacity,scale] duration-300 ease-[cubic-bezier(0.4,0,0.2,1)]";
/** It gives back its part of the gaps beside it, too. */
const HIDDEN = "-mx-0.5! w-0! scale-40 opacity-0";

/** Beside the name of a knowledge base that is synced: how it stands, and behind it more of that. */
export function DocumentSidebarConnectionIndicatorDot(): ReactElement {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const settled = look.useHook();
  // Beside the open panel, the dot says what the panel says.
  const isNeeded = useIsNeeded();
  // Closed, this gives undefined and the delayed look counts. Open, the latest look counts, or the
  // dot could still be green while the panel beside it says that something is syncing.
  const current = useReactive(() => (isOpen ? latestLook.get() : undefined), [isOpen], "syncDot") ?? settled;
  // An open panel keeps the dot in place even when the timer for phones would hide it, because the
  // panel is anchored to it.
  const isShown = isNeeded || isOpen;
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-label={textOfSync(current)}
        aria-expanded={isOpen}
        inert={!isShown}
        className={`grid ${Env.mobile.mode.isPhone ? ON_PHONES : "size-6"} ${isShown ? "" : HIDDEN} shrink-0 place-items-center rounded-sm hover:zq-clr-background-tertiary`}
        data-test="sync-indicator"
        onClick={() => setOpen(!isOpen)}
      >
        <Dot color={colors[current]} />
      </button>
      {isOpen && (
        <Popup anchor={button.current!} onClose={() => setOpen(false)} aria-label={translate("Sync")}>
          <SyncPanel />
        </Popup>
      )}
    </>
  );
}

/** On a phone, where room is short, the dot is there only while something lasts. */
function useIsNeeded(): boolean {
  // Takes the latest look, not the delayed one: otherwise the delay of that one would come on top
  // of the timers here.
  const isSynced = useReactive(() => latestLook.get() === "synced", [], "isSynced");
  // Elsewhere than on a phone this starts as true and stays so, since the effect below returns
  // before it sets a timer.
  const [isNeeded, setNeeded] = useState(!Env.mobile.mode.isPhone);
  useEffect(() => {
    if (!Env.mobile.mode.isPhone) return;
    // Each change between synced and not synced drops the running timer and starts another.
    // Syncing that ends after 4 seconds therefore never shows the dot; after 5 it appears, and it
    // goes 1 second after all is synced.
    const timer = setTimeout(() => setNeeded(!isSynced), isSynced ? GOES_AFTER_MS : COMES_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isSynced]);
  return isNeeded;
}

/** Whoever opens it wants to be up to date. */
function SyncPanel(): ReactElement {
  // One read for all three, so that the heading, the advice and the time belong to the same
  // moment.
  const { status, now, loading } = useReactive(
    () => ({ status: syncStatusOf(), now: lookNow(), loading: knowledgeBaseLoadingState().loading }),
    [],
    "SyncPanel",
  );
  // Runs once for each opening, because the panel is mounted only while it is open.
  useEffect(() => {
    serverSync().syncAllOnFocusOrReFocusOrReconnect("SyncPanel");
    inBackground(getDatabaseCache().syncAll(true, "SyncButtonInternal"));
  }, []);
  return (
    <div className="w-[360px] max-w-[92vw] p-3 text-ui" role="status">
      <p className="flex items-center gap-2 font-semibold">
        <Dot color={colors[now]} />
        {textOfSync(now)}
      </p>
      <p className="mt-1 zq-clr-content-secondary">{adviceOn(now, status, loading)}</p>
      {now === "upgrade" && (
        <Button size="small" className="mt-2" onClick={checkForUpdates}>
          {translate("Check for updates")}
        </Button>
      )}
      {status?.lastSyncedTime && (
        <p className="mt-2 border-t pt-2 text-sm zq-clr-content-tertiary">
          {translate("Last synced: {{time}}", { time: dateAndTime(status.lastSyncedTime) })}
        </p>
      )}
    </div>
  );
}

async function checkForUpdates(): Promise<void> {
  // The code for updates is loaded only when somebody presses the button.
  await (await import("../updates/update_check.ts")).checkForDesktopUpdateWithToasts();
}

function Dot({ color }: { color: string }): ReactElement {
  return <span aria-hidden className="size-2 shrink-0 rounded-full" style={{ backgroundColor: color }} />;
}

/**
 * Trouble goes before progress: with a trouble set, isSynced is not looked at. Without any status
 * there is nothing to sync, which counts as synced.
 */
function lookNow(): SyncLook {
  const status = syncStatusOf();
  if (!status) return "synced";
  return status.trouble ?? (status.isSynced ? "synced" : "syncing");
}

/** Below that, it is over before anybody has read a number. */
const MANY = 1000;

/**
 * The longer sentence under the heading. It needs the status and the loading state besides the
 * look, because syncing can mean sending as well as receiving.
 */
function adviceOn(current: SyncLook, status: SyncStatus | undefined, isLoading: boolean): string {
  switch (current) {
    case "synced":
      return translate("Your other devices have the same notes.");
    case "syncing": {
      // A new device has changes of its own to send from the first moment: its settings.
      const { done, total } = status?.received ?? { done: 0, total: 0 };
      // Numbers show only for a large transfer that is still under way. With 300 of 2,500 received
      // they do; with 300 of 400, or with all 2,500 there, the plain sentences below are used.
      if (total >= MANY && done < total)
        return translate("Getting your notes: {{done, number}} of {{total, number}}", { done, total });
      // If the own changes are already sent, what is still going on can only be receiving.
      return isLoading || status?.isSent
        ? translate("Getting your notes")
        : translate("Your latest changes are on their way.");
    }
    case "blocked":
      return translate("Kessaro is being blocked by a firewall on your network.");
    case "throttled":
    case "error":
      return translate("The server does not take anything at the moment. It is asked again soon.");
    case "clock":
      return translate(
        "This computer's clock was set back. Your changes are saved here and sent when it has caught up.",
      );
    case "tooLarge":
      return translate(
        "Shorten or remove the very large note that you wrote last. For a drawing, press “Fix Large Drawing Items” in Settings, Troubleshooting. Until then, later changes stay on this computer.",
      );
    // For offline, signIn, noAccess and upgrade. What to do about them is in the heading, so this
    // only says where the changes are.
    default:
      return translate("Your changes are saved on this computer and sent later.");
  }
}
