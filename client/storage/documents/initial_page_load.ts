import { WaitableFlag } from "#client/runtime/waitable_flag.ts";

const initialPageLoadFlag = new WaitableFlag("initialPageLoadFinish");
const flagsByKey = new Map<string, WaitableFlag>();
let listKeys: () => string[] = () => [];

// After the modules that register their keys have loaded.
setTimeout(finishOnceLoaded, 0);

/** Names what the first screen of a page waits for. To be called while the page's code loads. */
export function setInitialPageLoadKeys(list: () => string[]): void {
  listKeys = list;
}

export function markLoadedOnce(key: string): void {
  flagOf(key).set(true);
}

/** Work that can wait leaves the start of the page to what the user looks at first. */
export async function waitForInitialPageLoadFinish(): Promise<void> {
  await initialPageLoadFlag.waitUntilTrue();
}

async function finishOnceLoaded(): Promise<void> {
  for (const key of listKeys()) await flagOf(key).waitUntilTrue();
  initialPageLoadFlag.set(true);
}

function flagOf(key: string): WaitableFlag {
  let flag = flagsByKey.get(key);
  if (!flag) {
    flag = new WaitableFlag(`loadedOnceFlagMap.${key}`);
    flagsByKey.set(key, flag);
  }
  return flag;
}
