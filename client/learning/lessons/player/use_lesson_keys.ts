import { type RefObject, useEffect } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";

const takesArrows =
  "input, textarea, select, [contenteditable], [role=dialog], [role=slider], [role=radiogroup], [role=menu], [role=tablist]";
/** The bar above the page, where the lesson's menu is: it has the keyboard once the menu has closed. */
const BAR_ABOVE = "header[data-window-region]";

/** Where nobody writes or presses a button. After a press on "Next" or in the menu the arrows lead on, and back. */
export function useLessonKeys(page: RefObject<HTMLElement | null>, next: () => void, back: () => void): void {
  const press = useLatestRef((event: KeyboardEvent) => {
    const { target } = event;
    // With the bar below the page.
    const lesson = page.current?.parentElement;
    const isElsewhere =
      target !== document.body && !lesson?.contains(target as Node) && !(target as Element).closest?.(BAR_ABOVE);
    const isUsed = (target as Element).closest(event.key === "Enter" ? `${takesArrows}, button, a` : takesArrows);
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
