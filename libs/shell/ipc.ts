/*
 * Routes messages to functions registered by channel name. Asynchronous and blocking requests have
 * separate maps with one handler for each channel, while a told message reaches every listener and
 * yields no answer. Each registration returns a function that undoes it.
 */
import type { Sender, ShellIpc } from "./shell.ts";

type Handler = (sender: Sender, ...args: any[]) => unknown;

/** Who handles which channel. Windows bring what their pages send. */
export class Ipc implements ShellIpc {
  private handlers = new Map<string, Handler>();
  private syncHandlers = new Map<string, Handler>();
  private listenersByChannel = new Map<string, Set<Handler>>();

  handle(channel: string, handler: Handler) {
    return register(this.handlers, channel, handler);
  }

  handleSync(channel: string, handler: Handler) {
    return register(this.syncHandlers, channel, handler);
  }

  on(channel: string, listener: Handler) {
    const listeners = this.listenersByChannel.get(channel) ?? new Set();
    this.listenersByChannel.set(channel, listeners.add(listener));
    return () => {
      // When this runs a second time, the channel may have a new set already, which the comparison
      // below keeps in place.
      listeners.delete(listener);
      // Channels for one answer have names of their own, and there are many of them.
      if (listeners.size === 0 && this.listenersByChannel.get(channel) === listeners) {
        this.listenersByChannel.delete(channel);
      }
    };
  }

  /**
   * Being async, it turns a missing handler or one that throws into a rejection, whereas `call`
   * throws at once.
   */
  async invoke(sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
    return find(this.handlers, channel)(sender, ...args);
  }

  call(sender: Sender, channel: string, args: unknown[]): unknown {
    return find(this.syncHandlers, channel)(sender, ...args);
  }

  tell(sender: Sender, channel: string, args: unknown[]) {
    // Listeners start running within this loop and may add or remove others, so it walks a copy.
    for (const listener of [...(this.listenersByChannel.get(channel) ?? [])]) {
      // The async wrapper brings thrown errors and rejections to the same `catch`, so one failure
      // doesn't stop the rest.
      const run = async () => listener(sender, ...args);
      run().catch((error) => console.error(`A listener of "${channel}" failed:`, error));
    }
  }
}

function register(handlers: Map<string, Handler>, channel: string, handler: Handler) {
  if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`);
  handlers.set(channel, handler);
  // An outdated remover must not take away a handler registered later for the same channel.
  return () => void (handlers.get(channel) === handler && handlers.delete(channel));
}

function find(handlers: Map<string, Handler>, channel: string): Handler {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler registered for '${channel}'`);
  return handler;
}
