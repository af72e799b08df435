/*
 * Draws the installed plugins as rows to select from, each with a switch that turns the plugin on
 * or off. It keeps no state: the selection comes from the parent, and whether a plugin is enabled
 * comes from its record.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Switch } from "#client/ui/controls/switch.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { type InstalledPlugin, updateInstalledPluginInfo } from "../host/installed_plugins.ts";

interface PluginListProps {
  plugins: readonly InstalledPlugin[];
  selectedId?: string;
  onSelect(id: string): void;
}

/**
 * The switch stands beside the button and not within it, so that turning a plugin on or off does
 * not select it as well.
 */
export function PluginList({ plugins, selectedId, onSelect }: PluginListProps): ReactElement {
  return (
    <ul className="flex flex-col">
      {plugins.map((plugin) => (
        <li
          key={plugin.pluginId}
          className={`flex items-center gap-3 rounded-sm px-2 py-2 ${plugin.pluginId === selectedId ? "zq-clr-background-tertiary" : ""}`}
        >
          <button
            type="button"
            aria-current={plugin.pluginId === selectedId}
            className="min-w-0 flex-1 text-start text-ui"
            onClick={() => onSelect(plugin.pluginId)}
          >
            <span className="block truncate">{plugin.manifest.name}</span>
            <span className="block truncate text-sm zq-clr-content-tertiary">{plugin.manifest.description}</span>
          </button>
          <PluginEnabledSwitch plugin={plugin} />
        </li>
      ))}
    </ul>
  );
}

/**
 * Writes the new value to the plugin's record and does not wait for it. The switch itself
 * remembers nothing; it moves once the parent passes a record with the changed value.
 */
export function PluginEnabledSwitch({ plugin }: { plugin: InstalledPlugin }): ReactElement {
  const { pluginId, enabled, manifest } = plugin;
  return (
    <Tooltip label={enabled ? translate("Enabled") : translate("Disabled")}>
      <Switch
        checked={enabled}
        aria-label={manifest.name}
        onChange={(next) => void updateInstalledPluginInfo(pluginId, { enabled: next })}
      />
    </Tooltip>
  );
}
