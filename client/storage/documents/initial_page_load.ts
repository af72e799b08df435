import { NamedFlagMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { WaitableFlag } from "#client/runtime/waiting/waitable_flag.ts";

const initialPageLoadFlag = new WaitableFlag("initialPageLoadFinish");
const flagsByKey = new NamedFlagMap("loadedOnceFlagMap");
let listKeys: () => string[] = () => [];

// After the modules that register their keys have loaded.
setTimeout(finishOnceLoaded, 0);

/** Names what the first screen of a page waits for. To be called while the page's code loads. */
export function setInitialPageLoadKeys(list: () => string[]): void {
  listKeys = list;
}

export function markLoadedOnce(key: string): void {
  flagsByKey.get(key).set(true);
}

/** Work that can wait leaves the start of the page to what the user looks at first. */
export async function waitForInitialPageLoadFinish(): Promise<void> {
  await initialPageLoadFlag.waitUntilTrue();
}

async function finishOnceLoaded(): Promise<void> {
  for (const key of listKeys()) await flagsByKey.get(key).waitUntilTrue();
  initialPageLoadFlag.set(true);
}
