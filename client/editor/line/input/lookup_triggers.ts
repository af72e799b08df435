import { editingSettings } from "#client/settings/editing_settings.ts";
import type { LookupTriggers } from "./opening_signs.ts";

const { doubleSlashCommandTrigger, swapRefAndTag, useBracketForCloze } = editingSettings;

/** The characters that open menus when they are typed twice, as the user has chosen them. */
export function readTriggers(): LookupTriggers {
  return {
    reference: referenceTriggerChar(),
    tag: tagTriggerChar(),
    doubleSlash: doubleSlashCommandTrigger.getNonReactive(),
  };
}

function referenceTriggerChar(): string {
  if (useBracketForCloze.getNonReactive()) return "@";
  return swapRefAndTag.getNonReactive() ? "#" : "[";
}

function tagTriggerChar(): string {
  return swapRefAndTag.getNonReactive() ? "[" : "#";
}
