import { withLock } from "#client/runtime/named_locks.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { recordingWords } from "../needs.ts";
import { setRecordingProcessingState } from "../transcripts/processing.ts";
import { recordingOf } from "./open_recording.ts";
import { urlOfAudioFile } from "./recorded_files.ts";
import { type QueuedRecording, recordingQueue } from "./recording_queue.ts";
import { LectureRecordingSession } from "./recording_session.ts";
import { openStoredSound } from "./sound_file.ts";

/** Brings to the server what it does not have yet, and has written down what the user wants to read. Without a connection later. */
export async function finishQueuedRecordings(): Promise<void> {
  await uploadAllQueuedAudioRecordings();
  if (isBackendInReach()) return writeDownQueuedRecordings();
  const waiting = (await recordingQueue.list()).filter((entry) => entry.uploadReady);
  for (const { audioRecordingDocumentId: id, shouldAutoTranscribe } of waiting) {
    if (id && shouldAutoTranscribe) {
      setRecordingProcessingState(id, (before) => ({ ...before, status: "waiting-for-connection" }));
    }
  }
  if (waiting.length > 0) void onlineFlag.waitUntilTrue().then(finishQueuedRecordings);
}

/** All recordings that no server has yet, one after another. What fails stays for the next time. */
export function uploadAllQueuedAudioRecordings(): Promise<void> {
  return withLock("uploadAllQueuedAudioRecordings", async () => {
    if (!isBackendInReach()) return;
    const ready = (await recordingQueue.list()).filter((entry) => entry.uploadReady && !entry.isUploaded);
    LectureRecordingSession.isUploading.set(ready.length > 0);
    for (const entry of ready) {
      try {
        await uploadRecording(entry);
      } catch (error) {
        logRecordingEvent("uploadAllQueuedAudioRecordings.itemFailed", { audioFileName: entry.audioFileName });
        reportAudioError("queued-upload", error, { audioFileName: entry.audioFileName }, isBackendInReach());
      }
    }
    LectureRecordingSession.isUploading.set(false);
  });
}

async function uploadRecording(entry: QueuedRecording): Promise<void> {
  const { audioFileName, knowledgeBaseId } = entry;
  const file = await (await openStoredSound(urlOfAudioFile(audioFileName), knowledgeBaseId)).blob();
  const names = { fileName: audioFileName, forceFileName: audioFileName, knowledgeBaseId };
  await uploadFile(UploadRoute.UploadLectureRecording, file, names);
  // Live words may have come while it was sent.
  const { shouldAutoTranscribe } = (await recordingQueue.get(audioFileName)) ?? entry;
  if (shouldAutoTranscribe) await recordingQueue.put({ ...entry, isUploaded: true });
  else await recordingQueue.remove(audioFileName);
}

async function writeDownQueuedRecordings(): Promise<void> {
  const findWaiting = async () => (await recordingQueue.list()).filter((entry) => entry.isUploaded);
  const recordingIds = new Set((await findWaiting()).map((entry) => entry.audioRecordingDocumentId));
  for (const id of recordingIds) {
    await withLock(`recordingWords:${id}`, async () => {
      const entries = (await findWaiting()).filter((entry) => entry.audioRecordingDocumentId === id);
      const recording = entries[0] && (await recordingOf(entries[0]));
      // From here on the recording itself says how far it is: what fails for good is not tried at each start.
      for (const entry of entries) await recordingQueue.remove(entry.audioFileName);
      if (!recording) return;
      try {
        const names = entries.map(({ audioFileName }) => audioFileName);
        await recordingWords().writeDown?.(recording, names);
      } catch (error) {
        reportAudioError("post-transcription", error, { recordingDocumentId: id }, isBackendInReach());
        if (isBackendInReach()) return;
        for (const entry of entries) await recordingQueue.put(entry);
        void finishQueuedRecordings();
      }
    });
  }
}
