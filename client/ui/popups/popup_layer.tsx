/*
 * Draws what is open in `openPopups`, along with menus, questions, running tasks and toasts. The
 * layer reads just the ids of the open hosts; each host reads its own entry and shows it as a
 * sheet or a dialog, as was settled when it opened. Closing goes back through `closePopup`, and
 * the host disappears once its entry is gone.
 */
import type { ReactElement } from "react";
import { flushSync } from "react-dom";
import { LoadingPlace, lazyComponent } from "../controls/lazy_component.ts";
import { CenteredSpinner } from "../controls/spinner.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { OpenQuestions } from "./confirm_user.tsx";
import { ShownMenu } from "./context_menu.tsx";
import { Dialog, type DialogSize } from "./dialog.tsx";
import { RunningTasks } from "./loading_popup.tsx";
import { closePopup, openPopups, type PopupHostId, type PopupOptions } from "./popup_hosts.ts";
import { Toasts } from "./toasts.tsx";

const BottomSheetHost = lazyComponent(async () => (await import("../sheets/bottom_sheet.tsx")).BottomSheetHost, null);

/** Everything that opens above the page without a place in a screen. The page has it once, beside its screens. */
export function PopupLayer(): ReactElement {
  const hostIds = useReactive(() => openPopups.keys(), [], "PopupLayer");
  return (
    <>
      {hostIds.map((hostId) => (
        <PopupHost key={hostId} hostId={hostId} />
      ))}
      <ShownMenu />
      <OpenQuestions />
      <RunningTasks />
      <Toasts />
    </>
  );
}

function PopupHost({ hostId }: { hostId: PopupHostId }): ReactElement | null {
  const open = useReactive(() => openPopups.get(hostId), [hostId], "PopupHost");
  // A `getTitle` that gives null or undefined falls back to `title`. The hook stands before the
  // early return because React needs the same hooks at each render.
  const title = useReactive(() => open?.options.getTitle?.() ?? open?.options.title, [open], "PopupHost.title");
  if (!open) return null;
  const options = { ...open.options, title, size: sizeOf(open.options) };
  const { allowClickOutsideToCancel, allowCloseButtonToCancel, mayCancel, ...look } = options;
  const content = <LoadingPlace fallback={<CenteredSpinner />}>{open.content}</LoadingPlace>;
  const cancel = () => {
    // `closePopup` does not look at `mayCancel` itself, so running work has to be respected here.
    if (mayCancel?.() === false) return;
    // Has to come before `closePopup`, which looks for a close question as soon as it is called.
    readFieldWithCaret();
    void closePopup(true, true, hostId);
  };
  // The key differs for each content, so a content that follows another in the same host is
  // mounted afresh.
  return open.isInBottomSheet ? (
    <BottomSheetHost key={open.key} options={options} onClose={cancel}>
      {content}
    </BottomSheetHost>
  ) : (
    <Dialog
      key={open.key}
      {...look}
      hasCloseButton={allowCloseButtonToCancel}
      closesOnPressOutside={allowClickOutsideToCancel}
      onClose={cancel}
    >
      {content}
    </Dialog>
  );
}

/** Some fields tell of what was typed as they are left. The form could not ask about it otherwise. */
function readFieldWithCaret(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement)) return;
  // Renders what the blur handlers have set before going on; the focus then returns, as the user
  // may refuse to close.
  flushSync(() => field.blur());
  field.focus();
}

/**
 * The first that is set wins: `fullScreen` with `overrideDimensions` gives "fullScreen". With none
 * of them the dialog gets undefined.
 */
function sizeOf({ size, fullScreen, fullPagePopup, overrideDimensions }: PopupOptions): DialogSize | undefined {
  return size ?? (fullScreen ? "fullScreen" : fullPagePopup ? "page" : overrideDimensions ? "content" : undefined);
}
