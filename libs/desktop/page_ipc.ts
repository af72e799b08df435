import { IPC_CHANNEL, ONE_WAY_CHANNEL, type OneWayOperations } from "#libs/shared/ipc_channels.ts";
import { originOf } from "#libs/shared/origins.ts";
import type { Sender, ShellIpc } from "#libs/shell/shell.ts";

/** Takes the calls of the application's own page, and of nobody else who may have come into one of its windows. */
export class PageIpc {
  private readonly pageOrigin: string;

  constructor(
    private readonly ipc: ShellIpc,
    pageAddress: string,
  ) {
    this.pageOrigin = originOf(pageAddress);
  }

  handle(key: keyof typeof IPC_CHANNEL, handler: (sender: Sender, ...args: any[]) => unknown): void {
    this.ipc.handle(IPC_CHANNEL[key], async (sender, ...args) => {
      this.assertAppMainFrame(sender);
      return handler(sender, ...args);
    });
  }

  handleSync(channel: string, handler: (...args: any[]) => unknown): void {
    this.ipc.handleSync(channel, (sender, ...args) => {
      this.assertAppMainFrame(sender);
      return handler(...args);
    });
  }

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

  private assertAppMainFrame({ isMainFrame, url }: Sender): void {
    if (isMainFrame && originOf(url) === this.pageOrigin) return;
    throw new Error("Only the Kessaro app can use this native file operation.");
  }
}
