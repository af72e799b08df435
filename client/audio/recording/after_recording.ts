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
  if (Env.mobile.mode.isPhone && id && shouldAutoTranscribe) phoneScreens().showProcessing?.(id);
  else await openRecording(await recordingOf(files[0]!));
  await finishQueuedRecordings();
}
