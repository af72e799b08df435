/*
 * Maps shortcut actions to what they run and when they are offered. An action either borrows a
 * listed command through `sameAs` or brings its own `run`, which a wrapper limits to a caret in
 * the text or to a document with cards.
 */
import type { ShortcutActionId } from "../keys/default_keys.ts";
import { readTriggers } from "../line/input/lookup_triggers.ts";
import type { CommandAction } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";
import type { CommandId } from "./command_table.ts";
import { atCaret, cards } from "./conditions.ts";
import { usableAction } from "./slash_command_controller.ts";
import { openLookup, textActions } from "./text_actions.ts";

/** What keys can do without a command of that name: it has signs of its own in the text, or a button. */
export const unlistedActions: { readonly [Action in ShortcutActionId]?: CommandAction } = {
  AddLineBreak: atCaretOnly({ run: ({ line }) => line!.commands.insertText("\n") }),
  ClozeText: atCaretOnly(textActions.cloze!),
  InsertPortal: sameAs("portal"),
  InsertTag: atCaretOnly({
    ...openLookup(() => readTriggers().tag.repeat(2)),
    // Stands behind the spread so that it wins over a condition of the lookup's own. `atCaretOnly`
    // then adds the caret to it.
    isOffered: ({ place }) => place?.note !== undefined,
  }),
  MoveToParent: sameAs("moveBullet"),
  PracticeWithSRS: practise(({ document }) => document!.practiceWithSRS()),
  PracticeAll: practise(({ document }) => document!.practiceAll()),
  PracticeInOrder: practise(({ document }) => document!.practiceAllInOrder()),
};

function sameAs(command: CommandId): CommandAction {
  return {
    // Looked up anew at each press, since whether the command is usable depends on the lookup. If
    // it is not, nothing runs.
    run: (lookup) => usableAction(command, lookup)?.run(lookup),
    isOffered: (lookup) => usableAction(command, lookup) !== undefined,
  };
}

function atCaretOnly(action: CommandAction): CommandAction {
  // An action without a condition gives undefined here, which counts as offered. Only an explicit
  // false refuses.
  return { ...action, isOffered: (lookup) => atCaret(lookup) && action.isOffered?.(lookup) !== false };
}

function practise(run: (lookup: CommandLookup) => void): CommandAction {
  return { run, isOffered: (lookup) => lookup.document !== undefined && cards(lookup) };
}
