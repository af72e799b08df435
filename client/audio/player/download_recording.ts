/*
 * Saves a recording's files for the user: when every file has a start time and is a WebM, they are
 * joined into one, otherwise they are saved one after another. On both paths a file is read by
 * waiting until it is within reach and then opening it from the store. A failure while reading,
 * joining or saving is logged with the id of the recording and told in a toast.
 */
import { saveExportBlob } from "#client/model/files/save_export.ts";
import { isFileWithinReach } from "#client/model/files/stored_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { logRecordingEvent, reportAudioError } from "../audio_log.ts";
import { urlOfAudioFile } from "../recording/recorded_files.ts";
import { JoinedWebm } from "../recording/recorded_webm.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { openStoredSound } from "../recording/sound_file.ts";

/**
 * Shared by the progress messages and the error, and the handle by which `joinFiles` takes the
 * progress away.
 */
const TOAST = "audio-download";

/** Saves the sound where the user wants it: what was recorded here as one file, what was brought in as it came. */
export async function downloadAudioRecording(recording: ZibObject): Promise<void> {
  const files = recordedFilesOf(recording);
  const names = files.map(({ name }) => name);
  const title = recording.getKeyAsString() || translate("Recording");
  logRecordingEvent("download", { files: names.length });
  try {
    // Sound that was brought in has no start, and may be a film of the same kind of file.
    if (files.every(({ name, startTime }) => startTime !== undefined && name.endsWith(".webm"))) {
      await saveExportBlob(await joinFiles(recording, names), `${title}.webm`);
      return;
    }
    for (const [index, name] of names.entries()) {
      // A lone file keeps the bare title. Of several, the second becomes "Title 2.mp3", with the
      // ending taken from its stored name, or no ending if that has none.
      const number = names.length > 1 ? ` ${index + 1}` : "";
      const file = await readSound(name, recording);
      // A falsy answer from saving ends the loop, so the files after it are not even read.
      if (!(await saveExportBlob(file, `${title}${number}${/\.[^.]+$/.exec(name)?.[0] ?? ""}`))) return;
    }
  } catch (error) {
    reportAudioError("audio-download", error, { recordingDocumentId: recording._id });
    const reason = messageOf(error);
    toast.error(translate("The recording could not be saved: {{reason}}", { reason }), { id: TOAST });
  }
}

async function joinFiles(recording: ZibObject, names: readonly string[]): Promise<Blob> {
  const whole = new JoinedWebm();
  for (const [index, name] of names.entries()) {
    if (names.length > 1) {
      const place = { current: index + 1, total: names.length };
      toast.info(translate("Segment {{current, number}}/{{total, number}}", place), { id: TOAST });
    }
    const file = await readSound(name, recording);
    whole.add(new Uint8Array(await file.arrayBuffer()));
  }
  // Reached only when all segments were added. After a failure the error toast uses the same id
  // instead.
  toast.dismiss(TOAST);
  return whole.finish();
}

async function readSound(audioFileName: string, { owner }: ZibObject): Promise<Blob> {
  const url = urlOfAudioFile(audioFileName);
  // It may have been recorded on another device.
  await isFileWithinReach(url, owner);
  return (await openStoredSound(url, owner)).blob();
}
