import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { Env } from "#libs/shared/env.ts";
import { recorderPlace, sourceReaders } from "../needs.ts";
import { finishQueuedRecordings, recordingOf } from "./queued_recordings.ts";
import type { QueuedRecording } from "./recording_queue.ts";

/** The recording is safe: shows it beside its notes, and brings it to the server where there is one. */
export async function routeAfterRecordingStop(files: readonly QueuedRecording[]): Promise<void> {
  FastSession.audioViewerTranscriptType.set(null);
  // The recording takes its place.
  recorderPlace().close();
  await openRecording(files[0]!);
  await finishQueuedRecordings();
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
