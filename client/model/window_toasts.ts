import { callWindowFunction } from "#client/storage/worker/window_calls.ts";
import { registerWindowFunctions } from "#client/storage/worker/window_functions.ts";
import { provide } from "#libs/shared/service.ts";
import { toasts } from "./needs.ts";

const ROUTE = "toasts";

/** In a window: shows the messages of the heavy worker too. */
export function showToastsOfWorker(): void {
  registerWindowFunctions(ROUTE, {
    warning: (text: string) => toasts().warning(text),
    error: (text: string) => toasts().error(text),
  });
}

/** In the heavy worker, which has no screen. */
export function sendToastsToWindow(): void {
  const send = (kind: "warning" | "error") => (text: string) => {
    callWindowFunction(ROUTE, kind, [text]).catch(() => console.error(text));
  };
  provide(toasts, { warning: send("warning"), error: send("error"), success() {}, info() {} });
}
