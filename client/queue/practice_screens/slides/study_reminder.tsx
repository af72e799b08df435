/*
 * Opens a popup that sends the user to the mobile app for reminders, either by opening an address
 * from the desktop or by showing it as a QR code. Two entry points share the popup and differ in
 * their texts and in when they count as having asked. The time of asking is kept in
 * studyReminders.lastFollowed. The exam reminder writes it before the popup opens, the general one
 * leaves that to the popup's buttons.
 */
import { type ReactElement, useState } from "react";
import { renderSVG } from "uqr";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { shouldShowStudyReminder, studyReminders } from "#client/settings/study_reminders.ts";
import { getTaskCount } from "#client/settings/usage/record_usage.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { Env, webAppBaseUrl } from "#libs/shared/env.ts";

/** How to be reminded on a phone. */
export function openStudyReminder(): void {
  // Nothing is noted here, so closing this popup without pressing one of its two buttons leaves
  // lastFollowed as it was.
  open(
    translate("Never forget your flashcards again!"),
    translate("Make memory a choice by getting regular reminders to review your due flashcards on your phone."),
  );
}

/** After an exam was planned, unless its reminders come already. Practice then doesn't ask again at once. */
export function openExamReminder(): void {
  // The read is nonreactive so that a computation which happens to call this doesn't depend on the
  // reminder's state and run again when noteThatAsked changes it.
  if (!Tracker.nonreactive(shouldShowStudyReminder)) return;
  // Noted before the popup opens, so it counts as asked even if the user closes it at once.
  noteThatAsked();
  open(
    translate("Stay on top of your exam practice schedule!"),
    translate(
      "Enable push notifications in the mobile app to receive timely reminders about your exam practice schedule.",
    ),
  );
}

function open(title: string, text: string): void {
  const content = <StudyReminderDialogContent text={text} />;
  setPopupContent(content, { title, size: "sm", "data-test": "PractiseReminderDialog" });
}

/**
 * The promise is dropped on purpose: callers go on without waiting for the setting to be written.
 * NOT_FOR_UNDO marks the write as one that is no step for the user to undo.
 */
const noteThatAsked = () => void studyReminders.lastFollowed.set(currentTimeMs(), NOT_FOR_UNDO);

function StudyReminderDialogContent({ text }: { text: string }): ReactElement {
  const [showsCode, setShowsCode] = useState(false);
  // Both ways lead to this one address. As an image the code is SVG text inside a data URL, which
  // has to be encoded because a bare # in it would end the URL.
  const address = `${webAppBaseUrl}/mobile_app_install?enableNotifications=true`;
  // The phone's system is inferred from the computer's: a Mac suggests iOS, everything else
  // Android. It affects just the button's label, not the address.
  const platform = Env.os.isLikeMac ? "iOS" : "Android";
  return (
    <div className="flex flex-col items-start gap-4 text-ui">
      <p className="zq-clr-content-secondary">{text}</p>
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
            noteThatAsked();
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
              noteThatAsked();
              // The code stays until the popup's content is unmounted, and its button disappears,
              // as nothing sets this back to false.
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
