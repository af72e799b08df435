import type { PageBridge } from "#libs/shared/page_bridge.ts";
import type { Accelerator } from "./accelerator.ts";
import { decodeMessage, encodeMessage } from "./message_codec.ts";

export interface PageScriptOptions {
  /** Of the shell's server on 127.0.0.1. */
  port: number;
  /** Names the window to the shell. Never leaves this script. */
  token: string;
  /** The one origin whose pages get the bridge. */
  origin: string;
  globals: Record<string, unknown>;
}

/** What may change while a page is shown. */
export interface PageSettings {
  accelerators: PageAccelerator[];
}

export interface PageAccelerator extends Accelerator {
  text: string;
}

/** What the page tells of its own accord, or asks, beside the calls of its bridge. */
export type PageMessage =
  | ["page", address: string]
  | ["invoke", id: number, channel: string, ...args: unknown[]]
  | ["zoom", id: number, factor: number]
  | ["send", channel: string, ...args: unknown[]]
  | ["accelerator", text: string]
  | ["command", command: "browser-back" | "browser-forward"]
  | ["new-window", address: string];

export type PageQuestion = ["call", channel: string, ...args: unknown[]] | ["navigate", address: string] | ["zoom"];

export type ShellMessage =
  | ["answer", id: number, value: unknown]
  | ["failure", id: number, message: string]
  | ["notify", channel: string, ...args: unknown[]]
  | ["settings", PageSettings];

/** Runs in every frame of a window before the frame's own scripts. */
export function pageScript(options: PageScriptOptions): string {
  const bridge = `(${runInPage})(${JSON.stringify(options)}, ${encodeMessage}, ${decodeMessage})`;
  return `if (window !== window.top) ${frameScript} else if (location.origin === "${options.origin}") ${bridge};`;
}

/** An embedded frame never makes the system open another program. */
export const frameScript = `(${guardFrame})();`;

/* Both functions travel as text: they use nothing but their arguments and what every page has. */

function guardFrame() {
  const stopUnlessWeb = (event: Event, address: string) => {
    if (!/^(https?|about|blob|data|javascript):/.test(address)) event.preventDefault();
  };
  (window as any).navigation.addEventListener("navigate", (event: any) => stopUnlessWeb(event, event.destination.url));
  // Links that lead the whole window or a new one there are no navigation of this frame.
  window.addEventListener(
    "click",
    (event) => {
      const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href);
      if (link) stopUnlessWeb(event, (link as HTMLAnchorElement).href);
    },
    true,
  );
}

