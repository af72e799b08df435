/**
 * The element inside a carrier: tooltips and menus put a span without a box around what they belong to, one perhaps
 * around the other.
 */
export function carriedElement(carrier: Element | null): Element | null {
  let element = carrier;
  while (element?.classList.contains("contents")) element = element.firstElementChild;
  return element;
}
