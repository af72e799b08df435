import {
  getIndexedDBKeysWithPrefix,
  getIndexedDBKeyValue,
  removeIndexedDBKeyValue,
  setIndexedDBKeyValue,
} from "#client/storage/local_store/device_key_value_store.ts";
import { SharedLock } from "#client/storage/locks/shared_lock.ts";

/** One recorded file that is not done with: being recorded, left behind by a page that ended, or still to be uploaded. */
export interface QueuedRecording {
  /** As `AudioFileNames` of the recording lists it. */
  audioFileName: string;
  knowledgeBaseId: string;
  /** When its sound begins, in milliseconds since the epoch. */
  startTime: number;
  /** Nothing for sound that goes into a line. */
  audioRecordingDocumentId?: string;
  userNotesDocumentId?: string;
  zibToStoreInlineAudioInAfterUpload?: string;
  /** The file is whole. */
  uploadReady?: boolean;
  /** The server has it. It waits for being written down. */
  isUploaded?: boolean;
  /** The user wants to read what was said. */
  shouldAutoTranscribe?: boolean;
}

const PREFIX = "recordingQueue.";
const keyOf = (audioFileName: string) => PREFIX + audioFileName;

/** On this device, for all knowledge bases. It outlives the page. */
export const recordingQueue = {
  put: (entry: QueuedRecording): Promise<void> => setIndexedDBKeyValue(keyOf(entry.audioFileName), entry),
  remove: (audioFileName: string): Promise<void> => removeIndexedDBKeyValue(keyOf(audioFileName)),

  get: (audioFileName: string): Promise<QueuedRecording | null> => getIndexedDBKeyValue(keyOf(audioFileName)),

  /** Its words are there. */
  async dropTranscription(audioFileName: string): Promise<void> {
    const entry = await recordingQueue.get(audioFileName);
    if (entry?.isUploaded) await recordingQueue.remove(audioFileName);
    else if (entry) await recordingQueue.put({ ...entry, shouldAutoTranscribe: false });
  },

  /** In the order in which they were recorded. */
  async list(): Promise<QueuedRecording[]> {
    const keys = await getIndexedDBKeysWithPrefix(PREFIX);
    const entries = await Promise.all(keys.map((key) => getIndexedDBKeyValue<QueuedRecording>(key)));
    return entries.filter((entry) => entry !== null).sort((a, b) => a.startTime - b.startTime);
  },
};

/** A minimised window has its timers once a minute, and records on. */
const SILENT_AFTER_MS = 300_000;

/** The window that records holds it, from before the queue knows of its file. All others leave unfinished files alone then. */
export const recordingLock = new SharedLock("lecture_recording_lock", SILENT_AFTER_MS, {
  dontRefreshOnSteal: true,
  dontAllowSteal: true,
  dontShowWarnings: true,
});

const UNDER_WAY = "recordingUnderWay";

/**
 * The document of the recording that this window makes. It survives a reload of the page and no other end of it, so that the next
 * page can offer to record on.
 */
export const recordingUnderWay = {
  set(recordingId: string | undefined): void {
    if (recordingId) sessionStorage.setItem(UNDER_WAY, recordingId);
    else sessionStorage.removeItem(UNDER_WAY);
  },
  get: (): string | undefined => sessionStorage.getItem(UNDER_WAY) ?? undefined,
};
