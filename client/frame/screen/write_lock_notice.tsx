/*
 * Draws the small "Waiting for Other Tab" label and, on hover, an explanation of what to do if it
 * stays.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { tabWriteSharedLock } from "#client/storage/locks/storage_locks.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ClockAddIcon } from "#client/ui/icons/icons.ts";
import { HoverPopup } from "#client/ui/popups/hover_popup.tsx";

/**
 * The label has no condition of its own: whoever renders it decides when it shows.
 */
export function WriteLockNotice(): ReactElement {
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
  // Read again here because the label follows the lock with a delay. If the wait ends while the
  // popup is open, the line about the lock goes and the advice stays.
  const isWaiting = useReactive(() => tabWriteSharedLock.hasAwaiters.getReactive(), [], "isWaitingForWriteLock");
  return (
    <div className="w-[300px] p-3 text-ui">
      <p className="font-semibold">{translate("Waiting for Other Tab")}</p>
      {isWaiting && <p>{translate("Waiting for write lock")}</p>}
      <p className="mt-2 zq-clr-content-secondary">
        {translate(
          "This message should automatically disappear. If it doesn't, please try closing all other open Kessaro tabs.",
        )}
      </p>
    </div>
  );
}
