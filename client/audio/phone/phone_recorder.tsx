import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { addPhotoHighlight } from "../recorder_screens/key_moments.ts";
import { RecorderActions, SideRecorder } from "../recorder_screens/record_tab.tsx";
import { GlobalAudioRecordingController } from "../recording/recording_controller.ts";
import { LectureRecordingSession } from "../recording/recording_session.ts";

/** It comes from below, over whatever is on screen. Put away, it leaves the small bar. */
export function openPhoneRecorder(): void {
  setPopupContent(
    <>
      <div className="absolute end-4 top-4">
        <RecorderActions />
      </div>
      <SideRecorder />
    </>,
    { title: translate("Recording") },
  );
}

/** `from`: whether the recording stood still when somebody wanted to end it. */
export async function openSaveSheet(from: "paused" | "stop"): Promise<void> {
  const goOn =
    from === "paused"
      ? { label: translate("Resume recording"), action: () => void GlobalAudioRecordingController.unpauseRecording() }
      : { label: translate("Continue recording"), action() {} };
  const isOver = await confirmUser(translate("You find it among the sources of your notes."), {
    title: translate("Save this recording?"),
    acceptButtonLabel: translate("Save and finish"),
    hasCancelButton: false,
    extraButtons: [goOn],
  });
  if (isOver) await GlobalAudioRecordingController.stopAndUploadRecording();
}

export async function capturePhotoHighlight(): Promise<void> {
  const notesId = LectureRecordingSession.getUserNotesDocumentId();
  const notes = notesId && (await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(notesId));
  if (notes) await addPhotoHighlight(notes);
}
