import { FastSession } from "#client/settings/fast_session.ts";
import { Env } from "#libs/shared/env.ts";
import { phoneScreens, recorderPlace } from "../needs.ts";
import { openRecording, recordingOf } from "./open_recording.ts";
import { finishQueuedRecordings } from "./queued_recordings.ts";
import type { QueuedRecording } from "./recording_queue.ts";

/** The recording is safe: shows it beside its notes, and brings it to the server where there is one. */
export async function routeAfterRecordingStop(files: readonly QueuedRecording[]): Promise<void> {
  FastSession.audioViewerTranscriptType.set(null);
  // The recording takes its place.
  recorderPlace().close();
  const { audioRecordingDocumentId: id, shouldAutoTranscribe } = files[0]!;
  const recording = await recordingOf(files[0]!);
  if (Env.mobile.mode.isPhone && id && shouldAutoTranscribe) {
    const { hasTranscript, openProcessingSheet } = await import("../phone/processing_screen.tsx");
    if (recording && hasTranscript(recording)) {
      await openRecording(recording);
      openProcessingSheet(id);
    } else phoneScreens().showProcessing?.(id);
  } else await openRecording(recording);
  await finishQueuedRecordings();
}
