/*
 * Asks before the current recording is thrown away, and discards it only after a yes. The question
 * tells the length in hours and minutes, in one of them if the other is 0, or in seconds below a
 * minute. A hint about the notes is added only if the session has a document for them.
 */
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";

/** One question, then the whole recording is gone, with the notes that were taken during it. */
export async function askToDeleteRecording(): Promise<void> {
  // Taken once, before the question opens, so the length in the text stands still while the user
  // decides.
  const seconds = GlobalAudioRecordingController.getElapsedSecondsForDeleteCopy();
  const isSure = await confirmUser(deleteRecordingDurationText(seconds), {
    title: translate("Delete Recording?"),
    hint: LectureRecordingSession.getUserNotesDocumentId()
      ? translate("The notes that you took during the recording go to the trash.")
      : undefined,
    acceptButtonLabel: translate("Delete Recording"),
    cancelButtonLabel: translate("Cancel, Keep Recording"),
    buttonKind: "danger",
  });
  if (isSure) await GlobalAudioRecordingController.discardCurrentRecording();
}

export function deleteRecordingDurationText(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  // Left-over seconds are dropped: 3660 gives 1 hour and 1 minute, but 3659 gives 0 minutes and is
  // told as 1 hour.
  const minutes = Math.floor((seconds % 3600) / 60);
  if (hours > 0 && minutes > 0) {
    return translate(
      "This will permanently delete {{hours, number}} hours and {{minutes, number}} minutes of recording and all highlighted moments. This cannot be undone.",
      { hours, minutes },
    );
  }
  if (hours > 0) {
    return translate(
      "This will permanently delete {{hours, number}} hours of recording and all highlighted moments. This cannot be undone.",
      { hours },
    );
  }
  if (minutes > 0) {
    return translate(
      "This will permanently delete {{minutes, number}} minutes of recording and all highlighted moments. This cannot be undone.",
      { minutes },
    );
  }
  // At least 1, so that a recording that has just begun is not told as 0 seconds. Fractions are
  // cut off: 59.9 becomes 59.
  return translate(
    "This will permanently delete {{seconds, number}} seconds of recording and all highlighted moments. This cannot be undone.",
    { seconds: Math.max(1, Math.floor(seconds)) },
  );
}
