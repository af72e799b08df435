/*
 * Holds the synced settings for the floating toolbar's fold and its hidden buttons, and works out
 * whether it is folded now.
 */
import { createSetting } from "#client/settings/setting_definition.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { useMediaQuery } from "#client/ui/hooks/breakpoints.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** Nothing until the user has chosen. */
export const floatingToolbarCollapsed = createSetting<boolean>({
  key: "floatingToolbarCollapsed",
  syncType: SettingSyncType.Sync,
});

/** The ids of buttons that the user does without. */
export const hiddenToolbarActions = createSetting<readonly string[]>({
  key: "hiddenToolbarActions",
  syncType: SettingSyncType.Sync,
  defaultValue: [],
});

/**
 * A stored choice wins, even false in a low window; only without one does the height decide.
 */
export function useIsToolbarCollapsed(): boolean {
  // Where every line counts.
  const isLowWindow = useMediaQuery("(max-height: 599px)");
  // Folded until the settings have loaded, so a toolbar the user keeps folded does not open for a
  // moment first.
  const chosen = useReactive(
    () => (UserDataStoreUtils.hasLoaded() ? floatingToolbarCollapsed.get() : true),
    [],
    "floatingToolbarCollapsed",
  );
  return chosen ?? isLowWindow;
}