function runInPage(options: PageScriptOptions, encode: typeof encodeMessage, decode: typeof decodeMessage) {
  Object.assign(globalThis, options.globals);
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listenersByChannel = new Map<string, Set<(...args: any[]) => void>>();
  const unheardByChannel = new Map<string, unknown[][]>();
  const unsent: PageMessage[] = [];
  let accelerators: PageAccelerator[] = [];
  let socket: WebSocket | undefined;
  let lastId = 0;

  function connect() {
    const fresh = new WebSocket(`ws://127.0.0.1:${options.port}/`, options.token);
    fresh.binaryType = "arraybuffer";
    fresh.onopen = () => {
      socket = fresh;
      socket.send(encode(["page", location.href]));
      for (const message of unsent.splice(0)) socket.send(encode(message));
    };
    fresh.onmessage = ({ data }) => receive(decode(typeof data === "string" ? data : new Uint8Array(data)));
    fresh.onclose = () => {
      socket = undefined;
      for (const { reject } of pending.values()) reject(new Error("The connection to the main process was lost"));
      pending.clear();
      setTimeout(connect, 500);
    };
  }

  function tell(message: PageMessage) {
    if (socket) socket.send(encode(message));
    else unsent.push(message);
  }

  function ask(message: (id: number) => PageMessage) {
    return new Promise<any>((resolve, reject) => {
      const id = ++lastId;
      pending.set(id, { resolve, reject });
      tell(message(id));
    });
  }

  /** The browser's network process may end under a question: the next one answers. */
  function sendAndBlock(text: string, attempts: number): string {
    const request = new XMLHttpRequest();
    request.open("POST", `http://127.0.0.1:${options.port}/`, false);
    try {
      request.send(text);
    } catch (error) {
      if (attempts <= 1) throw error;
      return sendAndBlock(text, attempts - 1);
    }
    return request.responseText;
  }

  function askAndBlock(question: PageQuestion) {
    const answer = sendAndBlock(encode([options.token, location.href, question]) as string, 5);
    const { value, failure } = decode(answer);
    if (failure !== undefined) throw new Error(failure);
    return value;
  }

  function receive(message: ShellMessage) {
    if (message[0] === "notify") {
      const [, channel, ...args] = message;
      const listeners = listenersByChannel.get(channel);
      // Somebody who has stopped listening doesn't want to hear later what was told meanwhile.
      if (listeners) {
        for (const listener of [...listeners]) callListener(listener, args);
      } else {
        const unheard = unheardByChannel.get(channel) ?? [];
        unheardByChannel.set(channel, unheard);
        unheard.push(args);
        if (unheard.length > 100) unheard.shift();
      }
    } else if (message[0] === "settings") {
      accelerators = message[1].accelerators;
    } else {
      const [kind, id, value] = message;
      if (kind === "answer") pending.get(id)?.resolve(value);
      else pending.get(id)?.reject(new Error(value as string));
      pending.delete(id);
    }
  }

  /** One that fails must not keep the message from the others. */
  function callListener(listener: (...args: any[]) => void, args: unknown[]) {
    try {
      listener(...args);
    } catch (error) {
      reportError(error);
    }
  }

  const bridge: PageBridge = {
    invoke: (channel, ...args) => ask((id) => ["invoke", id, channel, ...args]),
    send: (channel, ...args) => tell(["send", channel, ...args]),
    sendSync: (channel, ...args) => askAndBlock(["call", channel, ...args]),
    on(channel, listener) {
      const listeners = listenersByChannel.get(channel) ?? new Set();
      listenersByChannel.set(channel, listeners.add(listener));
      const unheard = unheardByChannel.get(channel) ?? [];
      unheardByChannel.delete(channel);
      // Not at once: the caller may still be preparing what its listener needs.
      if (unheard.length) queueMicrotask(() => unheard.forEach((args) => void callListener(listener, args)));
      return () => void listeners.delete(listener);
    },
    getZoomFactor: () => askAndBlock(["zoom"]),
    setZoomFactor: (factor) => ask((id) => ["zoom", id, factor]),
  };
  Object.defineProperty(globalThis, "kessaroShell", { value: Object.freeze(bridge) });
  connect();

  // ---- Ways out of the page ----

  (window as any).navigation.addEventListener("navigate", (event: any) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.downloadRequest !== null || !event.cancelable || url.startsWith("about:")) return;
    if (!askAndBlock(["navigate", url])) event.preventDefault();
  });

  const openOutside = (address: string) => tell(["new-window", new URL(address, location.href).href]);
  window.open = (address) => {
    if (address) openOutside(String(address));
    return null;
  };

  /** Runs after all listeners of the page, for what none of them has taken. */
  function lastly(type: "keydown" | "click" | "auxclick", handle: (event: any) => void) {
    const last = (event: Event) => {
      if (!event.defaultPrevented) handle(event);
    };
    const moveToEnd = () => {
      window.removeEventListener(type, last);
      window.addEventListener(type, last);
    };
    window.addEventListener(type, moveToEnd, true);
  }

  const openLinkOutside = (event: MouseEvent) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href);
    if (!(link instanceof HTMLAnchorElement) || event.button > 1 || link.hasAttribute("download")) return;
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!wantsWindow && (!link.target || /^_(self|top|parent)$/.test(link.target))) return;
    event.preventDefault();
    openOutside(link.href);
  };
  lastly("click", openLinkOutside);
  lastly("auxclick", openLinkOutside);

  // ---- Keys and buttons ----

  const stop = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  const isPressed = (accelerator: PageAccelerator, event: KeyboardEvent) =>
    event.ctrlKey === accelerator.control &&
    event.altKey === accelerator.alt &&
    event.shiftKey === accelerator.shift &&
    event.metaKey === accelerator.meta &&
    // By its place only where it types no Latin letter: with Shift, on other keyboards, in other scripts.
    (event.key.toLowerCase() === accelerator.key || (event.code === accelerator.code && !/^[a-z]$/i.test(event.key)));

  window.addEventListener(
    "keydown",
    (event) => {
      const command = { BrowserBack: "browser-back", BrowserForward: "browser-forward" } as const;
      const pressed = accelerators.find((accelerator) => isPressed(accelerator, event));
      if (event.key in command) tell(["command", command[event.key as keyof typeof command]]);
      else if (!pressed) return;
      // One that is held would open a window for each repetition.
      else if (!event.repeat) tell(["accelerator", pressed.text]);
      stop(event);
    },
    true,
  );

  for (const type of ["mousedown", "mouseup", "auxclick"] as const) {
    const stopSideButtons = (event: MouseEvent) => {
      if (event.button < 3) return;
      stop(event);
      if (type === "mouseup") tell(["command", event.button === 3 ? "browser-back" : "browser-forward"]);
    };
    window.addEventListener(type, stopSideButtons, true);
  }

  // What a browser does on these keys makes no sense in a window of an application.
  const browserKeys = /^(c[nthjudslokeg]|cs[ntodbaw]|a(arrowleft|arrowright|home)|f1|f3|f6|f7|sescape)$/;
  lastly("keydown", (event: KeyboardEvent) => {
    const keys = `${event.ctrlKey ? "c" : ""}${event.altKey ? "a" : ""}${event.shiftKey ? "s" : ""}`;
    if (browserKeys.test(keys + event.key.toLowerCase())) event.preventDefault();
  });
}
