import { useSyncExternalStore } from "react";

/** Of the keyboard on a touch screen, in pixels. It covers the page without making it smaller. */
export const useKeyboardHeight = (): number => useSyncExternalStore(followViewport, readKeyboardHeight);

function followViewport(listener: () => void): () => void {
  visualViewport?.addEventListener("resize", listener);
  return () => visualViewport?.removeEventListener("resize", listener);
}

function readKeyboardHeight(): number {
  return visualViewport ? Math.max(0, Math.round(innerHeight - visualViewport.height * visualViewport.scale)) : 0;
}
