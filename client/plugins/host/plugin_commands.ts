import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { addDefaultKeys } from "#client/editor/keys/default_keys.ts";
import { fixedShortcutWith } from "#client/editor/keys/fixed_keys.ts";
import { normalizeCombination } from "#client/editor/keys/key_combinations.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { PuzzlePieceIcon } from "#client/ui/icons/icons.ts";
import { type ContributionKinds, contributionId, contributionPoints, getPluginCommandId } from "./contributions.ts";

/** Of one plugin, while the window is open. */
const MOST_EVER = 1000;

/** Keys that write text, copy or take back stay what they are in every program. */
export function canBePluginKey(keys: string): boolean {
  const combination = normalizeCombination(keys);
  const isPlain = !/(^|\+)(mod|ctrl|opt|meta)\+/.test(combination) && !/^(shift\+)?f\d+$/.test(combination);
  return keys === "" || (!isPlain && !fixedShortcutWith(combination));
}

/**
 * Commands of plugins stand among all others, where the user can choose keys for them. One whose plugin has gone stays, unseen:
 * the keys are there when it comes back, and its name and default key are those of the newest version.
 */
export function followPluginCommands(): void {
  const newest = new Map<string, ContributionKinds["Command"]>();
  Tracker.autorun(() => {
    for (const command of contributionPoints.Command.getAll()) {
      const { keyboardShortcut = "" } = command;
      const commandId = getPluginCommandId(command.pluginId, command.id);
      const before = newest.get(commandId);
      // Those of a page that loads again and again, with others each time, would never end.
      if (!before && [...newest.values()].filter(({ pluginId }) => pluginId === command.pluginId).length >= MOST_EVER)
        continue;
      newest.set(commandId, command);
      if (!before) addPluginCommand(commandId, () => newest.get(commandId)!);
      else if ((before.keyboardShortcut ?? "") !== keyboardShortcut)
        addDefaultKeys(`command:${commandId}`, keyboardShortcut);
    }
  }, "pluginCommands");
}

function addPluginCommand(commandId: string, newest: () => ContributionKinds["Command"]): void {
  const { keyboardShortcut, pluginId } = newest();
  const find = () => Tracker.nonreactive(() => contributionPoints.Command.getById(contributionId(newest())));
  addCommands({
    [commandId]: {
      row: {
        get name() {
          return newest().name;
        },
        get quickCode() {
          return newest().quickCode ?? "";
        },
        category: "Plugins",
        when: "always",
        keywords: pluginId,
        icon: PuzzlePieceIcon,
      },
      key: keyboardShortcut,
      action: {
        isOffered: () => find() !== undefined,
        run: () => {
          const running = find();
          if (running) inBackground(running.action());
        },
      },
    },
  });
}
