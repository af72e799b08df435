import { type RefObject, useEffect, useLayoutEffect } from "react";
import { useLatestRef } from "../hooks/use_latest_ref.ts";

type Side = "top" | "right" | "bottom" | "left";
/** The side of the anchor, and the edge on which both meet; without one, they share their middle. */
export type Placement = Side | `${Side}-${"start" | "end"}`;

/** What a popup stands beside: an element, a box in the window, or a point such as that of a click. */
export type PopupAnchor = Element | AnchorBox | { x: number; y: number } | null;

interface AnchorBox {
  getBoundingClientRect(): DOMRect;
  /** The box changes with the size of this element. */
  element?: Element;
}

export interface PlacementOptions {
  placement: Placement;
  /** Pixels between the anchor and the popup. */
  gap: number;
  /** As wide as the anchor at least. */
  matchesAnchorWidth?: boolean;
}

interface Size {
  width: number;
  height: number;
}
interface Box extends Size {
  left: number;
  top: number;
}

/** Between the popup and the edges of the window. */
const MARGIN = 8;
const LEAST_HEIGHT = 120;

/**
 * Where a popup of this size stands, and how high it may be. It goes to the other side of the anchor where it has more
 * room there, and moves along the anchor to stay in the window.
 */
export function placeBeside(
  anchor: Box,
  popup: Size,
  window: Size,
  { placement, gap }: PlacementOptions,
): { left: number; top: number; maxHeight: number } {
  const [preferred, edge] = placement.split("-") as [Side, "start" | "end" | undefined];
  const room: Record<Side, number> = {
    top: anchor.top - gap - MARGIN,
    bottom: window.height - anchor.top - anchor.height - gap - MARGIN,
    left: anchor.left - gap - MARGIN,
    right: window.width - anchor.left - anchor.width - gap - MARGIN,
  };
  const isUpright = preferred === "top" || preferred === "bottom";
  const needed = isUpright ? popup.height : popup.width;
  const side =
    room[preferred] < needed && room[opposite[preferred]] > room[preferred] ? opposite[preferred] : preferred;

  const maxHeight = Math.max(LEAST_HEIGHT, isUpright ? room[side] : window.height - 2 * MARGIN);
  const height = Math.min(popup.height, maxHeight);
  const along = (from: number, length: number, own: number) =>
    edge === "start" ? from : edge === "end" ? from + length - own : from + (length - own) / 2;
  const before = { top: anchor.top - gap - height, left: anchor.left - gap - popup.width };
  const after = { top: anchor.top + anchor.height + gap, left: anchor.left + anchor.width + gap };

  const left = isUpright ? along(anchor.left, anchor.width, popup.width) : (side === "left" ? before : after).left;
  const top = isUpright ? (side === "top" ? before : after).top : along(anchor.top, anchor.height, height);
  return {
    left: Math.round(keepInside(left, popup.width, window.width)),
    top: Math.round(keepInside(top, height, window.height)),
    maxHeight,
  };
}

const opposite: Record<Side, Side> = { top: "bottom", bottom: "top", left: "right", right: "left" };

function keepInside(from: number, length: number, windowLength: number): number {
  return Math.max(MARGIN, Math.min(from, windowLength - length - MARGIN));
}

/**
 * Puts the layer beside its anchor before it is painted, and keeps it there while either of them moves or changes its
 * size. The layer needs a fixed position. Without an anchor it stays where it is.
 */
export function usePlacement(
  layer: RefObject<HTMLElement | null>,
  anchor: PopupAnchor,
  options: PlacementOptions,
): void {
  const place = () => {
    const element = layer.current;
    if (!element || !anchor) return;
    // A button that shows only while its picture is pointed at is away now: the popup would flee from the pointer.
    const isAway = anchor instanceof Element && anchor.getClientRects().length === 0;
    if (isAway && element.style.left) return;
    const box = "getBoundingClientRect" in anchor ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y);
    if (options.matchesAnchorWidth) element.style.minWidth = `${box.width}px`;
    const size = { width: element.offsetWidth, height: Math.max(element.offsetHeight, element.scrollHeight) };
    const { left, top, maxHeight } = placeBeside(box, size, { width: innerWidth, height: innerHeight }, options);
    Object.assign(element.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${maxHeight}px` });
  };
  const latestPlace = useLatestRef(place);
  // After every render: other content has another size, and an anchor that is a box may have moved.
  useLayoutEffect(place);

  const anchorElement = anchor instanceof Element ? anchor : anchor && "element" in anchor ? anchor.element : undefined;
  useEffect(() => {
    const placeAgain = () => latestPlace.current();
    const onScroll = ({ target }: Event) => {
      if (!(target instanceof Node && layer.current?.contains(target))) placeAgain();
    };
    const observer = new ResizeObserver(placeAgain);
    for (const element of [layer.current, anchorElement]) if (element) observer.observe(element);
    document.addEventListener("scroll", onScroll, { capture: true, passive: true });
    addEventListener("resize", placeAgain);
    return () => {
      observer.disconnect();
      document.removeEventListener("scroll", onScroll, { capture: true });
      removeEventListener("resize", placeAgain);
    };
  }, [layer, anchorElement, latestPlace]);
}
