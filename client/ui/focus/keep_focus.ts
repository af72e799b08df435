import type { MouseEvent } from "react";

/** A press on what stands around the screen leaves the keyboard where it is: with the text, or with the cards. */
export function keepFocus(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest("button")) event.preventDefault();
}
