import { takesNoNotes } from "#client/model/documents/sources.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Env } from "#libs/shared/env.ts";
import { sourceReaders } from "../needs.ts";
import type { QueuedRecording } from "./recording_queue.ts";

/** The document that has the file. Nothing for sound that went into a line. */
export const recordingOf = async ({
  audioRecordingDocumentId: id,
  knowledgeBaseId,
}: QueuedRecording): Promise<ZibObject | undefined> =>
  id ? getZibCollection(knowledgeBaseId).findOneAsync(id) : undefined;

/** The document with the notes on it. */
export const notesOf = async (recording: ZibObject): Promise<ZibObject | undefined> =>
  (await recording.documentsThisIsASourceOfAsync()).find((document) => !takesNoNotes(document));

/** Beside the notes that were taken during it. */
export async function openRecording(recording: ZibObject | undefined): Promise<void> {
  if (!recording) return;
  // A phone has no room for both.
  if (Env.mobile.mode.isPhone) return recording.zoomIntoZib();
  const options = { fromDocumentSourcePill: await notesOf(recording) };
  await sourceReaders().openPDFOrWebOrAudioReader(recording, undefined, options);
}
