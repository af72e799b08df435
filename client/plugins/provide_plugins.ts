/*
 * Registers the places where plugins meet the app: a view for widget panes, two commands, a
 * settings pane and a hook for the app's start. What lies behind them is loaded through `import()`
 * at the moment it is needed, so registering stays cheap. Once the app has started, an autorun
 * watches the installed plugins and starts the plugin manager as soon as one entry counts.
 */
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { PuzzlePieceIcon } from "#client/ui/icons/icons.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { isPanePrefix } from "./host/pane_names.ts";

/** Nothing of it runs until there is a plugin. */
export function providePlugins(): void {
  sourceViews.add("widget", {
    // The prefix alone decides; the first argument is ignored.
    matches: (_, prefix) => isPanePrefix(prefix),
    View: lazyComponent(async () => (await import("./host/pane_widget.tsx")).PluginPane),
  });
  addCommands({
    plugins: {
      row: {
        name: "Plugins",
        category: "Settings",
        quickCode: "",
        when: "always",
        keywords: "extensions add-ons",
        isOmnibarOnly: true,
      },
      action: { opens: true, run: async () => (await import("./marketplace/plugin_marketplace.tsx")).openPlugins() },
    },
    pluginThemes: {
      row: {
        name: "Themes",
        category: "Settings",
        quickCode: "",
        when: "always",
        keywords: "colors looks css styles plugins",
        isOmnibarOnly: true,
      },
      action: {
        opens: true,
        run: async () => (await import("./marketplace/plugin_marketplace.tsx")).openPlugins("themes"),
      },
    },
  });
  addSettings({
    pane: "Plugin Settings",
    paneLook: { name: translate("Plugins"), icon: PuzzlePieceIcon, order: 65, keywords: "extensions add-ons" },
    load: async () => (await import("./plugin_settings.tsx")).pluginSettings(),
  });
  onAppStarted(() => {
    const { currentlyInstalled } = UserDataStore.installedPlugins;
    // The store is read inside the autorun, so a plugin that is installed later is noticed too.
    // `startPlugins` can therefore be called more than once.
    Tracker.autorun(() => {
      // An unset store counts as empty, and an entry counts only if its `v` is exactly `true`.
      const hasAny = Object.values(currentlyInstalled.get() || {}).some((entry) => entry?.v === true);
      if (hasAny) void import("./host/plugin_manager.ts").then(({ startPlugins }) => startPlugins());
    }, "hasPlugins");
  });
}
