import { createElement, Fragment, isValidElement, type ReactNode } from "react";
import { lastingNotices } from "#client/ai_calls/needs.ts";
import { lazyFocusManager, toasts } from "#client/model/needs.ts";
import { translatedParts } from "#client/runtime/needs.ts";
import { setTrackerHookImplementation } from "#client/runtime/signals/tracker_hook.ts";
import { provide } from "#libs/shared/service.ts";
import { FocusManager } from "./focus/focus_manager.ts";
import { useReactive } from "./hooks/use_reactive.ts";
import { toast } from "./popups/toast.ts";

/** What the kit does for the rows below it. The page calls it once, before its first render. */
export function provideUiServices(): void {
  setTrackerHookImplementation(useReactive);
  provide(toasts, toast);
  provide(lastingNotices, {
    show: (id, text) => void toast.info(text, { id, autoClose: false }),
    close: toast.dismiss,
  });
  provide(lazyFocusManager, FocusManager);
  provide(translatedParts, { join: joinParts });
}

/** Text stays text as long as no part of it is an element. */
function joinParts(parts: unknown[]): ReactNode {
  if (!parts.some(isValidElement)) return parts.join("");
  return createElement(Fragment, null, ...(parts as ReactNode[]));
}
