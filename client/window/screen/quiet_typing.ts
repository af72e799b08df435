import { FastSession } from "#client/settings/fast_session.ts";

/** Controls that only the pointer needs show when it moves, and go with the next letter. */
export function keepQuietWhileTyping(): void {
  const { showUI } = FastSession;
  addEventListener("pointermove", ({ altKey, ctrlKey, metaKey, shiftKey }) => {
    if (!(altKey || ctrlKey || metaKey || shiftKey || showUI.get())) showUI.set(true);
  });
  addEventListener(
    "keydown",
    ({ key, ctrlKey, metaKey }) => {
      if (key.length === 1 && !ctrlKey && !metaKey && showUI.get()) showUI.set(false);
    },
    { capture: true },
  );
}
