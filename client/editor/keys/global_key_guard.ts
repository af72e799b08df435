import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isPopupOpen } from "#client/ui/popups/popup_hosts.ts";

const INTERACTIVE =
  'input, textarea, select, button:not(:disabled), a[href], summary, [role="button"], [role="checkbox"], [role="radio"], [contenteditable="true"]';

/** For shortcuts of the whole page that are a plain key: true where the key writes text, or works a control or a dialog. */
export function shouldIgnoreGlobalKeyEvent(event: KeyboardEvent): boolean {
  const { altKey, ctrlKey, defaultPrevented, metaKey, target } = event;
  if (defaultPrevented || metaKey || ctrlKey || altKey) return true;
  if (target instanceof HTMLElement && (target.isContentEditable || target.closest(INTERACTIVE))) return true;
  return isDialogOpen();
}

export function isDialogOpen(): boolean {
  return Tracker.nonreactive(isPopupOpen) || document.querySelector('[aria-modal="true"], dialog[open]') !== null;
}
