/*
 * Keeps the graph's colours as CSS for the legend and turns them into plain values for the worker,
 * which has no document in which to resolve CSS variables. What is painted comes out as packed
 * numbers, what is written in names stays a CSS colour.
 */
import type { GraphLook } from "./scene/messages.ts";
import type { Color } from "./scene/pixel_painter.ts";

/** The theme's colours, as the worker needs them. In the order of `GraphNodeKind`. */
const hueOfKind = ["blue", "purple", "green", "gray", "orange", "yellow", "gray"];
const GROUND_IN_DARK_MODE = "#222226";

export const groundOf = (isDark: boolean) => (isDark ? GROUND_IN_DARK_MODE : "var(--background-primary)");
export const colorOfKind = (kind: number) => `var(--hue-${hueOfKind[kind]})`;
export const colorsOfLinks = {
  references: "var(--hue-blue)",
  tags: "var(--hue-green)",
  parents: "var(--border-strong)",
};

/** Reads them where the element stands. */
export function readGraphLook(element: HTMLElement, isDark: boolean): GraphLook {
  // A variable gets its value only on an element in the document, so the probe has to stay
  // attached until the last colour is read.
  const probe = document.createElement("span");
  element.append(probe);
  const context = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const toCss = (color: string) => {
    probe.style.color = color;
    return getComputedStyle(probe).color;
  };
  const toNumber = (color: string): Color => {
    context.fillStyle = toCss(color);
    context.fillRect(0, 0, 1, 1);
    const [red, green, blue] = context.getImageData(0, 0, 1, 1).data;
    // Packed as 0xRRGGBB: the bytes 34, 34, 38 of the dark ground become 0x222226.
    return (red! << 16) | (green! << 8) | blue!;
  };
  const look: GraphLook = {
    ground: toNumber(groundOf(isDark)),
    kinds: hueOfKind.map((_, kind) => toNumber(colorOfKind(kind))),
    links: {
      references: toNumber(colorsOfLinks.references),
      tags: toNumber(colorsOfLinks.tags),
      parents: toNumber(colorsOfLinks.parents),
    },
    halo: toNumber("var(--background-accent)"),
    label: toCss("var(--content-secondary)"),
    strongLabel: toCss("var(--content-primary)"),
    labelOutline: toCss(groundOf(isDark)),
  };
  probe.remove();
  return look;
}
