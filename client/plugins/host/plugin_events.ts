import { AppEvents, type EventMessage, type PluginEventId } from "./plugin_protocol.ts";
import { type WidgetInstance, widgetInstances } from "./widget_instance.ts";

/** An edit is told of by several who see it. */
const toldInThisTick = new Set<string>();

/** What only the plugin itself is about. All else tells of notes, and of what is done with them. */
const ownEvents: readonly PluginEventId[] = [AppEvents.SettingButtonClicked, AppEvents.ClickSidebarItem];

const mayReadNotes = ({ pluginHost }: WidgetInstance) =>
  pluginHost.userPluginInfo.userScopes.some(({ type }) => type !== "KnowledgeBaseInfo");

/** Tells all widgets that listen to it and may know of it. */
export function emitPluginEvent(eventId: PluginEventId, key?: string, data: Record<string, unknown> = {}): void {
  const event: EventMessage = { eventId, key, data };
  const listening = [...widgetInstances.values()].filter(
    (instance) => instance.listensTo(event) && (ownEvents.includes(eventId) || mayReadNotes(instance)),
  );
  if (listening.length === 0) return;
  const text = JSON.stringify(event);
  if (toldInThisTick.has(text)) return;
  if (toldInThisTick.size === 0) queueMicrotask(() => toldInThisTick.clear());
  toldInThisTick.add(text);
  for (const instance of listening) instance.dispatchEvent(event);
}
