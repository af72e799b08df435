import type { Gigalink } from "./link/gigalink.ts";
import { TAB_CLOSED, TAB_SILENT } from "./link/shared_worker_linker.ts";

/** What every window answers to the heavy worker. */
export type WindowCommands = Record<"runTabFunction" | "workerEnds", (window: any, ...args: any[]) => any>;

export interface WindowCallOptions<T> {
  /** Ask another window when the one that was asked closes or falls silent. */
  retryIfRefDisconnected?: boolean;
  /** What to answer when no window responds, instead of failing. */
  onNoResponsiveTab?(): T;
}

let windows: Gigalink<WindowCommands> | undefined;

export function setLinkToWindows(link: Gigalink<WindowCommands>): void {
  windows = link;
}

/** In the heavy worker: has one window run a function that it registered with `registerWindowFunctions`. */
export async function callWindowFunction<T>(
  routeKey: string,
  name: string,
  args: unknown[],
  { retryIfRefDisconnected, onNoResponsiveTab }: WindowCallOptions<T> = {},
): Promise<T> {
  for (;;) {
    const [window] = windows?.getResponsiveRefs() ?? [];
    if (!window) {
      if (onNoResponsiveTab) return onNoResponsiveTab();
      throw new Error("No responsive tab");
    }
    try {
      return await windows!.sendToRef(window).runTabFunction(routeKey, name, args);
    } catch (error) {
      const isGone = error instanceof Error && (error.message === TAB_CLOSED || error.message === TAB_SILENT);
      if (!isGone || !retryIfRefDisconnected) throw error;
    }
  }
}
