import { pressInTurn } from "#client/ui/focus/held_keys.ts";

/** Longer than between two keys of somebody who writes on. */
const PAUSE_MS = 700;

/**
 * For a caret that has lost its line and is about to go into another one. What is typed until the pause was meant for the lost
 * line and goes nowhere. Enter begins a new line, so from there on it harms no other.
 */
export function whenTypingPauses(goOn: () => void): void {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const stop = () => {
    clearTimeout(timer);
    listening.abort();
  };
  const end = () => {
    stop();
    goOn();
  };
  let timer = setTimeout(end, PAUSE_MS);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]")) {
      stop();
      return;
    }
    const { ctrlKey, key, metaKey } = event;
    if (key === "Control" || key === "Meta") return;
    // A command such as that for a new document was meant for no line. Cutting and pasting were.
    if ((ctrlKey || metaKey) && key.length === 1 && !/[xv]/i.test(key)) {
      end();
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    clearTimeout(timer);
    timer = setTimeout(end, PAUSE_MS);
    if (key !== "Enter") return;
    end();
    pressInTurn([event]);
  };
  addEventListener("keydown", onKeyDown, options);
  addEventListener("pointerdown", stop, options);
}
