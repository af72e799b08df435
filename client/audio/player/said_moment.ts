/*
 * Goes through the sources of the notes for a recording that was running when the note was
 * created, turns that time into a place on its timeline and plays from there. The first recording
 * that fits ends the search, and if none does, a toast says so.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { seekRecordingAndPlay } from "./current_player.ts";
import { secondsAtUnixTime } from "./timeline.ts";

/** Plays what was said when the note was written, also when nothing shows the recording. */
export async function playWhatWasSaid(note: ZibObject, notes: ZibObject): Promise<void> {
  for (const source of await notes.getSourcesAsync()) {
    if (!source.hasPowerup(BuiltInPowerupCode.AudioRecording)) continue;
    // A file of unknown length counts as 0 seconds, so it fits only a note created at the very
    // moment it starts.
    const files = recordedFilesOf(source).map((file) => ({ ...file, seconds: file.seconds ?? 0 }));
    const seconds = secondsAtUnixTime(files, note.createdAt ?? 0);
    if (seconds === undefined) continue;
    await seekRecordingAndPlay({
      audioRecordingZibId: source._id,
      knowledgeBaseId: source.owner,
      timestampMs: 1000 * seconds,
      pairedOriginZibId: notes._id,
    });
    return;
  }
  toast.info(translate("Nothing was recorded when this was written."));
}
