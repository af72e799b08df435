/*
 * Answers two services on the phone: one opens and closes the recorder, the other gives the
 * recording bar the session's phase and its buttons. Both meet in recorderDocumentId, which
 * openRecorder sets and close clears. The recorder and the controller are imported inside the
 * handlers, not when the services are provided.
 */
import { recorderPlace } from "#client/audio/needs.ts";
import { LectureRecordingSession as session } from "#client/audio/recording/recording_session.ts";
import { recorderDocumentId } from "#client/audio/recording_on_screen.ts";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { provide } from "#libs/shared/service.ts";
import { recordingBar } from "./shell/recording_bar.ts";

const load = () => import("#client/audio/phone/phone_recorder.tsx");
const loadController = async () =>
  (await import("#client/audio/recording/recording_controller.ts")).GlobalAudioRecordingController;

/** The recorder, and what the bar of the shell does with it. */
export function provideRecorderOnPhone(): void {
  provide(recorderPlace, {
    open: async () => (await load()).openPhoneRecorder(),
    close() {
      // The id has to be read before the next line clears it: it tells whether there is a popup to
      // close.
      if (recorderDocumentId.getNonReactive()) void closePopup(false);
      recorderDocumentId.set(undefined);
    },
  });
  provide(recordingBar, {
    hidesTabs: () => false,
    phase() {
      const phase = session.getPhase();
      // Any phase but these three reaches the bar as "none".
      return phase === "recording" || phase === "pausing" || phase === "paused" ? phase : "none";
    },
    canPause: session.canPause,
    canResume: session.canResume,
    canFinish: session.canFinish,
    pause: async () => (await loadController()).pauseRecording(),
    resume: async () => (await loadController()).unpauseRecording(),
    capturePhoto: async () => (await load()).capturePhotoHighlight(),
    async openRecorder() {
      const notesId = session.getUserNotesDocumentId();
      // Without a document for notes nothing is set or loaded, and the caller gets false.
      if (!notesId) return false;
      recorderDocumentId.set(notesId);
      (await load()).openPhoneRecorder();
      return true;
    },
    async openSaveSheet(from) {
      void (await load()).openSaveSheet(from);
      return true;
    },
  });
}
