/*
 * Keeps a waitable flag in step with the browser's network events and tells listeners when the
 * network returns.
 */
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";

/** A backend on this computer is there without any network. */
const needsNetwork = !/^https?:\/\/(localhost|127\.|\[::1\])/.test(backendBaseUrl);

/**
 * Only an explicit false starts it as offline; without a navigator it starts as true.
 */
export const onlineFlag = new WaitableFlag("online", !needsNetwork || globalThis.navigator?.onLine !== false);
export const backOnlineEvent = new EventHub<void>("backOnline");

if (needsNetwork && typeof globalThis.addEventListener === "function") {
  globalThis.addEventListener("offline", () => onlineFlag.set(false));
  globalThis.addEventListener("online", () => {
    // Set before the event, so that its listeners already find the flag true.
    onlineFlag.set(true);
    backOnlineEvent.dispatchEvent();
  });
}
