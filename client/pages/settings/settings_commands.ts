/*
 * Turns the settings into commands for the omnibar. It waits until all sources have loaded,
 * flattens the resulting panes into pane commands and row commands, and gives both kinds their
 * common fields through one helper. Running a command opens the settings page at its pane.
 */
import type { SlashCommand } from "#client/editor/commands/slash_command.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { loadSettings, settingsPanes } from "./settings_panes.ts";

/** One for each pane, and one for each row, which then stands alone on the page. */
export async function settingsCommands(): Promise<SlashCommand[]> {
  const loaded = await loadSettings();
  // The panes are read without tracking, so the result is a snapshot and a caller's computation
  // does not rerun when a pane changes.
  const panes = Tracker.nonreactive(() => settingsPanes(loaded));
  const ofPanes = panes.map(({ icon, key, keywords = "", name }) => ({
    ...settingsCommand(`Settings ${key}`, name, keywords),
    icon,
    action: () => settingsPage().open(key),
  }));
  const ofRows = panes.flatMap(({ groups, icon, key }) =>
    groups.flatMap((group) =>
      group.options.map(({ description, keywords = "", title }) => ({
        ...settingsCommand(`Settings ${key} ${group.key} ${title}`, title, keywords),
        description,
        icon,
        // The title goes in as the search text, while the key decides which pane is open once the
        // search is cleared.
        action: () => settingsPage().open(key, undefined, title),
      })),
    ),
  );
  return [...ofPanes, ...ofRows];
}

function settingsCommand(id: string, name: string, keywords: string): Omit<SlashCommand, "action"> {
  return {
    id,
    name: translate("Settings: {{name}}", { name }),
    category: "Navigate",
    quickCode: "",
    keywords: `${translate("settings preferences options")} ${keywords}`,
    isOmnibarOnly: true,
  };
}
