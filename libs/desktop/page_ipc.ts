/*
 * Puts one check of the sender in front of every handler that is registered through it. Calls by
 * key are turned into channel names and, except in `handle`, passed on to `answerSync` or
 * `listen`, which also take bare channel names. The origin to compare with is worked out once, in
 * the constructor.
 */
import {
  type HostRequests,
  IPC_CHANNEL,
  ONE_WAY_CHANNEL,
  type OneWayOperations,
  type SyncHostRequests,
} from "#libs/shared/ipc_channels.ts";
import { originOf } from "#libs/shared/origins.ts";
import type { Sender, ShellIpc } from "#libs/shell/shell.ts";

type HostRequestHandler<Request extends (...args: any[]) => unknown> = (
  sender: Sender,
  ...args: Parameters<Request>
) => ReturnType<Request> | Promise<ReturnType<Request>>;

/** Takes the calls of the application's own page, and of nobody else who may have come into one of its windows. */
export class PageIpc {
  private readonly pageOrigin: string;

  constructor(
    private readonly ipc: ShellIpc,
    pageAddress: string,
  ) {
    this.pageOrigin = originOf(pageAddress);
  }

  handle<Key extends keyof HostRequests>(key: Key, handler: HostRequestHandler<HostRequests[Key]>): void {
    this.ipc.handle(IPC_CHANNEL[key], async (sender, ...args) => {
      // Inside the async function, so a refused sender leads to a rejected promise and the handler
      // never starts.
      this.assertAppMainFrame(sender);
      return handler(sender, ...(args as Parameters<HostRequests[Key]>));
    });
  }

  handleSync<Key extends keyof SyncHostRequests>(key: Key, handler: SyncHostRequests[Key]): void {
    this.answerSync(IPC_CHANNEL[key], handler as (...args: any[]) => unknown);
  }

  /** For channels that have no key. */
  answerSync(channel: string, handler: (...args: any[]) => unknown): void {
    this.ipc.handleSync(channel, (sender, ...args) => {
      this.assertAppMainFrame(sender);
      return handler(...args);
    });
  }

  /**
   * Drops the function that `listen` answers, so a listener that must end later has to be
   * registered with `listen`.
   */
  on<Operation extends keyof OneWayOperations>(
    operation: Operation,
    listener: (sender: Sender, ...args: OneWayOperations[Operation]) => unknown,
  ): void {
    this.listen(ONE_WAY_CHANNEL[operation], listener as (sender: Sender, ...args: any[]) => unknown);
  }

  /** For channels that are made for one answer. Answers a function that ends it. */
  listen(channel: string, listener: (sender: Sender, ...args: any[]) => unknown): () => void {
    return this.ipc.on(channel, (sender, ...args) => {
      this.assertAppMainFrame(sender);
      return listener(sender, ...args);
    });
  }

  /**
   * Both must hold: a frame inside the page is refused even if it has the page's own origin. A
   * refusal throws, so callers run this before their handler.
   */
  private assertAppMainFrame({ isMainFrame, url }: Sender): void {
    if (isMainFrame && originOf(url) === this.pageOrigin) return;
    throw new Error("Only the Kessaro app can use this native file operation.");
  }
}
