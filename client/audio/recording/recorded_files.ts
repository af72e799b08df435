import { fileKept, LOCAL_FILE_PLACEHOLDER, removeStoredFile, wordsFileOf } from "#client/model/files/stored_files.ts";
import { type LineText, openLines } from "#client/model/lines/needs.ts";
import { findZibThisWasMergedInto } from "#client/model/merging/merge_history.ts";
import { isAudioPlaceholder } from "#client/model/payloads/inline_sounds.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { bringBackZib } from "#client/model/trash/bring_back.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import {
  appendAudioFileToRecordingDocument,
  removeIfWithoutSound,
  scrubAudioFileFromRecordingDocument,
  writeDuration,
} from "./recording_document.ts";
import { type QueuedRecording, recordingLock, recordingQueue } from "./recording_queue.ts";
import { findSoundFile, type SoundFile } from "./sound_file.ts";

export const urlOfAudioFile = (audioFileName: string) => LOCAL_FILE_PLACEHOLDER + audioFileName;

export const soundFileOf = ({ audioFileName, knowledgeBaseId }: QueuedRecording): SoundFile =>
  findSoundFile({ url: urlOfAudioFile(audioFileName), knowledgeBaseId });

interface ForgetOptions {
  /** This window records. Its document stays, whatever becomes of this file: more sound is to come. */
  isRecordingOn?: boolean;
}

/**
 * Makes a file whole and puts it where it belongs, and takes it off the queue when all of that is on the disk. How far an
 * earlier attempt came does not matter. Answers its length: without any sound the file is gone.
 */
export async function settleRecordedFile(
  entry: QueuedRecording,
  file: SoundFile,
  options?: ForgetOptions,
): Promise<number> {
  const { seconds } = await file.finish();
  if (seconds === 0) {
    await forgetRecordedFile(entry, file, options);
    return 0;
  }
  const { knowledgeBaseId } = entry;
  const placeId = placeIdOf(entry);
  // Whoever ends a recording wants to hear it, also where its line was undone meanwhile, or its document deleted.
  if (placeId && options?.isRecordingOn && !(await findPlace(entry))) await bringBackZib(placeId, knowledgeBaseId);
  if (!(await enterIntoNotes(entry, seconds))) {
    logRecordingEvent("settle.missingDocument", { ...entry });
    return seconds;
  }
  await waitUntilChangesAreStored("recording");
  if (backendBaseUrl && entry.shouldAutoTranscribe) {
    await recordingQueue.put({ ...entry, uploadReady: true });
  } else {
    await recordingQueue.remove(entry.audioFileName);
    // The other devices of an account get it as they get all files.
    fileKept.dispatchEvent({ url: urlOfAudioFile(entry.audioFileName), knowledgeBaseId });
  }
  return seconds;
}

/** Removes the sound for good. Only what a line shows already leaves the line alone: whoever undoes that wants to hear it. */
export async function forgetRecordedFile(
  entry: QueuedRecording,
  file: SoundFile,
  { isRecordingOn = false }: ForgetOptions = {},
): Promise<void> {
  const { audioFileName, audioRecordingDocumentId, knowledgeBaseId } = entry;
  if (entry.zibToStoreInlineAudioInAfterUpload && (await takeOutOfLine(entry))) {
    return recordingQueue.remove(audioFileName);
  }
  const recording =
    audioRecordingDocumentId && (await getZibCollection(knowledgeBaseId).findOneAsync(audioRecordingDocumentId));
  if (recording) {
    await scrubAudioFileFromRecordingDocument(recording, audioFileName);
    if (!isRecordingOn) await removeIfWithoutSound(recording);
  }
  await file.remove();
  await removeStoredFile(LOCAL_FILE_PLACEHOLDER + wordsFileOf(audioFileName), knowledgeBaseId);
  await recordingQueue.remove(audioFileName);
}

/** What a page that ended too early has left in this knowledge base. Answers what could be saved, the latest last. */
export async function recoverRecordings(): Promise<QueuedRecording[]> {
  // The files of a window that records are no leftovers.
  if ((await findLeft()).length === 0 || (await recordingLock.anyTabHoldingLock())) return [];
  return recordingLock.withLock(async () => {
    const recovered: QueuedRecording[] = [];
    for (const entry of await findLeft()) {
      try {
        const seconds = await settleRecordedFile(entry, soundFileOf(entry));
        logRecordingEvent("recovered", { audioFileName: entry.audioFileName, seconds });
        // One whose document is in the trash waits until that comes back, and there is nothing to tell of it.
        if (seconds > 0 && (await findPlace(entry))) recovered.push(entry);
      } catch (error) {
        // It stays on the queue for the next start.
        reportAudioError("recovery", error, { audioFileName: entry.audioFileName });
      }
    }
    return recovered;
  });
}

async function findLeft(): Promise<QueuedRecording[]> {
  const isLeft = (entry: QueuedRecording) => !entry.uploadReady && entry.knowledgeBaseId === currentKnowledgeBaseId();
  return (await recordingQueue.list()).filter(isLeft);
}

const placeIdOf = ({ zibToStoreInlineAudioInAfterUpload, audioRecordingDocumentId }: QueuedRecording) =>
  zibToStoreInlineAudioInAfterUpload ?? audioRecordingDocumentId;

/** The line or the document that gets the sound, or what it was joined with meanwhile. */
async function findPlace(entry: QueuedRecording): Promise<ZibObject | undefined> {
  const id = placeIdOf(entry);
  if (!id) return undefined;
  const { knowledgeBaseId } = entry;
  const zibs = getZibCollection(knowledgeBaseId);
  return (await zibs.findOneAsync(id)) ?? zibs.findOneAsync(await findZibThisWasMergedInto(id, knowledgeBaseId));
}

/** Answers whether it was there. Else only a place was kept for it. */
async function takeOutOfLine(entry: QueuedRecording): Promise<boolean> {
  const url = urlOfAudioFile(entry.audioFileName);
  const line = await findPlace(entry);
  if (!line) return false;
  const without =
    (isSound: (item: RichText[number]) => boolean) =>
    ({ key, value }: LineText): LineText => {
      const strip = (text: RichText) => text.filter((item) => !isSound(item));
      return { key: strip(key), ...(value && { value: strip(value) }) };
    };
  const wasShown = isShownBy(line, url);
  if (wasShown) {
    await openLines().rewrite(
      line,
      without((item) => RichTextStore.isRichTextAudioItem(item) && item.url === url),
    );
  } else await openLines().complete(line, without(isAudioPlaceholder));
  return wasShown;
}

const isShownBy = ({ key, value }: ZibObject, url: string) => JSON.stringify([key, value]).includes(url);

/** Answers whether there is still a place for it. */
async function enterIntoNotes(entry: QueuedRecording, seconds: number): Promise<boolean> {
  const { audioFileName, startTime, zibToStoreInlineAudioInAfterUpload: lineId } = entry;
  const place = await findPlace(entry);
  if (!place) return false;
  if (lineId) {
    const url = urlOfAudioFile(audioFileName);
    if (!isShownBy(place, url)) await place.addOrReplaceInlineAudio(url);
    return true;
  }
  await appendAudioFileToRecordingDocument(place, audioFileName, startTime);
  await writeDuration(place, audioFileName, seconds);
  return true;
}
