import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { PuzzlePieceIcon } from "#client/ui/icons/icons.ts";
import { contributionId, contributionPoints, getPluginCommandId } from "./contributions.ts";

/**
 * Commands of plugins stand among all others, where the user can choose keys for them. One whose plugin has gone stays, unseen:
 * the keys are there when it comes back.
 */
export function followPluginCommands(): void {
  const added = new Set<string>();
  Tracker.autorun(() => {
    for (const command of contributionPoints.Command.getAll()) {
      const { id, keyboardShortcut, name, pluginId, quickCode = "" } = command;
      const commandId = getPluginCommandId(pluginId, id);
      if (added.has(commandId)) continue;
      added.add(commandId);
      const find = () => contributionPoints.Command.getById(contributionId({ pluginId, id }));
      addCommands({
        [commandId]: {
          row: { name, category: "Plugins", quickCode, when: "always", keywords: pluginId, icon: PuzzlePieceIcon },
          key: keyboardShortcut,
          action: {
            isOffered: () => Tracker.nonreactive(find) !== undefined,
            run: () => {
              const running = Tracker.nonreactive(find);
              if (running) inBackground(running.action());
            },
          },
        },
      });
    }
  }, "pluginCommands");
}
