/*
 * Gives each state of syncing its short text, used as the heading of the sync panel and as the
 * spoken label of the dot.
 */
import { translate } from "#client/runtime/translate.ts";
import type { SyncTrouble } from "#client/storage/sync/sync_status.ts";

/**
 * Any trouble stands for itself; the two words added here cover the times without one.
 */
export type SyncLook = SyncTrouble | "synced" | "syncing";

/** How it stands, in a few words. */
export function textOfSync(current: SyncLook): string {
  // There is no default on purpose of the type check: a look without a text leaves a path that
  // returns no string.
  switch (current) {
    case "synced":
      return translate("Everything is synced");
    case "syncing":
      return translate("Syncing");
    case "offline":
      return translate("Not connected");
    // These three share a heading, and adviceOn() in the panel tells the clock apart from the
    // server.
    case "throttled":
    case "error":
    case "clock":
      return translate("Syncing has to wait");
    case "blocked":
      return translate("A firewall blocks the syncing");
    case "tooLarge":
      return translate("A note is too large to sync");
    case "signIn":
      return translate("Please sign in again");
    case "noAccess":
      return translate("No access to this knowledge base");
    case "upgrade":
      return translate("Please update Kessaro");
  }
}
