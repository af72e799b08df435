import { fileKept, isFileThere } from "#client/model/files/stored_files.ts";
import { translate } from "#client/runtime/translate.ts";
import { ONE_HOUR_MS, ONE_MINUTE_MS } from "#client/runtime/values/durations.ts";
import { isBackendInReach } from "#client/storage/backend/backend_request.ts";
import {
  getUploadStatusMessage,
  statusOfFailedUpload,
  UploadRoute,
  UploadStatus,
  uploadFile,
} from "#client/storage/backend/file_uploads.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { recordingWords } from "../needs.ts";
import { failProcessing, setRecordingProcessingState } from "../transcripts/processing.ts";
import { recordingOf } from "./open_recording.ts";
import { whyUnheard } from "./private_recordings.ts";
import { urlOfAudioFile } from "./recorded_files.ts";
import { type QueuedRecording, recordingLock, recordingQueue } from "./recording_queue.ts";
import { LectureRecordingSession } from "./recording_session.ts";
import { openStoredSound } from "./sound_file.ts";

/** Brings to the server what it does not have yet, and has written down what the user wants to read. Without a connection later. */
export const finishQueuedRecordings = (): Promise<void> => finishQueue(ONE_MINUTE_MS);

/** `pauseMs`: until it is tried again where the server gives no answer. */
async function finishQueue(pauseMs: number): Promise<void> {
  const failures = await uploadAllQueuedAudioRecordings();
  if (isBackendInReach()) {
    if ([...failures.values()].some(({ isWithoutAnswer }) => isWithoutAnswer)) finishLater(pauseMs);
    return writeDownQueuedRecordings(pauseMs);
  }
  const waiting = (await listOfThisKnowledgeBase()).filter((entry) => entry.uploadReady);
  for (const { audioRecordingDocumentId: id, shouldAutoTranscribe } of waiting) {
    if (id && shouldAutoTranscribe) {
      setRecordingProcessingState(id, (before) => ({ ...before, status: "waiting-for-connection" }));
    }
  }
  if (waiting.length > 0) void onlineFlag.waitUntilTrue().then(finishQueuedRecordings);
}

let nextTry: ReturnType<typeof setTimeout> | undefined;

/**
 * The server gives no answer, though this computer has a network: nothing tells when that is over. A connection may also break off
 * in each long upload, so the pauses grow.
 */
function finishLater(pauseMs: number): void {
  clearTimeout(nextTry);
  const tryAgain = async () => {
    // What another window records is its own to finish.
    if (await recordingLock.anyTabHoldingLock()) finishLater(pauseMs);
    else await finishQueue(Math.min(2 * pauseMs, ONE_HOUR_MS));
  };
  nextTry = setTimeout(() => inBackground(tryAgain()), pauseMs);
}

const hadNoAnswer = (error: unknown): boolean =>
  statusOfFailedUpload(error) === UploadStatus.UploadFailedNoInternetConnection;

/** Why a file could not be sent. */
interface UploadFailure {
  reason: string;
  isWithoutAnswer: boolean;
}

/**
 * The recordings of this knowledge base that its server does not have yet, one after another. What fails stays for the next time.
 * Of several windows one does it: the others find nothing left. Answers what kept files from it, by their names.
 */
export function uploadAllQueuedAudioRecordings(): Promise<ReadonlyMap<string, UploadFailure>> {
  return navigator.locks.request("uploadAllQueuedAudioRecordings", async () => {
    const failures = new Map<string, UploadFailure>();
    if (!isBackendInReach()) return failures;
    const ready = await findToUpload();
    LectureRecordingSession.isUploading.set(ready.length > 0);
    for (const entry of ready) {
      try {
        await uploadRecording(entry);
      } catch (error) {
        logRecordingEvent("uploadAllQueuedAudioRecordings.itemFailed", { audioFileName: entry.audioFileName });
        reportAudioError("queued-upload", error, { audioFileName: entry.audioFileName }, isBackendInReach());
        const reason = await reasonOfFailure(entry, error);
        failures.set(entry.audioFileName, { reason, isWithoutAnswer: hadNoAnswer(error) });
        // Else whoever waits for its words would wait for ever.
        const { audioRecordingDocumentId: id, shouldAutoTranscribe } = entry;
        if (id && shouldAutoTranscribe && isBackendInReach()) failProcessing(id, reason, "saving");
      }
    }
    LectureRecordingSession.isUploading.set(false);
    return failures;
  });
}

