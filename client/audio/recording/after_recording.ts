import { readStoredFile } from "#client/model/files/stored_files.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { withLock } from "#client/runtime/named_locks.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { Env } from "#libs/shared/env.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { recorderPlace, recordingWords, sourceReaders } from "../needs.ts";
import { urlOfAudioFile } from "./recorded_files.ts";
import type { FinishedRecording } from "./recording_controller.ts";
import { type QueuedRecording, recordingQueue } from "./recording_queue.ts";
import { LectureRecordingSession } from "./recording_session.ts";

/** The recording is safe: shows it beside its notes, and brings it to the server where there is one. */
export async function routeAfterRecordingStop({ files, transcriptionMode }: FinishedRecording): Promise<void> {
  FastSession.audioViewerTranscriptType.set(null);
  // The recording takes its place.
  recorderPlace().close();
  await openRecording(files[0]!);
  await uploadAllQueuedAudioRecordings();
  const recording = await recordingOf(files[0]!);
  if (!recording || transcriptionMode !== "post" || !isBackendInReach()) return;
  const names = files.map(({ audioFileName }) => audioFileName);
  await recordingWords()
    .writeDown?.(recording, names)
    .catch((error) => reportAudioError("post-transcription", error));
}

export async function openRecording(entry: QueuedRecording): Promise<void> {
  const recording = await recordingOf(entry);
  if (!recording) return;
  // A phone has no room for both.
  if (Env.mobile.mode.isPhone) return recording.zoomIntoZib();
  const { userNotesDocumentId: notesId, knowledgeBaseId } = entry;
  const notes = notesId ? await getZibCollection(knowledgeBaseId).findOneAsync(notesId) : undefined;
  await sourceReaders().openPDFOrWebOrAudioReader(recording, undefined, { fromDocumentSourcePill: notes });
}

const recordingOf = async ({ audioRecordingDocumentId: id, knowledgeBaseId }: QueuedRecording) =>
  id ? getZibCollection(knowledgeBaseId).findOneAsync(id) : undefined;

/** All recordings that no server has yet, one after another. What fails stays for the next time. */
export function uploadAllQueuedAudioRecordings(): Promise<void> {
  return withLock("uploadAllQueuedAudioRecordings", async () => {
    if (!isBackendInReach()) return;
    const ready = (await recordingQueue.list()).filter((entry) => entry.uploadReady);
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

async function uploadRecording({ audioFileName, knowledgeBaseId }: QueuedRecording): Promise<void> {
  const file = await readStoredFile(urlOfAudioFile(audioFileName), knowledgeBaseId);
  const names = { fileName: audioFileName, forceFileName: audioFileName, knowledgeBaseId };
  await uploadFile(UploadRoute.UploadLectureRecording, file, names);
  await recordingQueue.remove(audioFileName);
}
