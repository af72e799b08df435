/*
 * Decides whether the sync dot is there at all, and loads its code separately from the rest of the
 * window. What the dot says and does is left to sync_indicator.tsx.
 */
import { type ReactElement, Suspense } from "react";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { syncStatusOf } from "#client/storage/sync/sync_status.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

export const syncingIndicatorDot = createSetting({
  key: "syncingIndicatorDot",
  syncType: SettingSyncType.Sync,
  defaultValue: true,
});

const Indicator = lazyComponent<object>(
  async () => (await import("./sync_indicator.tsx")).DocumentSidebarConnectionIndicatorDot,
);

/**
 * Suspense has no fallback here, so the place stays empty while the code loads.
 */
export function SyncDot(): ReactElement | null {
  return useReactive(shouldShowSyncingIndicatorDot, [], "SyncDot") ? (
    <Suspense>
      <Indicator />
    </Suspense>
  ) : null;
}

/** Reactive. Somebody is signed in and the knowledge base does not stay on this computer. */
function shouldShowSyncingIndicatorDot(): boolean {
  // Both are read reactively, so the dot comes and goes with the sync status and with the setting.
  return syncStatusOf() !== undefined && syncingIndicatorDot.get();
}
