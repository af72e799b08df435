/*
 * Labels the wait for another tab and explains it in a popup that opens without delay. The label
 * depends on the number of other open tabs, which is fetched after mounting, and the popup's text
 * is built by Explanation through renderContent.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { getNumOpenTabs } from "#client/storage/locks/client_id.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { ClockAddIcon } from "#client/ui/icons/icons.ts";
import { HoverPopup } from "#client/ui/popups/hover_popup.tsx";

/** A single window waits only for the worker that stores its own notes. */
export function WriteLockNotice(): ReactElement | null {
  // The 0 at the end stands for the count until the answer is there, so the label does not flash
  // up in a window that turns out to be the only one. The empty dependencies mean that tabs opened
  // later are not counted again.
  const others = useAsync(async () => (await getNumOpenTabs()).openOtherTabs, [], 0);
  if (others === 0) return null;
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
    <div className="w-[300px] p-3 text-ui">
      <p className="font-semibold">{translate("Waiting for Other Tab")}</p>
      <p>{translate("Waiting for write lock")}</p>
      <p className="mt-2 zq-clr-content-secondary">
        {translate(
          "This message should automatically disappear. If it doesn't, please try closing all other open Kessaro tabs.",
        )}
      </p>
    </div>
  );
}
