import type { ReactElement } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { tabWriteSharedLock } from "#client/storage/locks/storage_locks.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";

const Notice = lazyComponent<object>(async () => (await import("./write_lock_notice.tsx")).WriteLockNotice, null);

/** Short waits are everyday. */
const TELL_AFTER_MS = 5000;

const name = "writeLockIndicator";
const hasWaitedLong = new ReactiveVar(false, undefined, name);
const isWaiting = () => tabWriteSharedLock.hasAwaiters.getReactive();
const timer = new NamedTimer(name, () => hasWaitedLong.set(Tracker.nonreactive(isWaiting)), TELL_AFTER_MS);
Tracker.runOnDepsChange(
  isWaiting,
  () => {
    // The end of a wait is told at once.
    hasWaitedLong.set(false);
    timer.startOrRestart();
  },
  name,
);

/** Shows while this window waits for another one that writes. */
export function WriteLockIndicator(): ReactElement | null {
  return hasWaitedLong.useHook() ? <Notice /> : null;
}
