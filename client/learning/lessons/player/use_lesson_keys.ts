import { type RefObject, useEffect } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";

/** Where nobody writes or presses a button. */
export function useLessonKeys(page: RefObject<HTMLElement | null>, next: () => void, back: () => void): void {
  const press = useLatestRef((event: KeyboardEvent) => {
    const { target } = event;
    const isElsewhere = target !== document.body && !(target instanceof Node && page.current?.contains(target));
    const isUsed = (target as Element).closest("input, textarea, select, button, a, [contenteditable], [role=dialog]");
    if (isElsewhere || isUsed || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const act = { Enter: next, ArrowRight: next, ArrowLeft: back }[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press.current(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [press]);
}
