import { translate } from "#client/runtime/translate.ts";
import { lentViews } from "../needs.ts";
import { closePopup, setPopupContent } from "./popup_hosts.ts";
import { type ToastOptions, toast } from "./toast.ts";

/** A build may be without support. */
export const isSupportOffered = (): boolean => lentViews().MessageSupport !== undefined;

/** Asks what the trouble is, and leads to somebody who can help. */
export function contactSupport(): void {
  const { MessageSupport } = lentViews();
  if (!MessageSupport) return;
  // Nothing that is typed from now on belongs into a note.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  setPopupContent(<MessageSupport onClose={() => void closePopup()} />, { title: translate("Contact support") });
}

/** For a failure that nobody foresaw. */
export function showContactSupportToast(text: string, options?: ToastOptions): void {
  const action = isSupportOffered() ? { label: translate("Contact support"), run: contactSupport } : undefined;
  toast.error(text, { action, ...options });
}
