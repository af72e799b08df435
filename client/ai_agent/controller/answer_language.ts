import { AiLanguages } from "#client/ai_calls/calls/ai_languages.ts";
import { FOLLOW_INPUT_LANGUAGE, getAiGenerationLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { getInterfaceLanguageCode } from "#client/runtime/translate.ts";

/**
 * In which language the tutor answers. Without a choice it is that of the interface, but for English: many who read English there write
 * in another language, which the tutor then follows.
 */
export function getLanguageIso(): string {
  const chosen = Tracker.nonreactive(getAiGenerationLanguage);
  if (chosen) return isKnown(chosen) ? chosen : FOLLOW_INPUT_LANGUAGE;
  const [ofInterface = "en"] = Tracker.nonreactive(getInterfaceLanguageCode).split("-");
  return ofInterface !== "en" && isKnown(ofInterface) ? ofInterface : FOLLOW_INPUT_LANGUAGE;
}

export const isKnown = (code: string): boolean => AiLanguages.some(({ iso }) => iso === code);
