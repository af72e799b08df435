/*
 * Shows an error banner for as long as whyDiskRefuses gives a reason, and nothing otherwise. It is
 * read reactively, so the banner comes and goes without a reload.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { whyDiskRefuses } from "#client/storage/sqlite/refused_writes.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";

/** While the disk takes nothing, only open windows hold what was written since. */
export function RefusedWritesNotice(): ReactElement | null {
  const refusal = useReactive(() => whyDiskRefuses(), [], "whyDiskRefuses");
  if (!refusal) return null;
  // Only "full" asks the user to make room; any other reason gets the general text about a disk
  // that cannot be written.
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={
        refusal === "full"
          ? translate(
              "Your disk is full, so your latest changes are not saved yet. Make some room and keep this window open.",
            )
          : translate("Your disk cannot be written, so your latest changes are not saved yet. Keep this window open.")
      }
      dataTest="refused-writes-banner"
    />
  );
}
