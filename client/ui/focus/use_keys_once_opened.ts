import { type RefObject, useEffect } from "react";
import { isWritingOutside } from "./writing_outside.ts";

/** For a source that has just opened: its keys scroll at once. Whoever writes beside it goes on there. */
export function useKeysOnceOpened(scroller: RefObject<HTMLElement | null>, takesFocus?: () => boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is asked once
  useEffect(() => {
    if (takesFocus?.() && !isWritingOutside(null)) scroller.current?.focus({ preventScroll: true });
  }, []);
}
