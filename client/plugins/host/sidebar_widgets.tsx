/*
 * Follows the running plugins and adds a tab for each widget whose location is RightSidebar. Tabs
 * are not taken out again here: each looks for its host anew, and is listed only while a running
 * plugin with the same id has that widget registered.
 */
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { sidebarTabs } from "../needs.ts";
import type { PluginHost } from "./plugin_host.ts";
import { PluginWidgetByFileName } from "./plugin_widget.tsx";

/** Gives each widget that asks for it a tab in the right sidebar. */
export function followSidebarWidgets(runningPlugins: () => PluginHost[]): void {
  // Lives outside the autorun, which starts over when plugins or widgets change and would
  // otherwise add the same tabs again.
  const added = new Set<string>();
  Tracker.autorun(() => {
    for (const host of runningPlugins()) {
      const { pluginId, manifest } = host.userPluginInfo;
      for (const { fileName, location } of host.registeredWidgets.get()) {
        const id = `plugin.${pluginId}.${fileName}` as const;
        if (location !== "RightSidebar" || added.has(id)) continue;
        added.add(id);
        // The plugin may run anew, or not at all.
        const findHost = () =>
          runningPlugins().find(
            ({ userPluginInfo, registeredWidgets }) =>
              userPluginInfo.pluginId === pluginId &&
              registeredWidgets.get().some((widget) => widget.fileName === fileName),
          );
        // Whatever adding a tab reads must not become a dependency of this autorun.
        Tracker.nonreactive(() =>
          sidebarTabs().add({
            id,
            title: () => manifest.name,
            isListed: () => findHost() !== undefined,
            View() {
              const running = useReactive(findHost, [], "sidebarWidget");
              return running && <PluginWidgetByFileName pluginHost={running} widgetFileName={fileName} />;
            },
          }),
        );
      }
    }
  }, "pluginSidebarWidgets");
}
