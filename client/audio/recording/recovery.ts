import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { openRecording, recordingOf } from "./open_recording.ts";
import { finishQueuedRecordings } from "./queued_recordings.ts";
import { recoverRecordings } from "./recorded_files.ts";
import { recordingLock, recordingUnderWay } from "./recording_queue.ts";

const NOTICE = { id: "recording-recovered", autoClose: false } as const;

/** After the start of a page: completes what an earlier one had to leave, and says so. */
export async function recoverAndTell(): Promise<void> {
  const interruptedId = recordingUnderWay.get();
  recordingUnderWay.set(undefined);
  const last = (await recoverRecordings()).at(-1);
  // Who sees the page load anew in a lecture has other things to do than to listen.
  if (interruptedId) {
    toast.warning(translate("The page had to reload, and your recording has ended. It is safe."), {
      ...NOTICE,
      action: { label: translate("Keep recording"), run: () => void recordOn(interruptedId) },
    });
  } else if (last?.audioRecordingDocumentId) {
    toast.info(translate("Your last recording was cut off. It is safe until its last second."), {
      ...NOTICE,
      action: { label: translate("Open recording"), run: async () => openRecording(await recordingOf(last)) },
    });
  }
  // What another window records now is its own to finish.
  if (!(await recordingLock.anyTabHoldingLock())) await finishQueuedRecordings();
}

const recordOn = async (recordingId: string) => (await import("./start_recording.ts")).continueRecording(recordingId);
