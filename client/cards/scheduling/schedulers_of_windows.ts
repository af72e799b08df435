import { callWindowFunction } from "#client/storage/worker/window_calls.ts";
import { registerWindowFunctions } from "#client/storage/worker/window_functions.ts";
import { provide } from "#libs/shared/service.ts";
import { pluginSchedulers } from "../needs.ts";

const ROUTE = "pluginSchedulers";

/** In a window: plugins live there, and the heavy worker computes dates too. */
export function lendSchedulersToWorker(): void {
  registerWindowFunctions(ROUTE, {
    getNextSpacingInfo: (request) => pluginSchedulers().getNextSpacingInfo(request),
  });
}

/** In the heavy worker. Without an answer the card stays as it is: the built-in dates would be wrong for it. */
export function askWindowsForSchedulers(): void {
  provide(pluginSchedulers, {
    getNextSpacingInfo: ({ scheduler, history, cardId, zibId }) =>
      callWindowFunction(ROUTE, "getNextSpacingInfo", [{ scheduler, history, cardId, zibId }]) as ReturnType<
        ReturnType<typeof pluginSchedulers>["getNextSpacingInfo"]
      >,
  });
}
