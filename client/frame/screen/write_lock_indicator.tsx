import type { ReactElement } from "react";
import { delayReactiveValue } from "#client/runtime/delay_reactive_value.ts";
import { translate } from "#client/runtime/translate.ts";
import { tabWriteSharedLock } from "#client/storage/locks/storage_locks.ts";
import { ClockAddIcon } from "#client/ui/icons/icons.ts";
import { HoverPopup } from "#client/ui/popups/hover_popup.tsx";

/** Short waits are everyday. */
const TELL_AFTER_MS = 5000;

const isWaiting = { get: () => tabWriteSharedLock.hasAwaiters.getReactive() };
const hasWaitedLong = delayReactiveValue(isWaiting, TELL_AFTER_MS, "writeLockIndicator");

/** Shows while this window waits for another one that writes. */
export function WriteLockIndicator(): ReactElement | null {
  if (!hasWaitedLong.useHook()) return null;
  return (
    <HoverPopup openDelay={0} placement="bottom-end" renderContent={() => <Explanation />}>
      <span
        role="status"
        className="flex h-[30px] shrink-0 items-center gap-1.5 px-2 text-sm zq-clr-content-tertiary"
        data-test="write-lock-indicator"
      >
        <ClockAddIcon size={14} />
        {translate("Waiting for Other Tab")}
      </span>
    </HoverPopup>
  );
}

function Explanation(): ReactElement {
  return (
    <p className="w-[300px] p-3 text-ui zq-clr-content-secondary">
      {translate(
        "This message should automatically disappear. If it doesn't, please try closing all other open Kessaro tabs.",
      )}
    </p>
  );
}
