import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { speechSettings } from "./speech_settings.ts";

const { TextToSpeech } = BuiltInPowerupCode;

/** Whether the user wants this note read aloud, with its document, its column, or all notes. Reactive. */
export function isTextToSpeechEnabledFor(zib: ZibObject | undefined): boolean {
  if (speechSettings.readContentAloud.get()) return true;
  if (!globalThis.speechSynthesis) return false;
  return (
    speechSettings.globalTextToSpeech.get() ||
    !!zib?.hasRecursivePowerup(TextToSpeech) ||
    zib?.getSlotThisRepresents()?.[ZibFieldKeys.ENABLE_TEXT_TO_SPEECH_FOR_COLUMN] === true ||
    !!zib?.ancestorThatIsADocument()?.hasRecursivePowerup(TextToSpeech)
  );
}
