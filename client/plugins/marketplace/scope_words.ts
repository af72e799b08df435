import { builtInPowerupNames } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ScopeDescriptor } from "../host/scope_descriptor.ts";

/** What the plugin asks for, in the words of whoever decides. `nameOf` tells how a note is called. */
export function scopeInWords(scope: ScopeDescriptor, nameOf: (id: string) => string): string {
  const notes = notesOf(scope, nameOf);
  return scope.level === "write"
    ? translate("Read and change {{notes}}", { notes })
    : translate("Read {{notes}}", { notes });
}

function notesOf(scope: ScopeDescriptor, nameOf: (id: string) => string): string {
  switch (scope.type) {
    case "All":
      return translate("all your notes");
    case "DescendantsOfId":
      return translate("the notes in “{{name}}”", { name: nameOf(scope.zibId) });
    case "DescendantsOfName":
      return translate("the notes in “{{name}}”", { name: scope.zibName });
    case "Powerup": {
      // Below that of daily notes stands the whole diary.
      const builtIn = builtInPowerupNames.get(scope.powerupCode);
      if (builtIn) return translate("the notes in “{{name}}”", { name: translate(builtIn) });
      return translate("the notes tagged “{{name}}”", { name: scope.powerupCode });
    }
    case "FocusedSubtree":
      return translate("the note you are in, and all below it");
    case "KnowledgeBaseInfo":
      return translate("the name of your knowledge base");
  }
}
