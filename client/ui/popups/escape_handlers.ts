import { useEffect } from "react";
import { useLatestRef } from "../hooks/use_latest_ref.ts";

/** What Escape closes, the topmost last. */
const EscapeHandlerStack: (() => void)[] = [];

function pushEscapeHandler(handler: () => void): void {
  if (EscapeHandlerStack.length === 0) document.addEventListener("keydown", onKeyDown);
  EscapeHandlerStack.push(handler);
}

/** Removes the last registration of the handler. */
function removeEscapeHandler(handler: () => void): void {
  const index = EscapeHandlerStack.lastIndexOf(handler);
  if (index < 0) return;
  EscapeHandlerStack.splice(index, 1);
  if (EscapeHandlerStack.length === 0) document.removeEventListener("keydown", onKeyDown);
}

function runTopEscapeHandler(): void {
  EscapeHandlerStack.at(-1)?.();
}

/**
 * While the component is shown, Escape runs `handler`, unless something that opened later takes the key. Without one it is
 * left to what opened earlier.
 */
export function useEscapeHandler(handler: (() => void) | undefined): void {
  const latest = useLatestRef(handler);
  const takesKey = handler !== undefined;
  useEffect(() => {
    if (!takesKey) return undefined;
    const run = () => latest.current?.();
    pushEscapeHandler(run);
    return () => removeEscapeHandler(run);
  }, [latest, takesKey]);
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
  event.preventDefault();
  runTopEscapeHandler();
}
