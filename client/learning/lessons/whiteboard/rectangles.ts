export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The smallest one that holds both. */
export function joined(a: Rect, b: Rect): Rect {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)];
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  };
}

/** Where an element lies within another one, whatever the zoom. */
export function rectWithin(place: HTMLElement, element: Element): Rect {
  const [outer, inner] = [place.getBoundingClientRect(), element.getBoundingClientRect()];
  const scale = place.offsetWidth ? outer.width / place.offsetWidth : 1;
  return {
    x: (inner.left - outer.left) / scale,
    y: (inner.top - outer.top) / scale,
    width: inner.width / scale,
    height: inner.height / scale,
  };
}
