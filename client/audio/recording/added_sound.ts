/*
 * Turns a sound file into a recording document: the file is measured first, then stored, then
 * attached to a new object together with its length.
 */
import { nameOfStoredFile, saveFile } from "#client/model/files/stored_files.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { measure } from "../player/audio_player.ts";
import { appendAudioFileToRecordingDocument, writeDuration } from "./recording_document.ts";

/** A recording that was made elsewhere. Nothing is kept of a file that cannot be played. */
export async function addSoundFile(file: File, knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject> {
  const seconds = await secondsOf(file);
  if (seconds === 0) throw new Error(translate("“{{name}}” cannot be played.", { name: file.name }));
  // The greedy first group splits at the last dot: “talk.part1.MP3” gives the title “talk.part1”
  // and, once lowercased, the ending “mp3”. Without a match the whole name is the title and the
  // ending stays undefined.
  const { 1: title = file.name, 2: ending } = /^(.+)\.(\w+)$/.exec(file.name) ?? [];
  const url = await saveFile(file, ending?.toLowerCase(), knowledgeBaseId);
  return writeGuarantee("addSoundFile", async () => {
    const recording = await createZib(knowledgeBaseId, { [ZibFieldKeys.KEY]: [title] });
    await recording.setIsDocument(true);
    await appendAudioFileToRecordingDocument(recording, nameOfStoredFile(url)!, undefined);
    await writeDuration(recording, nameOfStoredFile(url)!, seconds);
    return recording;
  });
}

async function secondsOf(file: File): Promise<number> {
  const address = URL.createObjectURL(file);
  try {
    return await measure(address);
  } finally {
    // Runs also when measuring fails, since the browser keeps hold of the file until the address
    // is revoked.
    URL.revokeObjectURL(address);
  }
}
