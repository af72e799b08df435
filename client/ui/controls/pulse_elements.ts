const PULSE_MS = 1000;

/** Lets elements glow once, to show where something is. */
export function pulseElements(elements: Iterable<Element>): void {
  for (const element of [...elements]) {
    element.classList.add("pulse-blue-once");
    // Not at the animation's end: an element that is hidden meanwhile never gets there.
    setTimeout(() => element.classList.remove("pulse-blue-once"), PULSE_MS);
  }
}
