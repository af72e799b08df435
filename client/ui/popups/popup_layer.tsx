import { type ReactElement, Suspense } from "react";
import { CenteredSpinner } from "../controls/spinner.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { OpenQuestions } from "./confirm_user.tsx";
import { ShownMenu } from "./context_menu.tsx";
import { Dialog } from "./dialog.tsx";
import { RunningTasks } from "./loading_popup.tsx";
import { closePopup, openPopups, type PopupHostId } from "./popup_hosts.ts";
import { Toasts } from "./toasts.tsx";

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
  if (!open) return null;
  const { title, size, footer, className, allowClickOutsideToCancel, allowCloseButtonToCancel } = open.options;
  return (
    <Dialog
      title={title}
      size={size}
      footer={footer}
      className={className}
      aria-label={open.options["aria-label"]}
      data-test={open.options["data-test"]}
      hasCloseButton={allowCloseButtonToCancel}
      closesOnPressOutside={allowClickOutsideToCancel}
      onClose={() => closePopup(true, true, hostId)}
    >
      <Suspense fallback={<CenteredSpinner />}>{open.content}</Suspense>
    </Dialog>
  );
}
