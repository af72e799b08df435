import { EventHub } from "../signals/event_hub.ts";

const CHANNEL_NAME = "refreshTriggerBroadcastChannel";

/** Another window asks this one to reload; the event is the name that it gave. */
export const refreshRequested = new EventHub<string>(CHANNEL_NAME);

let channel: BroadcastChannel | undefined;

/** Asks every other window to reload. */
export function refreshOtherTabs(debugName: string): void {
  console.log("refreshOtherTabs", debugName);
  openChannel()?.postMessage({ debugName });
}

/** Called by every window when it starts. */
export function listenForRefreshRequests(): void {
  openChannel();
}

function openChannel(): BroadcastChannel | undefined {
  if (channel || typeof BroadcastChannel === "undefined") return channel;
  channel = new BroadcastChannel(CHANNEL_NAME);
  channel.onmessage = ({ data }: MessageEvent<{ debugName: string }>) => {
    console.error(CHANNEL_NAME, data.debugName);
    refreshRequested.dispatchEvent(data.debugName);
  };
  return channel;
}
