import { listenToHost } from "#client/runtime/window/desktop_host.ts";
import { Env } from "#libs/shared/env.ts";
import { type FixedShortcutId, fixedShortcutWith } from "../keys/fixed_keys.ts";
import { combinationsOf, type KeyPress } from "../keys/key_combinations.ts";

/**
 * The browser that shows the window has keys of its own: one closes the window at once, others print, or open tabs that
 * belong to nobody.
 */
export function keepBrowserKeysAway(): void {
  addEventListener("keydown", (event) => isBrowserKey(event) && cancelAtTheEnd(event), true);
}

const WITH_BROWSER_MENU = "input, textarea, [contenteditable=true], a[href]";

/** It offers to print the page or to view its source. Only on text it is of use: for spelling, copying and pasting. */
export function keepBrowserMenuAway(): void {
  const keepAway = (event: MouseEvent) => {
    const isOnText = event.target instanceof Element && event.target.closest(WITH_BROWSER_MENU);
    if (!isOnText && !isOnSelection(event)) event.preventDefault();
  };
  // Dialogs and menus let no event out.
  addEventListener("contextmenu", keepAway, { capture: true });
  const pasteHere = async (inOneRow: boolean) => (await import("./field_paste.ts")).pasteIntoField(inOneRow);
  listenToHost("ipcListenOnPasteWithoutFormatting", () => void pasteHere(false));
  listenToHost("ipcListenOnPasteAllInOneBullet", () => void pasteHere(true));
}

function isOnSelection({ clientX: x, clientY: y }: MouseEvent): boolean {
  const selection = getSelection();
  if (!selection?.toString()) return false;
  const rects = [...selection.getRangeAt(0).getClientRects()];
  return rects.some(({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom);
}

/** Listeners take a cancelled key for one that was dealt with. So it is cancelled where its way ends, wherever that is. */
function cancelAtTheEnd(event: KeyboardEvent): void {
  const ended = new AbortController();
  for (const place of event.composedPath()) {
    const cancel = (heard: Event) => {
      if (heard === event && !event.cancelBubble && place !== window) return;
      if (heard === event) event.preventDefault();
      ended.abort();
    };
    place.addEventListener("keydown", cancel, { signal: ended.signal });
  }
}

/** Text fields need these, and the zoom is the browser's. */
const leftToBrowser: readonly FixedShortcutId[] = [
  ...(["Undo", "Redo", "Cut", "Copy", "Paste", "PasteWithoutFormatting", "SelectAll"] as const),
  ...(["ZoomIn", "ZoomOut", "ZoomReset"] as const),
];

export function isBrowserKey(event: KeyPress): boolean {
  if (/^F\d+$/.test(event.key)) return !(Env.deploy.isDevelopment && event.key === "F12");
  if (!event.ctrlKey && !event.metaKey) return false;
  const combinations = combinationsOf(event);
  if (combinations.some((keys) => leftToBrowser.includes(fixedShortcutWith(keys)!))) return false;
  return combinations.some((keys) => /^mod\+(opt\+)?(shift\+)?.$|^mod\+shift\+delete$/.test(keys));
}
