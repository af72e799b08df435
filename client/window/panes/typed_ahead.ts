import { countAsHeld, keepPressed, repeatInTurn } from "#client/ui/focus/held_keys.ts";

/** After this the keys were meant for something that does not come. */
const GIVE_UP_MS = 10_000;

let isKeeping = false;

function hasCaret(element: EventTarget | null): boolean {
  return element instanceof HTMLElement && element.isContentEditable;
}

/**
 * Keeps what is pressed and pasted from now on until a text has the caret, and does it there: who calls for a new document
 * goes on at once, while that is still on its way to the screen. Until `isThere`, the caret is in a text that is not meant: a popup may
 * have given it back.
 */
export function keepTypedKeys(isThere: () => boolean = () => true): void {
  if (isKeeping) return;
  isKeeping = true;
  const pressed: (() => void)[] = [];
  const listening = new AbortController();
  countAsHeld(pressed, listening.signal);
  const options = { capture: true, signal: listening.signal };
  const stop = () => {
    isKeeping = false;
    clearTimeout(timer);
    listening.abort();
  };
  const write = () => {
    if (listening.signal.aborted || !isThere() || !hasCaret(document.activeElement)) return;
    stop();
    repeatInTurn(pressed);
  };
  const timer = setTimeout(stop, GIVE_UP_MS);

  addEventListener("pointerdown", stop, options);
  keepPressed(listening.signal, (again) => pressed.push(again) > 0);
  addEventListener(
    "focusin",
    ({ target }) => {
      // The caret is set right after the focus.
      if (hasCaret(target)) queueMicrotask(write);
    },
    options,
  );
}
