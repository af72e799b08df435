/*
 * What the application and the widgets of plugins tell each other. Everything is plain JSON.
 *
 * A widget is a page in a frame of its own. It calls by a message to the window around it; answers, calls of what it has
 * registered, and events come through the port that it gets with "onActivate". `docs/sample_plugin/kessaro.js` is the other
 * end.
 */

/** From a widget. The token stood behind "#" in the address of its frame: another page in the same frame doesn't know it. */
export interface WidgetMessage {
  isIntendedForKessaroAPIMain: true;
  widgetInstanceId: string;
  token: string;
  callId: number;
  methodName: string;
  args: Record<string, unknown>;
}

/** To a widget, in place of an answer: it is to run what it has registered under this id, and to answer. */
export interface RunMessage {
  callId: number;
  itemId: string;
  argument?: unknown;
}

export type ReplyMessage = { callId: number } & ({ value?: unknown } | { error: string });

export interface EventMessage {
  eventId: PluginEventId;
  /** What it is about: widgets listen to one subject, or to all. */
  key?: string;
  data: Record<string, unknown>;
}

export const AppEvents = {
  ZibChanged: "zib.changed",
  GlobalZibChanged: "global.zib.changed",
  PowerupSlotChanged: "PowerupSlotChanged",
  SetTodoStatus: "SetTodoStatus",
  EditorSelectionChanged: "EditorSelectionChanged",
  QueueExit: "QueueExit",
  QueueLoadCard: "QueueLoadCard",
  QueueCompleteCard: "QueueCompleteCard",
  SettingButtonClicked: "SettingButtonClicked",
  ClickSidebarItem: "ClickSidebarItem",
  setCustomCSS: "setCustomCSS",
  FakeEmbedComponentDimensionChange: "FakeEmbedComponentDimensionChange",
  FakeEmbedDOMEvent: "FakeEmbedDOMEvent",
  onActivate: "onActivate",
} as const;
export type PluginEventId = (typeof AppEvents)[keyof typeof AppEvents];

export const listenerKey = (eventId: string, key = ""): string => `${eventId}|${key}`;
