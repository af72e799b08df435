/*
 * Carries the menu between two processes: a request goes out, the groups come back as a message,
 * and a chosen entry sends its id.
 */
import { translate } from "#client/runtime/translate.ts";
import { listenToHost, sendToHost } from "#client/runtime/window/desktop_host.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { isPopupOpen } from "#client/ui/popups/popup_hosts.ts";
import type { ApplicationMenuItem } from "#libs/shared/ipc_channels.ts";
import { onAltAlone } from "./alt_key.ts";

/** The windows have no menu bar. Alt shows the menu that the main process holds, in the window's corner. */
export function offerApplicationMenu(): void {
  // While a popup is open, Alt requests nothing.
  onAltAlone(() => isPopupOpen() || sendToHost("requestApplicationMenu"));
  listenToHost("ipcListenOnApplicationMenu", (groups) => {
    // Every group brings a divider in front, and the slice below drops the first: [a, b] and [c]
    // become a, b, divider, c.
    const entries = groups.flatMap((items): MenuEntry[] => ["divider", ...items.map(toEntry)]);
    showMenu({ x: 8, y: 6 }, entries.slice(1));
  });
}

function toEntry({ id, label, accelerator }: ApplicationMenuItem): MenuEntry {
  return {
    label: translate(label),
    shortcut: accelerator?.replace("CommandOrControl", "Mod"),
    disabled: id === undefined,
    // An entry without an id is disabled, and sends nothing.
    action: () => id && sendToHost("runApplicationMenuItem", id),
  };
}
