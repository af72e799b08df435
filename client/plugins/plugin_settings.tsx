/*
 * Builds the settings rows for plugins: buttons that open the plugin and theme pages, and a list
 * of the buttons that plugins contribute themselves. The second group appears only while there is
 * at least one such contribution. Its view reads the contributions and the installed plugins
 * reactively and joins them by plugin id.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { contributionPoints } from "./host/contributions.ts";
import { getInstalledPlugins } from "./host/installed_plugins.ts";
import type { PageKind } from "./marketplace/page_kinds.tsx";

/**
 * The first call only fixes the page. The marketplace module is imported when the returned
 * function runs, so building the rows does not load it.
 */
const open = (kind: PageKind) => async () => (await import("./marketplace/plugin_marketplace.tsx")).openPlugins(kind);

/**
 * A function and not a constant, so that `translate` runs when the groups are asked for and not
 * when the module loads.
 */
export const pluginSettings = (): SettingsGroup[] => [
  {
    key: "plugins",
    options: [
      {
        kind: "buttons",
        title: translate("Plugins"),
        description: translate("What others have written for Kessaro, and what you write yourself."),
        keywords: "extensions add-ons install",
        buttons: [{ settingButtonName: translate("Open plugins"), action: open("plugins") }],
      },
      {
        kind: "buttons",
        title: translate("Themes"),
        description: translate("Other looks. Light and dark are under General."),
        keywords: "colors looks css styles",
        buttons: [{ settingButtonName: translate("Open themes"), action: open("themes") }],
      },
    ],
  },
  {
    key: "ofPlugins",
    title: translate("Settings of your plugins"),
    isShown: () => contributionPoints.SettingButton.getAll().length > 0,
    options: [{ kind: "view", title: translate("Settings of your plugins"), isWide: true, View: ButtonsOfPlugins }],
  },
];

function ButtonsOfPlugins(): ReactElement {
  const buttons = useReactive(() => contributionPoints.SettingButton.getAll(), [], "pluginSettingButtons");
  // Gives the names for the rows. Where a contribution's `pluginId` has no entry here, the row
  // shows the id itself.
  const plugins = useReactive(() => getInstalledPlugins(), [], "installedPlugins");
  return (
    <ul className="flex flex-col">
      {buttons.map(({ action, id, name, pluginId }) => (
        <li
          key={`${pluginId} ${id}`}
          className="flex min-h-12 items-center gap-4 border-t px-4 py-2 text-ui first:border-t-0"
        >
          <span className="min-w-0 flex-1 truncate">{plugins[pluginId]?.manifest.name ?? pluginId}</span>
          <Button onClick={() => void action()}>{name}</Button>
        </li>
      ))}
    </ul>
  );
}
