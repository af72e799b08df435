import { type ReactElement, useEffect, useState } from "react";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { NoticesProvider, useIsNoticeShown } from "#client/ui/controls/notices.tsx";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { RefusedWritesNotice } from "../trouble/refused_writes_notice.tsx";

/** Strips above the screen for what concerns all of it, one at a time. */
export function PageNotices(): ReactElement {
  return (
    <NoticesProvider>
      <RefusedWritesNotice />
      <ClockMovedBack />
    </NoticesProvider>
  );
}

/** Of this device: another one's clock may go ahead of ours. */
const lastSeenTime = createSetting<number>({ key: "lastSeenTime", syncType: SettingSyncType.Local });

/** A clock that the system sets right by itself soon after the start is no news. */
const CLOCK_SETTLES_MS = 120_000;

/** Cards are due by the clock, and the newer of two edits wins by it. */
function ClockMovedBack(): ReactElement | null {
  const [isMovedBack, setMovedBack] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    void UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Local] }).then(() => {
      const wasLater = currentTimeMs() < (lastSeenTime.getNonReactive() ?? 0);
      void lastSeenTime.set(currentTimeMs());
      if (wasLater && !isOver) timer = setTimeout(() => setMovedBack(true), CLOCK_SETTLES_MS);
    });
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, []);
  return isMovedBack ? <ClockBanner onClose={() => setMovedBack(false)} /> : null;
}

function ClockBanner({ onClose }: { onClose(): void }): ReactElement | null {
  const explain = () =>
    setPopupContent(
      <p className="select-text text-ui">
        {translate(
          "Have you manually changed the date/time on your computer? This might interfere with Kessaro's functionality. Please change your date & time back.",
        )}
      </p>,
      { title: translate("Your Computer's Date Has Changed"), size: "sm" },
    );
  if (!useIsNoticeShown()) return null;
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={translate("Your Computer's Date Has Changed - Kessaro might not work.")}
      action={
        <Button size="small" onClick={explain}>
          {translate("What can I do?")}
        </Button>
      }
      onClose={onClose}
      dataTest="time-changed-banner"
    />
  );
}
