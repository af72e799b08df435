/** After this the keys were meant for something that does not come. */
const GIVE_UP_MS = 3000;

let isWaiting = false;

/**
 * Keeps what is typed from now on until a text has the caret, and writes it there: who calls for a new document types on
 * at once, while that is still on its way to the screen.
 */
export function keepTypedKeys(): void {
  if (isWaiting) return;
  isWaiting = true;
  const typed: string[] = [];
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const stop = () => {
    isWaiting = false;
    clearTimeout(timer);
    listening.abort();
  };
  const timer = setTimeout(stop, GIVE_UP_MS);

  addEventListener("pointerdown", stop, options);
  addEventListener(
    "keydown",
    (event) => {
      if (event.ctrlKey || event.metaKey || event.altKey || (event.key.length !== 1 && event.key !== "Enter")) return;
      event.preventDefault();
      event.stopPropagation();
      typed.push(event.key);
    },
    options,
  );
  addEventListener(
    "focusin",
    ({ target }) => {
      if (!(target instanceof HTMLElement && target.isContentEditable)) return;
      stop();
      // The caret is set right after the focus.
      queueMicrotask(() => typed.forEach(typeKey));
    },
    options,
  );
}

function typeKey(key: string): void {
  // As from the keyboard: the editors hear of it by their usual events.
  if (key !== "Enter") document.execCommand("insertText", false, key);
  else document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
}
