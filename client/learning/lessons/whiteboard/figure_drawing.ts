import type { BoardMotion } from "./board_motion.ts";

const DRAW_MS = 250;
const LONGEST_DRAW_MS = 1500;
const WHOLE_FIGURE_MS = 1800;
const FADE_MS = 300;

/** The opacity that a part has by itself, while the board hides it. */
const OWN_OPACITY = "data-own-opacity";

export const drawn = "path, line, polyline, polygon, rect, circle, ellipse";

export const partOf = (host: Element, id: string): SVGElement | null =>
  host.querySelector(`[data-v="${CSS.escape(id)}"]`);

/** Hides all parts of a figure, so that the tutor can draw them one after the other. */
export function prepareFigureForDrawing(host: Element, { isSketchy = false } = {}): void {
  for (const part of host.querySelectorAll<SVGElement>("[data-v]")) hide(part);
  if (isSketchy) waver(host);
}

let filters = 0;

/** The same lines, a little elsewhere twice a second. Who wants no motion sees them as they are. */
function waver(host: Element): void {
  const id = `sketchy-${++filters}`;
  host.querySelector<SVGElement>("svg")!.style.setProperty("--sketchy", `url(#${id})`);
  host.insertAdjacentHTML(
    "beforeend",
    `<svg aria-hidden="true" data-sketchy width="0" height="0" style="position:absolute">
      <filter id="${id}" x="-10%" y="-10%" width="120%" height="120%">
        <feTurbulence type="fractalNoise" baseFrequency="0.035" numOctaves="2" seed="1" result="noise">
          <animate attributeName="seed" values="1;2;3;4;5" dur="2.5s" calcMode="discrete" repeatCount="indefinite" />
        </feTurbulence>
        <feDisplacementMap in="SourceGraphic" in2="noise" scale="4" xChannelSelector="R" yChannelSelector="G" />
      </filter>
    </svg>`,
  );
}

function hide(part: SVGElement): void {
  if (!part.hasAttribute(OWN_OPACITY)) part.setAttribute(OWN_OPACITY, part.style.opacity);
  part.style.opacity = "0";
}

function show(part: SVGElement): void {
  part.style.opacity = part.getAttribute(OWN_OPACITY) ?? "";
}

const isHidden = (part: SVGElement) => part.style.opacity === "0";

/** Draws these parts, and whatever they lie in. "figure" is all of it. */
export function revealFigureParts(host: Element, ids: readonly string[], motion: BoardMotion | undefined): void {
  for (const id of ids) {
    if (id === "figure") {
      revealAll(host, () => true, motion, WHOLE_FIGURE_MS);
      continue;
    }
    const part = partOf(host, id);
    if (!part) continue;
    for (let around = part.parentElement?.closest<SVGElement>("[data-v]"); around && host.contains(around); ) {
      // What else lies in the group stays hidden by itself.
      if (isHidden(around)) show(around);
      around = around.parentElement?.closest<SVGElement>("[data-v]");
    }
    reveal(part, motion);
    for (const inner of part.querySelectorAll<SVGElement>("[data-v]")) reveal(inner, motion);
  }
}

export function hideFigureParts(host: Element, ids: readonly string[]): void {
  for (const id of ids) {
    const part = id === "figure" ? host.querySelector<SVGElement>("svg") : partOf(host, id);
    if (part) hide(part);
  }
}

/** Everything that nobody has hidden on purpose. */
export function revealRestOfFigure(
  host: Element,
  hiddenIds: ReadonlySet<string>,
  motion: BoardMotion | undefined,
): void {
  const isMeant = (part: SVGElement) => {
    for (let each: Element | null | undefined = part; each; each = each.parentElement?.closest("[data-v]")) {
      if (hiddenIds.has(each.getAttribute("data-v") ?? "")) return false;
    }
    return true;
  };
  revealAll(host, isMeant, motion, FADE_MS);
}

function revealAll(
  host: Element,
  isMeant: (part: SVGElement) => boolean,
  motion: BoardMotion | undefined,
  duration: number,
): void {
  for (const part of host.querySelectorAll<SVGElement>("[data-v]")) {
    if (!isHidden(part) || !isMeant(part)) continue;
    show(part);
    if (part.localName !== "g") motion?.animate(part, { opacity: [0, 1] }, { duration });
  }
}

function reveal(part: SVGElement, motion: BoardMotion | undefined): void {
  if (!isHidden(part)) return;
  show(part);
  if (!motion || part.localName === "g") return;
  if (part.matches(drawn) && hasPlainStroke(part)) drawStroke(part as SVGGeometryElement, motion);
  else motion.animate(part, { opacity: [0, 1] }, { duration: FADE_MS });
}

function hasPlainStroke(part: SVGElement): boolean {
  const { stroke, strokeDasharray } = getComputedStyle(part);
  return stroke !== "none" && strokeDasharray === "none";
}

/** From one end to the other; what fills the shape comes meanwhile. */
export function drawStroke(shape: SVGGeometryElement, motion: BoardMotion, duration?: number): void {
  const length = shape.getTotalLength();
  if (length === 0) return;
  const dash = `${length} ${length}`;
  motion.animate(
    shape,
    [
      { strokeDasharray: dash, strokeDashoffset: length, fillOpacity: 0 },
      { strokeDasharray: dash, strokeDashoffset: 0, fillOpacity: 1 },
    ],
    { duration: duration ?? Math.min(LONGEST_DRAW_MS, Math.max(DRAW_MS, length * 3)), easing: "ease-in-out" },
  );
}
