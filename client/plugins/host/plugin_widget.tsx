/*
 * Shows one widget of a plugin where the component stands. PluginWidgetByFileName finds the widget
 * by its file name and shows a notice as long as none is registered. PluginWidget opens an
 * instance in an effect, puts its frame into the container and gives it a place for sizes and
 * embeds; the effect's cleanup destroys that instance again.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { WidgetEmbeds } from "../embeds/widget_embeds.tsx";
import { focusedPortalId, focusedZibId } from "./focused_notes.ts";
import type { PluginHost } from "./plugin_host.ts";
import type { Widget } from "./widget_instance.ts";
import { firstSizeOf, sizeFor } from "./widget_size.ts";

export interface PluginWidgetByFileNameProps {
  pluginHost: PluginHost;
  widgetFileName: string;
  /** For the widget, as it is. */
  contextData?: unknown;
  paneId?: string;
}

/** One widget of a plugin, in the place of this component. */
export function PluginWidgetByFileName({
  pluginHost,
  widgetFileName,
  contextData,
  paneId,
}: PluginWidgetByFileNameProps): ReactElement {
  const widget = useReactive(
    () => pluginHost.registeredWidgets.get().find(({ fileName }) => fileName === widgetFileName),
    [pluginHost, widgetFileName],
    "pluginWidget",
  );
  if (!widget)
    return <p className="p-4">{translate("Missing Plugin Widget: {{widgetFileName}}", { widgetFileName })}</p>;
  return <PluginWidget pluginHost={pluginHost} widget={widget} contextData={contextData} paneId={paneId} />;
}

interface PluginWidgetProps {
  pluginHost: PluginHost;
  widget: Widget;
  contextData?: unknown;
  paneId?: string;
}

function PluginWidget({ pluginHost, widget, contextData, paneId }: PluginWidgetProps): ReactElement {
  const place = useRef<HTMLDivElement>(null);
  const embeds = useRef<HTMLDivElement>(null);
  const data = useRef(contextData);
  // The function given to openWidget reads this ref when it is called, so it hands over the latest
  // data. As a dependency of the effect, each new contextData object would destroy the frame and
  // open another.
  data.current = contextData;
  useEffect(() => {
    // Unlike the context data, the focus is read once, when the widget opens, and stays as it was
    // then for this instance.
    const context = { focusedZibId: focusedZibId(), focusedPortalId: focusedPortalId(), ...(paneId && { paneId }) };
    const instance = pluginHost.openWidget(widget, () => ({ ...context, contextData: data.current }));
    const container = place.current!;
    // Before the views that lie over it.
    container.prepend(instance.frame);
    instance.place = {
      updateWidgetContainerDimensions: (requested) => Object.assign(container.style, sizeFor(widget, requested)),
      embeds: new WidgetEmbeds(embeds.current!, pluginHost.userPluginInfo.userScopes, (event) =>
        instance.dispatchEvent(event),
      ),
    };
    return () => instance.destroy();
  }, [pluginHost, widget, paneId]);
  return (
    // What a widget draws stays in its place, whatever it says of itself.
    <div ref={place} className="relative size-full overflow-hidden [contain:paint]" style={firstSizeOf(widget)}>
      <div ref={embeds} className="pointer-events-none absolute inset-0" />
    </div>
  );
}