async function reasonOfFailure({ audioFileName, knowledgeBaseId }: QueuedRecording, error: unknown): Promise<string> {
  const url = urlOfAudioFile(audioFileName);
  if (!(await isFileThere(url, knowledgeBaseId))) {
    return translate("The sound of this recording is missing on this device.");
  }
  const status = statusOfFailedUpload(error);
  if (status !== UploadStatus.UploadSkippedTooLarge) return getUploadStatusMessage(status);
  // Only the server knows how large it may be.
  const { size } = await (await openStoredSound(url, knowledgeBaseId)).blob();
  return translate("This recording has {{size, number}} MB, which is more than the server takes.", {
    size: Math.ceil(size / 1e6),
  });
}

async function findToUpload(): Promise<QueuedRecording[]> {
  // The user may still discard what this window records.
  const running = LectureRecordingSession.recordingTimelineSegments.getNonReactive().map(({ fileName }) => fileName);
  const toUpload: QueuedRecording[] = [];
  for (const entry of await listOfThisKnowledgeBase()) {
    if (!entry.uploadReady || entry.isUploaded || running.includes(entry.audioFileName)) continue;
    // Nobody wants to read what was deleted. It waits, should it come back from the trash.
    const recording = await recordingOf(entry);
    if (!recording) continue;
    const reason = await whyUnheard(recording);
    if (reason) await keepUnheard(entry, reason);
    else toUpload.push(entry);
  }
  return toUpload;
}

/** It stays a file like any other, which an account brings to its other devices. */
async function keepUnheard(
  { audioFileName, audioRecordingDocumentId: id, knowledgeBaseId, shouldAutoTranscribe }: QueuedRecording,
  reason: string,
): Promise<void> {
  await recordingQueue.remove(audioFileName);
  fileKept.dispatchEvent({ url: urlOfAudioFile(audioFileName), knowledgeBaseId });
  if (id && shouldAutoTranscribe) failProcessing(id, reason);
}

/** Another one may belong to another account, whose server has nothing to do with it. */
const listOfThisKnowledgeBase = async () =>
  (await recordingQueue.list()).filter((entry) => entry.knowledgeBaseId === currentKnowledgeBaseId());

async function uploadRecording(entry: QueuedRecording): Promise<void> {
  const { audioFileName, knowledgeBaseId } = entry;
  const file = await (await openStoredSound(urlOfAudioFile(audioFileName), knowledgeBaseId)).blob();
  const names = { fileName: audioFileName, forceFileName: audioFileName, knowledgeBaseId };
  await uploadFile(UploadRoute.UploadLectureRecording, file, names);
  // Live words may have come while it was sent, or somebody has discarded it.
  const current = await recordingQueue.get(audioFileName);
  if (current?.shouldAutoTranscribe) await recordingQueue.put({ ...current, isUploaded: true });
  else await recordingQueue.remove(audioFileName);
}

async function writeDownQueuedRecordings(pauseMs: number): Promise<void> {
  const findWaiting = async () => (await listOfThisKnowledgeBase()).filter((entry) => entry.isUploaded);
  const recordingIds = new Set((await findWaiting()).map((entry) => entry.audioRecordingDocumentId));
  for (const id of recordingIds) {
    await navigator.locks.request(`recordingWords:${id}`, async () => {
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
        if (isBackendInReach() && !hadNoAnswer(error)) return;
        for (const entry of entries) await recordingQueue.put(entry);
        if (isBackendInReach()) finishLater(pauseMs);
        else void finishQueuedRecordings();
      }
    });
  }
}
