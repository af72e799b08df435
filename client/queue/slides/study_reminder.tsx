/*
 * Opens a dialog that leads the user to the mobile app, where reminders can be turned on. The
 * dialog offers two ways to the same address: opening it outside the app, or scanning it as a QR
 * code. Either way the time is stored in the study reminder settings.
 */
import { type ReactElement, useState } from "react";
import { renderSVG } from "uqr";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { ipcOpenExternal } from "#client/runtime/desktop_host.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { studyReminders } from "#client/settings/study_reminders.ts";
import { getTaskCount } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { Env, webAppBaseUrl } from "#libs/shared/env.ts";

/** How to be reminded on a phone. */
export function openStudyReminder(): void {
  setPopupContent(<StudyReminderDialogContent />, {
    title: translate("Never forget your flashcards again!"),
    size: "sm",
    "data-test": "PractiseReminderDialog",
  });
}

function StudyReminderDialogContent(): ReactElement {
  // Goes from false to true once. The button for the code then disappears, and the code stays
  // until the dialog is closed.
  const [showsCode, setShowsCode] = useState(false);
  // Used by both ways, so the phone arrives at the same page with the same parameter whether the
  // link is opened or scanned.
  const address = `${webAppBaseUrl}/mobile_app_install?enableNotifications=true`;
  // Keeps only the latest time: following a second way overwrites the first. NOT_FOR_UNDO marks
  // the write as no step for undo.
  const noteThatFollowed = () => void studyReminders.lastFollowed.set(currentTimeMs(), NOT_FOR_UNDO);
  // Names the app after the computer in use: a Mac-like system gives iOS, any other gives Android.
  // It changes the label, not the address.
  const platform = Env.os.isLikeMac ? "iOS" : "Android";
  return (
    <div className="flex flex-col items-start gap-4 text-ui">
      <p className="zq-clr-content-secondary">
        {translate("Make memory a choice by getting regular reminders to review your due flashcards on your phone.")}
      </p>
      {showsCode && (
        <figure className="self-center text-center">
          <img
            alt={translate("QR code")}
            // Scanners need dark on light, in the dark theme too.
            src={`data:image/svg+xml,${encodeURIComponent(renderSVG(address))}`}
            className="size-44 rounded-sm"
          />
          <figcaption className="mt-2 text-sm zq-clr-content-tertiary">
            {translate("Scan this on your phone to continue")}
          </figcaption>
        </figure>
      )}
      <div className="flex gap-2">
        <Button
          kind="primary"
          data-test="Queue Study Reminder Open App Button"
          onClick={() => {
            // Noted before the address is opened, and without waiting for either to finish.
            noteThatFollowed();
            void ipcOpenExternal(address);
          }}
        >
          {getTaskCount("OpenedMobile") === 0
            ? translate("Download the {{platform}} App", { platform })
            : translate("Open the App")}
        </Button>
        {!showsCode && (
          <Button
            kind="quiet"
            data-test="Queue Study Reminder View QR Code Button"
            onClick={() => {
              // Showing the code already counts as following; whether it gets scanned can't be
              // seen from here.
              noteThatFollowed();
              setShowsCode(true);
            }}
          >
            {translate("View QR Code")}
          </Button>
        )}
      </div>
    </div>
  );
}
