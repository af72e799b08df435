import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { WidgetEmbeds } from "../embeds/widget_embeds.tsx";
import { contributionPoints } from "./contributions.ts";
import type { PluginHost } from "./plugin_host.ts";
import {
  AppEvents,
  type EventMessage,
  listenerKey,
  type ReplyMessage,
  type RunMessage,
  type WidgetMessage,
} from "./plugin_protocol.ts";

export interface Widget {
  fileName: string;
  location: string;
  options: { dimensions?: WidgetDimensions };
}

/** A file below the plugin's address, never beside it. */
export const WIDGET_NAME = /^[\w-]+(\/[\w-]+)*$/;

/** Pixels, a length of CSS, or "auto": the widget says how large it is. */
type WidgetLength = number | string;

export interface WidgetDimensions {
  height?: WidgetLength;
  width?: WidgetLength;
}

/** What the place of a widget on the page can do for it. */
export interface WidgetPlace {
  updateWidgetContainerDimensions(requested: WidgetDimensions): void;
  embeds: WidgetEmbeds;
}

/** Where the widget stands in the window, for the widget. */
export interface WidgetContext {
  focusedZibId?: string;
  focusedPortalId?: string;
  /** Of a widget that fills a pane. */
  paneId?: string;
  contextData?: unknown;
}

export interface KnownWords {
  text: string;
  /** Of words that it has written: the text in whose place they came, and what it knew of that. */
  before?: { present: string; shown: string };
}

export type RunMethod = (instance: WidgetInstance, methodName: string, args: unknown) => Promise<unknown>;

/** The live ones by their ids. */
export const widgetInstances = new Map<string, WidgetInstance>();

/** One running copy of a widget: its frame, and the way to speak with it. */
export class WidgetInstance {
  readonly widgetInstanceId = generateId();
  readonly frame = document.createElement("iframe");
  isDestroyed = false;
  /** Nothing for the index widget, which nobody sees. */
  place?: WidgetPlace;
  /** What it listens to: "event|subject", or "event|" for all subjects. */
  readonly listeners = new Set<string>();
  /** Of notes, by their ids, as it has last read or written them: what the user has added since is not in its text. */
  readonly knownWords = new Map<string, KnownWords>();

  private readonly token = generateId();
  private port?: MessagePort;
  private lastCall = 0;
  private readonly waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();

  constructor(
    readonly pluginHost: PluginHost,
    readonly widget: Widget,
    readonly isIndexWidget: boolean,
    private readonly runMethod: RunMethod,
    private readonly getContext: () => WidgetContext = () => ({}),
  ) {
    const { baseUrl, pluginId } = pluginHost.userPluginInfo;
    const { fileName } = widget;
    if (!WIDGET_NAME.test(fileName)) throw new Error(`"${fileName}" is no name of a widget`);
    // Without an origin of its own, the page in it reaches neither the application nor what other pages store.
    this.frame.sandbox.add("allow-scripts");
    this.frame.dataset.pluginId = pluginId;
    this.frame.referrerPolicy = "no-referrer";
    this.frame.className = "size-full border-0";
    this.frame.title = `${pluginHost.userPluginInfo.manifest.name}: ${fileName}`;
    this.frame.src = `${baseUrl}${fileName}.html?widgetName=${encodeURIComponent(fileName)}#${this.widgetInstanceId}.${this.token}`;
    widgetInstances.set(this.widgetInstanceId, this);
  }

  get pluginId(): string {
    return this.pluginHost.userPluginInfo.pluginId;
  }

  /** Runs what the widget has registered under that id. Fails when that does, or when the widget goes meanwhile. */
  call(itemId: string, argument?: unknown): Promise<unknown> {
    const callId = ++this.lastCall;
    return new Promise((resolve, reject) => {
      if (!this.port) return reject(new Error(`The plugin ${this.pluginId} is not running`));
      this.waiting.set(callId, { resolve, reject });
      this.port.postMessage({ callId, itemId, argument } satisfies RunMessage);
    });
  }

  listensTo({ eventId, key }: EventMessage): boolean {
    return this.listeners.has(listenerKey(eventId, key)) || this.listeners.has(listenerKey(eventId));
  }

  dispatchEvent(event: EventMessage): void {
    if (this.listensTo(event)) this.port?.postMessage(event);
  }

  /** From its frame. What another page sends from there, which a link has led to, has not the token. */
  async receive({ token, callId, methodName, args }: WidgetMessage): Promise<void> {
    if (token !== this.token || this.isDestroyed) return;
    if (methodName === "askToActivate") return this.activate();
    const { port } = this;
    const answer = (reply: ReplyMessage) => port?.postMessage(reply);
    try {
      answer({ callId, value: await this.runMethod(this, methodName, args) });
    } catch (error) {
      answer({ callId, error: messageOf(error) });
    }
  }

  /** Also when its page has loaded anew: then it begins from nothing. */
  private activate(): void {
    this.endConnection();
    const { port1, port2 } = new MessageChannel();
    this.port = port1;
    port1.onmessage = ({ data }: MessageEvent<ReplyMessage>) => {
      if (data === null || typeof data !== "object") return;
      const call = this.waiting.get(data.callId);
      this.waiting.delete(data.callId);
      if ("error" in data) call?.reject(new Error(String(data.error)));
      else call?.resolve(data.value);
    };
    // A page without an origin can only be met by "*"; what it gets here is no secret, and only a frame with the token asks.
    this.frame.contentWindow?.postMessage(
      { eventId: AppEvents.onActivate, data: { context: this.getContext() } },
      "*",
      [port2],
    );
  }

  destroy(): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    if (this.pluginId === "gamepad") {
      const widget = this.widget.fileName.slice(0, 80);
      addPersistedLog("gamepad", "widget destroyed", { widget, instance: this.widgetInstanceId });
    }
    this.endConnection();
    this.frame.remove();
    widgetInstances.delete(this.widgetInstanceId);
  }

  private endConnection(): void {
    this.port?.close();
    this.port = undefined;
    this.listeners.clear();
    this.knownWords.clear();
    this.place?.embeds.unmountAllFakeEmbedComponents();
    for (const point of Object.values(contributionPoints)) point.removeAllOf(this);
    for (const { reject } of this.waiting.values()) reject(new Error(`The plugin ${this.pluginId} has ended`));
    this.waiting.clear();
  }
}

/** Frames are known by the window that sends, never by what they say of themselves. */
export function onPluginWindowMessage({ source, data }: MessageEvent): void {
  if (!data?.isIntendedForKessaroAPIMain || !source) return;
  const sender = [...widgetInstances.values()].find(({ frame }) => frame.contentWindow === source);
  void sender?.receive(data as WidgetMessage);
}
