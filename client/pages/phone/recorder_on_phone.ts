/*
 * Fills three services with their phone versions: where the recorder opens, which screens it leads
 * to, and what the shell's recording bar can do. The recorder's screens and its controller are
 * imported inside the handlers, so calling provideRecorderOnPhone loads neither.
 */
import { phoneScreens, recorderPlace } from "#client/audio/needs.ts";
import { LectureRecordingSession as session } from "#client/audio/recording/recording_session.ts";
import { recorderDocumentId } from "#client/audio/recording_on_screen.ts";
import { closePopup } from "#client/ui/popups/popup_hosts.ts";
import { router } from "#client/window/routes/page_router.ts";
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
      // Without a recorder document no popup is closed, as the open one may belong to something
      // else.
      if (recorderDocumentId.getNonReactive()) void closePopup(false);
      recorderDocumentId.set(undefined);
    },
    hasRoom: () => true,
  });
  provide(phoneScreens, {
    showStart: (folderId) => router.go("MobileStartRecording", undefined, folderId ? { folderId } : undefined),
    showProcessing: (documentId) => router.go("MobileRecordingProcessing", { documentId }),
    goHome: () => router.go("MobileHome"),
    expandRecorder: async () => (await load()).expandMobileRecorder(),
    // Matches "/flashcards" and "/flashcards/x", but not "/flashcardsets".
    isPractising: () => /^\/flashcards(\/|$)/.test(router.current().path),
  });
  provide(recordingBar, {
    hidesTabs: () => false,
    phase() {
      // Any other phase of the session is passed on as "none", so the bar only has to know three
      // active ones.
      const phase = session.getPhase();
      return phase === "recording" || phase === "pausing" || phase === "paused" ? phase : "none";
    },
    canPause: session.canPause,
    canResume: session.canResume,
    canFinish: session.canFinish,
    pause: async () => (await loadController()).pauseRecording(),
    resume: async () => (await loadController()).unpauseRecording(),
    capturePhoto: async () => (await load()).capturePhotoHighlight(),
    openRecorder: async () => (await load()).expandMobileRecorder(),
    async openSaveSheet(from) {
      // The sheet isn't awaited: the answer is true once its code has loaded, whatever the person
      // then does in it.
      void (await import("#client/audio/recorder_screens/finish_recording.ts")).openSaveSheet(from);
      return true;
    },
  });
}
