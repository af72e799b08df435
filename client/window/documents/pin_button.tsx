/*
 * A button that shows whether a document is pinned and switches it on a click. What it shows is
 * read reactively, so it follows a change made elsewhere too.
 */
import type { ReactElement } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PinIcon } from "#client/ui/icons/icons.ts";
import { isPinned, togglePinned } from "./open_document.ts";

/** Keeps the document in the sidebar. The pages of days have their place there. */
export function PinToSidebarButton({ zib }: { zib: ZibObject }): ReactElement | null {
  const { isOn, isOffered } = useReactive(
    () => {
      const current = zib.reactOnUpdates() ?? zib;
      const isOn = isPinned(current);
      const isDay = current.hasPowerup(BuiltInPowerupCode.DailyDocument);
      // A table gets no button for pinning, but one that is already pinned keeps it, so that it
      // can be unpinned.
      return { isOn, isOffered: !isDay && (isOn || !current.isTableView()) };
    },
    [zib],
    "PinToSidebarButton",
  );
  if (!isOffered) return null;
  return (
    <IconButton
      icon={PinIcon}
      label={isOn ? translate("Unpin From Sidebar") : translate("Pin To Sidebar")}
      shortcut={keyHintOf("PinDocument")}
      className={isOn ? "text-[var(--warning)]" : ""}
      onClick={async () => {
        // A note is made a document before it gets the pinned status, and the status waits for
        // that write.
        if (!isOn) await zib.setIsDocument(true);
        await togglePinned(zib);
      }}
    />
  );
}
