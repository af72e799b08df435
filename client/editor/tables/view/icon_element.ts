/*
 * Builds an SVG element from an icon component by calling it as a plain function and copying the
 * props of what it returns.
 */
import type { Icon } from "#client/ui/icons/make_icon.tsx";

/** A drawing for code that draws without components. */
export function iconElement(icon: Icon, size: number): SVGSVGElement {
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  // Nothing renders the result, so the icon must not use hooks and must return its shapes as
  // `dangerouslySetInnerHTML`.
  const { props } = icon({ size }) as { props: Record<string, unknown> };
  const shapes = props.dangerouslySetInnerHTML as { __html: string };
  const attributes = { width: "width", height: "height", viewBox: "viewBox", fill: "fill", stroke: "stroke" };
  // `setAttribute` takes names literally, and SVG spells these with dashes.
  const dashed = { strokeWidth: "stroke-width", strokeLinecap: "stroke-linecap", strokeLinejoin: "stroke-linejoin" };
  for (const [name, attribute] of Object.entries({ ...attributes, ...dashed })) {
    if (props[name] !== undefined) svg.setAttribute(attribute, String(props[name]));
  }
  svg.ariaHidden = "true";
  svg.innerHTML = shapes.__html;
  return svg;
}
