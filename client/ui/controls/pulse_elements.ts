/** Lets elements glow once, to show where something is. */
export function pulseElements(elements: Iterable<Element>): void {
  for (const element of [...elements]) {
    element.classList.add("pulse-blue-once");
    element.addEventListener("animationend", () => element.classList.remove("pulse-blue-once"), { once: true });
  }
}
