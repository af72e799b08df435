import { Tracker } from "#client/runtime/tracker.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import type { LookupTriggers } from "./inline_lookup.ts";

/** The characters that open menus when they are typed twice, as the user has chosen them. */
export function readTriggers(): LookupTriggers {
  const { doubleSlashCommandTrigger, swapRefAndTag, useBracketForCloze } = editingSettings;
  return Tracker.nonreactive(() => {
    const [isSwapped, isForCloze] = [swapRefAndTag.get(), useBracketForCloze.get()];
    return {
      reference: isForCloze ? "@" : isSwapped ? "#" : "[",
      tag: isSwapped ? "[" : "#",
      doubleSlash: doubleSlashCommandTrigger.get(),
    };
  });
}
