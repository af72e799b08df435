/*
 * Draws a plugin's widget in a pane. The pane's prefix is taken apart into a plugin id and a file
 * name, the running plugin that registered this file for panes is looked up, and a notice stands
 * in its place until there is one.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { SourceViewProps } from "#client/ui/registries/source_views.ts";
import { fromPanePrefix, type PaneWidgetName } from "./pane_names.ts";
import { runningPlugins } from "./plugin_manager.ts";
import { PluginWidgetByFileName } from "./plugin_widget.tsx";

/** A pane that shows a widget in place of its document. */
export function PluginPane({ paneId, zibId, prefix }: SourceViewProps): ReactElement {
  return <PaneWidget {...fromPanePrefix(prefix)} id={paneId} data={{ zibId }} />;
}

interface PaneWidgetProps extends Partial<PaneWidgetName> {
  /** Of the pane. */
  id: string;
  /** For the widget, as it is. */
  data: unknown;
}

function PaneWidget({ pluginId, fileName, id, data }: PaneWidgetProps): ReactElement {
  // Runs again when plugins start or register widgets, so the waiting notice gives way by itself.
  // The same file registered for another location doesn't count.
  const pluginHost = useReactive(
    () =>
      runningPlugins().find(
        ({ userPluginInfo, registeredWidgets }) =>
          userPluginInfo.manifest.id === pluginId &&
          registeredWidgets.get().some((widget) => widget.location === "Pane" && widget.fileName === fileName),
      ),
    [pluginId, fileName],
    "paneWidget",
  );
  // A prefix like "widget'p" gives an empty file name. Asked only after the hook, which React
  // needs on each render.
  if (!pluginId || !fileName)
    return <Notice>{translate("This pane widget doesn't have required plugin information.")}</Notice>;
  if (!pluginHost) return <Notice>{translate("Waiting for plugins to load.")}</Notice>;
  return <PluginWidgetByFileName pluginHost={pluginHost} widgetFileName={fileName} contextData={data} paneId={id} />;
}

const Notice = ({ children }: { children: string }) => <p className="p-6 zq-clr-content-secondary">{children}</p>;
