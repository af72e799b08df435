/*
 * Asks the backend regularly whether a live call is on and offers to join it. It asks only while
 * the backend is in reach, somebody is signed in and the window is in focus or visible.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { inFocusOrVisible } from "#client/runtime/window/browser_focus.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { callServerApi, isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { VideoIcon } from "#client/ui/icons/icons.ts";
import { NewsBanner } from "./news_banners.tsx";

/** Staff are told that what they change reaches everybody within that time. */
const ASK_AGAIN_MS = 30_000;

/** Values that staff set for everybody. Any of them may never have been set. */
interface GlobalKeys {
  live_call_active?: boolean;
  live_call_link?: string;
  live_call_name?: string;
}

/** A call that everybody may join while it lasts. */
export function LiveCallBanner(): ReactElement | null {
  const [keys, setKeys] = useState<GlobalKeys | null>(null);
  const [closedLink, setClosedLink] = useState<string>();
  const mayAsk = useReactive(
    () => isBackendInReach() && !isSignedOut() && inFocusOrVisible.getReactive(),
    [],
    "mayAskForLiveCall",
  );
  useEffect(() => {
    if (!mayAsk) return;
    // A failed request is ignored and the last answer stays, so a short loss of connection does
    // not take the banner away.
    const ask = () => void callServerApi<GlobalKeys>("/get_global_keys", { method: "POST" }).then(setKeys, () => {});
    // The interval fires for the first time after 30 seconds, so the first question is put at
    // once, also whenever asking becomes possible again.
    ask();
    const timer = setInterval(ask, ASK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [mayAsk]);
  const { live_call_active: isActive, live_call_link: link, live_call_name: name } = keys ?? {};
  // Closing is remembered by link, so a call with another link is shown again. Before the first
  // answer all three values are undefined and nothing appears.
  if (isActive !== true || !link || link === closedLink) return null;
  return (
    <NewsBanner
      icon={VideoIcon}
      text={name ? translate("Live now: {{name}}", { name }) : translate("There is a live call now.")}
      action={
        <Button size="small" onClick={() => void ipcOpenExternal(link)}>
          {translate("Join")}
        </Button>
      }
      onClose={() => setClosedLink(link)}
      dataTest="live-call-banner"
    />
  );
}
