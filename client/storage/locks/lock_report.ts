import { getHeldLockKeys } from "#client/runtime/waiting/named_locks.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { getHeldFlags } from "#libs/shared/simple_flag.ts";
import { tabWriteSharedLock } from "./storage_locks.ts";

const DEBUG_INFO_TIMEOUT_MS = 5000;

export async function lockDebugInfo(): Promise<string> {
  const isWaited = tabWriteSharedLock.hasAwaiters.triggered;
  const details = isWaited
    ? await orAfter(DEBUG_INFO_TIMEOUT_MS, tabWriteSharedLock.getDebugInfo(), () => "timeout")
    : "";
  return [
    `Held Locks: ${tabWriteSharedLock.heldByThisTab() ? "Write" : ""}`,
    `Awaiting Locks: ${isWaited ? "Write" : ""}`,
    `Awaiting Locks Info: ${details}`,
    // On lines of their own: behind a colon names with "key" would be taken for secrets.
    ["Held Lock Keys", ...getHeldLockKeys().map(kindOfLock)].join("\n  "),
    ["Held Flags", ...getHeldFlags()].join("\n  "),
  ].join("\n\n");
}

/** What follows may be a title or an address. */
const kindOfLock = (name: string) => name.split(/[:.|]/, 1)[0]!;
