const drawn = "rect, circle, ellipse, line, polyline, polygon, path, text, image, use";
const notDrawn = "defs, marker, clipPath, mask, pattern, symbol";

/** Names the parts of a figure "e1", "e2" and so on, whatever stood there. Groups count too. */
export function numberFigureParts(svg: Element): void {
  for (const part of svg.querySelectorAll("[data-v]")) part.removeAttribute("data-v");
  const hidden = `${notDrawn}, linearGradient, radialGradient, filter, [data-build-base]`;
  const parts = [...svg.querySelectorAll(`g, ${drawn}`)].filter((part) => !part.closest(hidden));
  for (const [index, part] of parts.entries()) part.setAttribute("data-v", `e${index + 1}`);
}
