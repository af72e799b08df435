import { WaitableFlag } from "#client/runtime/waitable_flag.ts";
import { getDatabaseCache } from "../documents/database_cache.ts";
import { setDatabaseError } from "../jobs/database_error.ts";

type Message = { event: "closeTabs" | "closing" | "closed" };

const LONGEST_ANSWER_MS = 200;
const LONGEST_FLUSH_MS = 5000;

/** False until no other window writes to the database any more. */
export const isOnlyWindowFlag = new WaitableFlag("isOnlyWindow", true);

/**
 * Where pages have no heavy worker, each would write over what the others hold. So the newest goes on alone: the others store
 * what they have and stop.
 */
export function becomeOnlyWindow(): void {
  isOnlyWindowFlag.set(false);
  const channel = new BroadcastChannel("closeOtherTabsChannel");
  const post = (event: Message["event"]) => channel.postMessage({ event } satisfies Message);
  let closing = 0;
  const goOn = () => isOnlyWindowFlag.set(true);
  channel.addEventListener("message", async ({ data }: MessageEvent<Message>) => {
    if (data.event === "closing") closing++;
    else if (data.event === "closed" && --closing === 0) goOn();
    else if (data.event === "closeTabs") {
      post("closing");
      await getDatabaseCache()
        .flushToDatabaseStore("closeTabs")
        .catch(() => {});
      setDatabaseError("Need to refresh tabs broadcast", undefined, undefined, { source: "close_tabs_broadcast" });
      post("closed");
    }
  });
  post("closeTabs");
  setTimeout(() => closing === 0 && goOn(), LONGEST_ANSWER_MS);
  setTimeout(goOn, LONGEST_FLUSH_MS);
}
