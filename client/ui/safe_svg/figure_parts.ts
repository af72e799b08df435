const drawn = "rect, circle, ellipse, line, polyline, polygon, path, text, image, use";
const notDrawn = "defs, marker, clipPath, mask, pattern, symbol";

/** Names the parts of a figure "e1", "e2" and so on, whatever stood there. Groups count too. */
export function numberFigureParts(svg: Element): void {
  for (const part of svg.querySelectorAll("[data-v]")) part.removeAttribute("data-v");
  const hidden = `${notDrawn}, linearGradient, radialGradient, filter, [data-build-base]`;
  const parts = [...svg.querySelectorAll(`g, ${drawn}`)].filter((part) => !part.closest(hidden));
  for (const [index, part] of parts.entries()) part.setAttribute("data-v", `e${index + 1}`);
}

function listDrawableShapes(root: Element): SVGGraphicsElement[] {
  return [...root.querySelectorAll<SVGGraphicsElement>(drawn)].filter((shape) => !shape.closest(notDrawn));
}

interface ShapeBox {
  x: number;
  y: number;
  right: number;
  bottom: number;
}

/** Where the shape lies, in the units of its drawing. That must be in the page. */
function measureShapeBox(svg: SVGSVGElement, shape: SVGGraphicsElement): ShapeBox {
  const { x, y, width, height } = shape.getBBox();
  const matrix = svg.getScreenCTM()?.inverse().multiply(shape.getScreenCTM()!);
  const corners = [
    [x, y],
    [x + width, y],
    [x, y + height],
    [x + width, y + height],
  ].map(([left, top]) => new DOMPoint(left, top).matrixTransform(matrix));
  const [across, down] = [corners.map((point) => point.x), corners.map((point) => point.y)];
  return { x: Math.min(...across), y: Math.min(...down), right: Math.max(...across), bottom: Math.max(...down) };
}

/** A ground is drawn before everything else. */
const FIRST_SHAPES = 3;
const GROUND_SHARE = 0.85;

/**
 * Marks a drawing that brings a dark ground of its own: it is meant to be seen as it is, in every theme. Called once it stands in the
 * page, and before parts of it are hidden.
 */
export function markDarkGround(place: HTMLElement): void {
  const svg = place.querySelector("svg");
  if (!svg) return;
  const { width, height } = svg.viewBox.baseVal?.width ? svg.viewBox.baseVal : svg.getBoundingClientRect();
  const ground = listDrawableShapes(svg)
    .filter(({ localName }) => localName !== "text")
    .slice(0, FIRST_SHAPES)
    .findLast((shape) => {
      const { x, y, right, bottom } = measureShapeBox(svg, shape);
      return (right - x) * (bottom - y) >= GROUND_SHARE * width * height;
    });
  svg.toggleAttribute("data-is-dark", !!ground && isDark(fillOf(svg, ground)));
}

/** Of a gradient its first colour. */
function fillOf(svg: SVGSVGElement, shape: Element): string {
  const { fill, fillOpacity, opacity } = getComputedStyle(shape);
  if (Number(fillOpacity) * Number(opacity) < 0.5) return "none";
  const gradient = /#([^"')]+)/.exec(fill)?.[1];
  const stop = gradient && svg.querySelector(`#${CSS.escape(gradient)} stop`);
  return stop ? getComputedStyle(stop).stopColor : fill;
}

function isDark(colour: string): boolean {
  const [red, green, blue, alpha = 1] = (colour.match(/[\d.]+/g) ?? []).map(Number);
  return blue !== undefined && alpha > 0.5 && 0.299 * red! + 0.587 * green! + 0.114 * blue < 110;
}
