import type { KeyboardEvent } from "react";
import { scrollerAround } from "../display/virtual_rows.tsx";

const ROWS = "[data-row]";

/** The arrow keys lead from row to row, whatever stands between them. */
export function moveBetweenRows(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
  const rows = rowsIn(event.currentTarget);
  const at = rows.indexOf(event.target as HTMLElement);
  if (step === 0 || at < 0 || event.altKey || event.defaultPrevented) return;
  event.preventDefault();
  rows[at + step]?.focus();
}

/** For a list of any length: Home and End lead to its ends, and the Tab key out of it rather than through all of it. */
export function moveInLongList(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: list, key, shiftKey, target } = event;
  if (!(target instanceof Element && target.matches(ROWS))) return;
  if (key === "Tab") {
    // The browser goes on from there.
    rowsIn(list)
      .at(shiftKey ? 0 : -1)
      ?.focus({ preventScroll: true });
  } else if (key === "Home" || key === "End") {
    event.preventDefault();
    const view = scrollerAround(list);
    view.scrollTop = key === "Home" ? 0 : view.scrollHeight;
    // The rows of that end are drawn in the next frame.
    requestAnimationFrame(() =>
      setTimeout(() =>
        rowsIn(list)
          .at(key === "Home" ? 0 : -1)
          ?.focus(),
      ),
    );
  }
}

function rowsIn(element: HTMLElement): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(ROWS)];
}
