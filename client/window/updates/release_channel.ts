import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** Which versions this computer gets. The page of the next start goes by it too. */
export type ReleaseChannel = "Normal" | "Beta" | "Alpha";

const KEY = "desktopAppChannel";
/** From the time when there was only one other channel. */
const BETA_SWITCH = "desktopAppBetaChannel";

export const releaseChannel = new ReactiveVar(storedChannel(), Object.is, "releaseChannel");

export function storeReleaseChannel(channel: ReleaseChannel): void {
  const storage = localStorageIfAny();
  storage?.setItem(KEY, channel);
  storage?.removeItem(BETA_SWITCH);
  releaseChannel.set(channel);
}

function storedChannel(): ReleaseChannel {
  const channel = readLocalStorage(KEY);
  if (channel === "Beta" || channel === "Alpha") return channel;
  return readLocalStorage(BETA_SWITCH) === "true" ? "Beta" : "Normal";
}
