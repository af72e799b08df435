import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Env } from "#libs/shared/env.ts";
import { readTriggers } from "./lookup_triggers.ts";

export interface TypedSign {
  /** As they are typed, with what the user has chosen. */
  signs: string;
  /** Of what they open or make. */
  name: string;
  /** The command that does the same. */
  commandId?: string;
}

/** What can be typed in place of a command, for the lists from which people learn it. */
export function getTypedSigns(): TypedSign[] {
  const { reference, tag } = readTriggers();
  const cloze = editingSettings.useBracketForCloze.getNonReactive() && tag !== "[" ? "[[" : "{{";
  const ofCards = [
    { signs: ">>", name: translate("Basic Flashcard"), commandId: "basicCard" },
    { signs: "<<", name: translate("Backward Flashcard") },
    { signs: "<>", name: translate("Flashcard in Both Directions") },
    { signs: "::", name: translate("Concept Card") },
    { signs: ";;", name: translate("Descriptor Card") },
    { signs: cloze, name: translate("Cloze"), commandId: "cloze" },
  ];
  return [
    { signs: commandSigns(), name: translate("Commands") },
    ...(editingSettings.enableFlashcardFeatures.getNonReactive() ? ofCards : []),
    { signs: reference.repeat(2), name: translate("Reference"), commandId: "reference" },
    { signs: tag.repeat(2), name: translate("Tag"), commandId: "addTag" },
    { signs: "((", name: translate("Portal"), commandId: "portal" },
    { signs: "$$", name: translate("Math"), commandId: "latex" },
    { signs: "!!", name: translate("Date"), commandId: "date" },
    { signs: "%%", name: translate("Emoji"), commandId: "emoji" },
  ];
}

/** The few signs that lead to all others. */
export function emptyLineHint(): string {
  // The bar above the keyboard has them there, and the line no room.
  if (Env.mobile.mode.isPhone) return translate("Write here");
  const signs = { commands: commandSigns(), reference: readTriggers().reference.repeat(2) };
  return editingSettings.enableFlashcardFeatures.getNonReactive()
    ? translate("Type {{commands}} for commands, >> for a flashcard, {{reference}} for a reference", signs)
    : translate("Type {{commands}} for commands, {{reference}} for a reference", signs);
}

function commandSigns(): string {
  return readTriggers().doubleSlash ? "//" : "/";
}
