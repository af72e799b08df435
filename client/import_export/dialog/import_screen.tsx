import { translate } from "#client/runtime/translate.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { closePopup, PopupHostId, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { isRestoring } from "../writing/importing_state.ts";
import { ImportProgress } from "./import_progress.tsx";

const QUIET_MS = 2000;
let typing = new AbortController();

/**
 * While another window imports, this one can read little: it shows how far that is, and nothing closes it before its end. What is open
 * can be written in all the while, so it stays away from who types, and from a caret in a text: people think for longer than any pause.
 */
export function showImportScreen(): void {
  typing.abort();
  typing = new AbortController();
  const { signal } = typing;
  let timer: ReturnType<typeof setTimeout>;
  const waitAnew = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (isWritingOutside(null) && !isRestoring()) return waitAnew();
      typing.abort();
      openScreen();
    }, QUIET_MS);
  };
  signal.addEventListener("abort", () => clearTimeout(timer));
  window.addEventListener("keydown", waitAnew, { capture: true, signal });
  waitAnew();
}

function openScreen(): void {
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

export function hideImportScreen(): Promise<void> {
  typing.abort();
  return closePopup(true, false, PopupHostId.IMPORT_SCREEN);
}
