import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { AudioRecording } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.AudioRecording;

/** Undo takes back what was written, never what was heard. */
const NOT_FOR_UNDO = { pauseUndoRedo: true };

/** One file of a recording, in the order in which they play. */
export interface RecordedFile {
  name: string;
  /** Milliseconds since the epoch. Nothing for sound that was brought in. */
  startTime: number | undefined;
  /** Nothing until it is known. */
  seconds: number | undefined;
}

/** Reactive. */
export function recordedFilesOf(recording: ZibObject): RecordedFile[] {
  const names = listOf(recording, slots.AudioFileNames);
  const startTimes = listOf(recording, slots.AudioFileStartTimes);
  const durations = recording.getPowerupPropertyJSON(AudioRecording, slots.AudioFileDurations) ?? {};
  return names
    .map((name, index) => ({ name, startTime: startTimes[index] ?? undefined, seconds: durations[name] }))
    .filter(({ name }) => typeof name === "string");
}

/** A file that is listed already stays where it is: after a crash nobody knows how far the listing came. */
export async function appendAudioFileToRecordingDocument(
  recording: ZibObject,
  audioFileName: string,
  startTime: number | undefined,
  { languageCode, hasTranscript }: { languageCode?: string; hasTranscript?: boolean } = {},
): Promise<void> {
  await writeGuarantee("recording_controller.appendAudioFileToRecordingDocument", NOT_FOR_UNDO, async () => {
    const names = listOf(recording, slots.AudioFileNames);
    if (!names.includes(audioFileName)) {
      // Files that were brought in have no start times. Each time has to stand at the place of its file.
      const startTimes = names.map((_, index) => listOf(recording, slots.AudioFileStartTimes)[index] ?? null);
      await writeList(recording, slots.AudioFileNames, [...names, audioFileName]);
      await writeList(recording, slots.AudioFileStartTimes, [...startTimes, startTime ?? null]);
    }
    // The other files are in the language that is known already.
    if (languageCode) {
      await recording.setPowerupPropertyAsEnum(AudioRecording, slots.TranscriptionLanguageCode, languageCode);
    }
    if (hasTranscript) await recording.setPowerupPropertyAsEnum(AudioRecording, slots.HasTranscript, "true");
  });
}

export async function writeDuration(recording: ZibObject, audioFileName: string, seconds: number): Promise<void> {
  await writeGuarantee("recording_controller.writeDuration", NOT_FOR_UNDO, async () => {
    const before = recording.getPowerupPropertyJSON(AudioRecording, slots.AudioFileDurations) ?? {};
    const durations = JSON.stringify({ ...before, [audioFileName]: seconds });
    await recording.setPowerupPropertyAsEnum(AudioRecording, slots.AudioFileDurations, durations);
  });
}

/** Takes a file off the list. Nothing else moves, also when it is not there. */
export async function scrubAudioFileFromRecordingDocument(recording: ZibObject, audioFileName: string): Promise<void> {
  await writeGuarantee("recording_controller.scrubAudioFileFromRecordingDocument", NOT_FOR_UNDO, async () => {
    const names = listOf(recording, slots.AudioFileNames);
    const isKept = (_: unknown, index: number) => names[index] !== audioFileName;
    const left = names.filter(isKept);
    if (left.length === names.length) return;
    const startTimes = listOf(recording, slots.AudioFileStartTimes).filter(isKept);
    await writeList(recording, slots.AudioFileStartTimes, startTimes);
    await writeList(recording, slots.AudioFileNames, left);
  });
}

/** Unless somebody has written into it. Like its making, this is no step for undo. */
export async function removeIfWithoutSound(recording: ZibObject): Promise<void> {
  const isOfUse = listOf(recording, slots.AudioFileNames).length > 0 || recording.anyChildrenThatAreVisibleInEditor();
  if (isOfUse) return;
  await writeGuarantee("removeIfWithoutSound", NOT_FOR_UNDO, () => recording.remove(RemoveReason.NO_AUDIO_DETECTED));
}

/** A title that lasts where nobody finds a better one. */
export function titleOfRecording(startTime: number): string {
  const date = new Intl.DateTimeFormat(getInterfaceLocale(), {
    day: "numeric",
    month: "long",
    hour: "numeric",
    minute: "2-digit",
  }).format(startTime);
  return translate("Recording, {{date}}", { date });
}

function listOf(recording: ZibObject, slot: string): any[] {
  const stored = recording.getPowerupPropertyJSON(AudioRecording, slot);
  return Array.isArray(stored) ? stored : [];
}

const writeList = (recording: ZibObject, slot: string, list: unknown[]) =>
  recording.setPowerupPropertyAsEnum(AudioRecording, slot, JSON.stringify(list));
