import type { EventMessage, PluginEventId } from "./plugin_protocol.ts";
import { widgetInstances } from "./widget_instance.ts";

/** An edit is told of by several who see it. */
const toldInThisTick = new Set<string>();

/** Tells all widgets that listen to it. */
export function emitPluginEvent(eventId: PluginEventId, key?: string, data: Record<string, unknown> = {}): void {
  const event: EventMessage = { eventId, key, data };
  const listening = [...widgetInstances.values()].filter((instance) => instance.listensTo(event));
  if (listening.length === 0) return;
  const text = JSON.stringify(event);
  if (toldInThisTick.has(text)) return;
  if (toldInThisTick.size === 0) queueMicrotask(() => toldInThisTick.clear());
  toldInThisTick.add(text);
  for (const instance of listening) instance.dispatchEvent(event);
}
