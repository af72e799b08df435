import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Env } from "#libs/shared/env.ts";
import { sourceReaders } from "../needs.ts";
import type { QueuedRecording } from "./recording_queue.ts";

/** The document that has the file. Nothing for sound that went into a line. */
export const recordingOf = async ({
  audioRecordingDocumentId: id,
  knowledgeBaseId,
}: QueuedRecording): Promise<ZibObject | undefined> =>
  id ? getZibCollection(knowledgeBaseId).findOneAsync(id) : undefined;

const { AIPracticeExam, Deck } = BuiltInPowerupCode;

/** The document with the notes on it. A quiz on it shows its questions and no lines, and so does an exam, which stays as an empty deck. */
export async function notesOf(recording: ZibObject): Promise<ZibObject | undefined> {
  const isOnlyAsked = (document: ZibObject) =>
    document.hasPowerup(AIPracticeExam) ||
    document.isExamCollectionOfDocuments() ||
    (document.hasPowerup(Deck) && document.childrenZibNumberIds().length === 0);
  return (await recording.documentsThisIsASourceOfAsync()).find((document) => !isOnlyAsked(document));
}

/** Beside the notes that were taken during it. */
export async function openRecording(recording: ZibObject | undefined): Promise<void> {
  if (!recording) return;
  // A phone has no room for both.
  if (Env.mobile.mode.isPhone) return recording.zoomIntoZib();
  const options = { fromDocumentSourcePill: await notesOf(recording) };
  await sourceReaders().openPDFOrWebOrAudioReader(recording, undefined, options);
}
