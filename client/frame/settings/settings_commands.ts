/*
 * Turns the settings into slash commands for the omnibar, at two depths: panes, which are known at
 * once, and single rows, which must be loaded first. Both kinds lead to the settings popup.
 */
import type { SlashCommand } from "#client/editor/commands/slash_command.ts";
import { translate } from "#client/runtime/translate.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { loadSettings, settingsPanes } from "./settings_panes.ts";

/** One for each pane. They are offered without loading any rows. */
export function paneCommands(): SlashCommand[] {
  // The id is built from the pane's key and not from its translated name, so it is the same in
  // every language.
  return settingsPanes().map(({ icon, key, keywords = "", name }) => ({
    ...settingsCommand(`Settings ${key}`, name, keywords),
    icon,
    action: () => settingsPage().open(key),
  }));
}

/** One for each row, which is then the only one on the page. */
export async function rowCommands(): Promise<SlashCommand[]> {
  const panes = settingsPanes(await loadSettings());
  return panes.flatMap(({ groups, icon, key }) =>
    groups.flatMap((group) =>
      group.options.map(({ description, keywords = "", title }) => ({
        ...settingsCommand(`Settings ${key} ${group.key} ${title}`, title, keywords),
        description,
        icon,
        // Passes the group and the row's title along with the pane, to narrow the page to this
        // row.
        action: () => settingsPage().open(key, { group: group.key }, title),
      })),
    ),
  );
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
