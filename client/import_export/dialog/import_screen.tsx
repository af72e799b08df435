import { translate } from "#client/runtime/translate.ts";
import { closePopup, PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { ImportProgress } from "./import_progress.tsx";

/** While another window imports, this one can read nothing: it shows how far that is, and nothing closes it before its end. */
export function showImportScreen(): void {
  const options = {
    title: translate("Import"),
    width: 480,
    size: "content",
    forcePopup: true,
    allowCloseButtonToCancel: false,
    mayCancel: () => false,
  } as const;
  setPopupContent(<ImportProgress />, options, PopupHostId.IMPORT_SCREEN);
}

export const hideImportScreen = () => closePopup(true, false, PopupHostId.IMPORT_SCREEN);
