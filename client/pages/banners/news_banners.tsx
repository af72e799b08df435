/*
 * Shows what there is to tell about the application: messages from the backend, a new release and
 * an invitation to the question bank. NewsBanner lets such banners take turns, and the other files
 * use it for theirs. GlobalMessageBanner takes the plain Banner instead, so it does not wait. What
 * has been read or declined is kept in synced settings and thus holds on the user's other devices.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Banner, type BannerProps } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { useIsNoticeShown } from "#client/ui/controls/one_notice.tsx";
import { AlertTriangleIcon, AmbossIcon, ConfettiIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { router } from "#client/window/routes/page_router.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { backendBaseUrl, Env, webAppBaseUrl } from "#libs/shared/env.ts";

const { Sync } = SettingSyncType;

/** Waits until the news before it are closed. */
export function NewsBanner(props: BannerProps): ReactElement | null {
  // While it is not its turn it draws nothing, but the component around it stays mounted and keeps
  // its state.
  return useIsNoticeShown() ? <Banner {...props} /> : null;
}

interface GlobalMessage {
  messageType?: number;
  message?: string;
  url?: string;
}

const MUST_BE_SHOWN = 1;

/** What a backend has to say to everybody with this version, such as that it cannot update itself. */
export function GlobalMessageBanner(): ReactElement | null {
  const [answer, setAnswer] = useState<GlobalMessage>();
  // Asks once for each mount. Without a backend, or when the request fails, there is no answer and
  // therefore no banner.
  useEffect(() => {
    if (!backendBaseUrl) return;
    const query = new URLSearchParams({
      platform: Env.app.value,
      bundleVersion: AppVersion,
      nativeVersion: AppVersion,
    });
    callServerApi<GlobalMessage>(`/get_global_messsage?${query}`, { method: "POST" }).then(setAnswer, () => {});
  }, []);
  // Messages of other types, and an answer without a type, are ignored.
  if (answer?.messageType !== MUST_BE_SHOWN) return null;
  // Both may be missing. Without a message the text about a manual update stands in and the button
  // says "Update"; without an address there is no button.
  const { message, url } = answer;
  return (
    <Banner
      icon={AlertTriangleIcon}
      text={
        message ||
        translate("A new update is available, but it must be manually downloaded. Please click here to update.")
      }
      action={
        url && (
          <Button size="small" onClick={() => void ipcOpenExternal(url)}>
            {message ? translate("Open") : translate("Update")}
          </Button>
        )
      }
      dataTest="global-priority-message-banner"
    />
  );
}

/** Raise it with the address when a release has something to tell. */
const NEWEST_UPDATE = 52;
/**
 * Appended directly to webAppBaseUrl, so it has to begin with a slash.
 */
const RELEASE_NOTES = "/embed/c/kessaro-1-30-introducing-zibby-your-personal-tutor?no_header=true";
/** Who never saw a release has nothing to catch up on. */
const lastSeenUpdateVersion = createSetting<number>({ key: "lastSeenUpdateVersion", syncType: Sync });

export function UpdateBanner(): ReactElement | null {
  // A missing value counts as the newest, so a new user sees no banner. A stored 51 is below 52
  // and shows it, a stored 52 does not.
  const lastSeen = lastSeenUpdateVersion.useHook() ?? NEWEST_UPDATE;
  if (lastSeen >= NEWEST_UPDATE || !webAppBaseUrl) return null;
  // Stores the newest number rather than adding one, so somebody several releases behind is told
  // once and not for each of them.
  const close = () => void lastSeenUpdateVersion.set(NEWEST_UPDATE, NOT_FOR_UNDO);
  const read = () => {
    // Opening the notes counts as having seen them, so the banner goes without being closed as
    // well.
    close();
    const title = translate("What is new");
    const notes = <iframe title={title} src={webAppBaseUrl + RELEASE_NOTES} className="size-full rounded-sm" />;
    setPopupContent(notes, { title, size: "lg", className: "h-full" });
  };
  return (
    <NewsBanner
      icon={ConfettiIcon}
      text={translate("Kessaro has learned something new.")}
      action={
        <Button size="small" onClick={read}>
          {translate("See what is new")}
        </Button>
      }
      onClose={close}
      dataTest="update-indicator-banner"
    />
  );
}

const mcatBetaInvitee = createSetting({ key: "mcatBetaInvitee", syncType: Sync, defaultValue: false });
const showMCATOnSidebar = createSetting({ key: "showMCATOnSidebar", syncType: Sync, defaultValue: false });

export function QuestionBankInvitation(): ReactElement | null {
  const [isInvited, hasJoined] = [mcatBetaInvitee.useHook(), showMCATOnSidebar.useHook()];
  // The page is asked for too, because the button would otherwise lead to a route that this
  // application does not have. Closing the banner sets the invitation itself to false, so it stays
  // away until that setting is true again.
  if (!isInvited || hasJoined || !router.has("MCATLandingPage")) return null;
  return (
    <NewsBanner
      theme="success"
      icon={AmbossIcon}
      text={translate("You've been invited to the Kessaro MCAT beta! Cards, QBank, quizzes, videos, and more!")}
      action={
        <Button size="small" onClick={() => router.go("MCATLandingPage")}>
          {translate("Open")}
        </Button>
      }
      onClose={() => void mcatBetaInvitee.set(false, NOT_FOR_UNDO)}
    />
  );
}
