import { Tracker } from "#client/runtime/signals/tracker.ts";
import { sendToHost } from "#client/runtime/window/desktop_host.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { setTheme } from "#client/ui/theme/dark_mode.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";

/** Shows the window in the theme that the user has chosen. Call it when the settings of this device have loaded. */
export function followThemeSetting(): void {
  Tracker.autorun(() => {
    const theme = UserDataStore.darkMode.get();
    setTheme(theme);
    // The page's first script reads it at the next start.
    localStorageIfAny()?.setItem("theme", JSON.stringify(theme));
    sendToHost("setDesktopMenuAppearance", theme);
  }, "theme");
}
