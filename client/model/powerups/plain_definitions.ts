/*
 * Builds a fresh list of definitions for a fixed set of built-in powerups, joining the options and
 * the translated name recorded for each code with an empty set of slots.
 */
import { BuiltInPowerupCode, builtInPowerupNames, builtInPowerupOptions } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import type { PowerupDefinition } from "./registry.ts";

const {
  AIGeneratedFlashcardSection,
  AIGeneratedNotesSection,
  AIGeneratedSource,
  DisableCards,
  DrawingItems,
  InteractiveLearnSectionLesson,
  LearnPDFContent,
  QuickAdd,
  SavedDocuments,
  TextToSpeech,
} = BuiltInPowerupCode;

/** Powerups without slots, by which features find what they have made. */
const codes: readonly BuiltInPowerupCode[] = [
  TextToSpeech,
  QuickAdd,
  AIGeneratedSource,
  DisableCards,
  DrawingItems,
  InteractiveLearnSectionLesson,
  LearnPDFContent,
  SavedDocuments,
  AIGeneratedNotesSection,
  AIGeneratedFlashcardSection,
];
const madeByFeatures: readonly string[] = [DrawingItems, InteractiveLearnSectionLesson, LearnPDFContent];

/** Made anew for each registration, which can follow a change of the language. */
export function plainDefinitions(): PowerupDefinition[] {
  // The spread of the recorded options comes first, so the fields after it win over an option of
  // the same name. A condition that is false spreads to nothing: DrawingItems gets
  // `makeInstancesReadOnly`, while for QuickAdd this function adds neither of the two conditional
  // fields.
  return codes.map((code) => ({
    ...builtInPowerupOptions.get(code),
    POWERUP_CODE: code,
    POWERUP_NAME: translate(builtInPowerupNames.get(code)!),
    POWERUP_SLOTS: {},
    canBeQueriedInSearchPortals: false,
    ...(madeByFeatures.includes(code) && { makeInstancesReadOnly: true }),
    ...(code === SavedDocuments && { renderExplanation: () => null }),
  }));
}
