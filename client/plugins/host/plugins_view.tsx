/*
 * Lists the installed plugins, first as collapsed JSON and then as a table with their load and
 * update status. Both draw on the same rows, which are gathered in one reactive function. After an
 * ID, " N" marks a native plugin and " L" a local one, so a plugin "p" that is both stands there
 * as "p N L".
 */
import type { ReactElement } from "react";
import { JsonViewer } from "#client/ui/display/json_viewer.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { getInstalledPlugins, getPluginUpdateStatus } from "./installed_plugins.ts";
import { getPluginLoadStatus } from "./plugin_manager.ts";

/** For the developer panel: what is installed, and whether it runs. */
export function PluginsView(): ReactElement {
  // The statuses are read in here, not while the table is drawn, so that reactive changes in them
  // are followed too.
  const rows = useReactive(
    () =>
      Object.values(getInstalledPlugins()).map((plugin) => ({
        plugin,
        load: getPluginLoadStatus(plugin.pluginId),
        update: getPluginUpdateStatus(plugin.pluginId),
      })),
    [],
    "devToolPlugins",
  );
  return (
    <>
      <JsonViewer src={rows.map(({ plugin }) => plugin)} collapsed />
      <table className="text-start">
        <thead>
          <tr>
            <th>Plugin ID</th>
            <th>Load Status</th>
            <th>Update Status</th>
          </tr>
        </thead>
        <tbody>
          {rows.map(({ plugin, load, update }) => (
            <tr key={plugin.pluginId}>
              <td>{`${plugin.pluginId}${plugin.isNative ? " N" : ""}${plugin.isLocal ? " L" : ""}`}</td>
              <td>{load}</td>
              <td>{update}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}
