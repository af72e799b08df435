/*
 * Chooses the toast that ends the processing of a recording: success, silence or failure, each
 * with a button that leads on. It reads the processing state as it stands at the call, so the
 * state has to be final by then; a status that fits none of the branches shows nothing.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getCurrentAudioPlayer } from "../player/current_player.ts";
import { openRecording } from "../recording/open_recording.ts";
import { askToDeleteSilent, isKnownAsSilent } from "../viewer/silent_recording.ts";
import { processingStateOf } from "./processing.ts";

/** Whoever has turned to something else hears of it. Who sees the recording sees its words come. */
export function tellOfProcessedRecording(recording: ZibObject): void {
  const { presentation, status } = Tracker.nonreactive(() => processingStateOf(recording._id));
  if (presentation === "screen" || getCurrentAudioPlayer()?.zibObjectDidInitFrom?._id === recording._id) return;
  const options = { id: `recording-ready-${recording._id}`, autoClose: false } as const;
  const run = () => void openRecording(recording);
  if (status === "success") {
    toast.success(translate("Your recording is ready!"), {
      ...options,
      action: { label: translate("View Transcript"), run },
    });
  } else if (Tracker.nonreactive(() => isKnownAsSilent(recording))) {
    // Asked before the failure branch, because silence is stored through failProcessing too and
    // would otherwise be shown as an error, without the offer to delete.
    toast.info(translate("Nobody speaks in this recording."), {
      ...options,
      action: { label: translate("Delete…"), run: () => void askToDeleteSilent(recording) },
    });
  } else if (status === "failure") {
    toast.error(translate("Recording processing failed"), {
      ...options,
      action: { label: translate("Open recording"), run },
    });
  }
}
