/*
 * Decides whether a recording is known to hold no speech, and offers to delete it if so. The
 * answer is worked out from the processing state and the recording as they are now, so
 * `askToDeleteSilent` checks it again before it asks.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceReaders } from "../needs.ts";
import { recordedFilesOf } from "../recording/recording_document.ts";
import { processingStateOf } from "../transcripts/processing.ts";

const { HasTranscript } = PowerupSlotCodes.AudioRecording;

/** Reactive. A server may have listened to some of the files only, and the others hold the lecture. */
export function isKnownAsSilent(recording: ZibObject): boolean {
  // Looked up afresh, since the object at hand may be out of date. One that is gone does not count
  // as silent.
  const current = recording.refind();
  const { failure, totalSegmentCount } = processingStateOf(recording._id);
  // If the failure was for 1 file and there are 2 by now, nobody has judged the second.
  if (!current || !failure?.isSilent || totalSegmentCount !== recordedFilesOf(current).length) return false;
  // A transcript outweighs the failure: words were found after all.
  return !current.getPowerupProperty(BuiltInPowerupCode.AudioRecording, HasTranscript);
}

export async function askToDeleteSilent(recording: ZibObject): Promise<void> {
  // A notice stays until somebody reads it, and the recording may have gone on since.
  if (!Tracker.nonreactive(() => isKnownAsSilent(recording))) return;
  const isUnwanted = await confirmUser(translate("It may still hold sounds that you want to keep."), {
    title: translate("No speech detected. Delete recording?"),
    acceptButtonLabel: translate("Delete"),
    cancelButtonLabel: translate("Keep"),
    buttonKind: "danger",
  });
  if (!isUnwanted) return;
  try {
    // Looked up again because the question may have stood open for long. The reader is closed only
    // once the removal has succeeded, and a recording that is gone already is passed over.
    if (await recording.refind()?.remove(RemoveReason.NO_AUDIO_DETECTED)) sourceReaders().close?.(recording);
  } catch (error) {
    toast.error(messageOf(error) || translate("We couldn't delete the recording. Please try again."));
  }
}
