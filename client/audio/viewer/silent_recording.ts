import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceReaders } from "../needs.ts";

const { HasTranscript } = PowerupSlotCodes.AudioRecording;

/** A server has listened and nobody speaks. Of a longer recording that may be its last stretch only. */
export async function askToDeleteIfSilent(recording: ZibObject): Promise<void> {
  if (recording.refind()?.getPowerupProperty(BuiltInPowerupCode.AudioRecording, HasTranscript)) return;
  const isUnwanted = await confirmUser(translate("It may still hold sounds that you want to keep."), {
    title: translate("No speech detected. Delete recording?"),
    acceptButtonLabel: translate("Delete"),
    cancelButtonLabel: translate("Keep"),
    buttonKind: "danger",
  });
  if (!isUnwanted) return;
  try {
    if (await recording.refind()?.remove(RemoveReason.NO_AUDIO_DETECTED)) sourceReaders().close?.(recording);
  } catch (error) {
    toast.error(messageOf(error) || translate("We couldn't delete the recording. Please try again."));
  }
}
