/*
 * Decides when to show the notice about a waiting write lock; the notice itself is loaded
 * separately.
 */
import type { ReactElement } from "react";
import { delayReactiveValue } from "#client/runtime/delay_reactive_value.ts";
import { tabWriteSharedLock } from "#client/storage/locks/storage_locks.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";

const Notice = lazyComponent<object>(async () => (await import("./write_lock_notice.tsx")).WriteLockNotice, null);

/** Short waits are everyday. */
const TELL_AFTER_MS = 5000;

const isWaiting = { get: () => tabWriteSharedLock.hasAwaiters.getReactive() };
/**
 * Made once for the module, so the delay of 5000 ms belongs to the wait and does not start over
 * when the indicator is mounted again.
 */
const hasWaitedLong = delayReactiveValue(isWaiting, TELL_AFTER_MS, "writeLockIndicator");

/** Shows while this window waits for another one that writes. */
export function WriteLockIndicator(): ReactElement | null {
  return hasWaitedLong.useHook() ? <Notice /> : null;
}
