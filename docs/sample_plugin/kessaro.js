// Speaks with Kessaro for one widget. Copy it beside your pages.
const [widgetInstanceId, token] = location.hash.slice(1).split(".");
const waiting = new Map();
const actions = new Map();
const listeners = new Map();
let lastCall = 0;

globalThis.kessaro = {
  /** Resolves to what the method answers. The README lists them all. */
  call(methodName, args = {}) {
    const callId = ++lastCall;
    parent.postMessage({ isIntendedForKessaroAPIMain: true, widgetInstanceId, token, callId, methodName, args }, "*");
    return new Promise((resolve, reject) => waiting.set(callId, { resolve, reject }));
  },

  /** "registerCommand" and its like: `action` runs here when the user chooses the thing. */
  register(methodName, { action, ...args }) {
    if (action) actions.set(args.id, action);
    return kessaro.call(methodName, args);
  },

  /** Without a subject it hears of all. */
  on(eventId, key, listener) {
    listeners.set(`${eventId}|${key ?? ""}`, listener);
    return kessaro.call("addListener", { eventId, key });
  },

  /** Begins everything. `start` gets the notes in focus, by their ids. */
  activate(start) {
    addEventListener("message", async ({ source, data, ports: [port] }) => {
      if (source !== parent || data?.eventId !== "onActivate" || !port) return;
      port.onmessage = (message) => receive(message.data, port);
      await start(data.data.context);
      kessaro.call("activateCompleted");
    });
    kessaro.call("askToActivate");
  },
};

async function receive({ callId, value, error, itemId, argument, eventId, key, data }, port) {
  if (eventId) {
    listeners.get(`${eventId}|${key ?? ""}`)?.(data);
    if (key) listeners.get(`${eventId}|`)?.(data);
    return;
  }
  if (itemId) {
    try {
      port.postMessage({ callId, value: await actions.get(itemId)?.(argument) });
    } catch (failure) {
      port.postMessage({ callId, error: String(failure) });
    }
    return;
  }
  const call = waiting.get(callId);
  waiting.delete(callId);
  if (error === undefined) call?.resolve(value);
  else call?.reject(new Error(error));
}
