/*
 * Opens and closes the settings page as a large popup. Both ways first ask whether the page is the
 * one shown, so a plain open does not replace it and a close leaves other popups alone.
 */
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { closePopup, isComponentShownInPopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { SettingsPage, type SettingsPageProps } from "./settings_page.tsx";

export function openSettingsPopup(pane?: string, state?: SettingsPageProps["state"], search?: string): void {
  const isAsked = pane !== undefined || state !== undefined || search !== undefined;
  // Only a call without pane, state and search stops here. Any of them sets the content anew, even
  // if the page is already up.
  if (!isAsked && isComponentShownInPopup(SettingsPage)) return;
  void recordUsage("SettingsOpened", { pane });
  // As any cancelled dialog, it gives the focus back.
  const close = () => void closePopup(true, true);
  setPopupContent(<SettingsPage {...{ pane, state, search }} onClose={close} />, {
    "aria-label": translate("Settings"),
    "data-test": "settings",
    size: "lg",
    className: "h-full",
    contentClassName: "",
    // The panes scroll by themselves.
    bottomSheetProps: { height: "100%", headerOnlyDrag: true, contentStyle: { padding: 0, overflow: "hidden" } },
  });
}

export async function closeSettings(): Promise<void> {
  if (isComponentShownInPopup(SettingsPage)) await closePopup();
}
