import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { Env } from "#libs/shared/env.ts";
import { GlobalAudioRecordingController as controller } from "../recording/recording_controller.ts";
import { LectureRecordingSession as session } from "../recording/recording_session.ts";

/** What "Finish" does. A thumb hits it by accident, so a phone asks. */
export async function finishRecording(): Promise<void> {
  if (!session.canFinish()) return;
  if (Env.mobile.mode.isPhone) await openSaveSheet(session.flags().isPausedUi ? "paused" : "stop");
  else await controller.stopAndUploadRecording();
}

/** `from`: whether the recording stood still when somebody wanted to end it. */
export async function openSaveSheet(from: "paused" | "stop"): Promise<void> {
  const goOn =
    from === "paused"
      ? { label: translate("Resume recording"), action: () => void controller.unpauseRecording() }
      : { label: translate("Continue recording"), action() {} };
  const isOver = await confirmUser(translate("You'll find it among the sources of your notes."), {
    title: translate("Save this recording?"),
    acceptButtonLabel: translate("Save and finish"),
    hasCancelButton: false,
    extraButtons: [goOn],
  });
  if (isOver) await controller.stopAndUploadRecording();
}
