/*
 * Draws two scroll bars for a canvas with bounds and lets them be dragged. `trackOf` works out
 * length and offset of a thumb from the zoom module and the store; both the placing and the
 * dragging use it. Dragging doesn't move the thumb itself: it pans the view, and the thumb follows
 * through the listener on moves.
 */
import { type PointerEvent, type ReactElement, useEffect, useRef } from "react";
import type { DrawingCanvasController } from "../canvas/controller.ts";

/**
 * Keeps the thumb big enough to grab on long canvases.
 */
const SHORTEST_THUMB = 24;

/** How much of the pages is in view, and where. Written without a render, in the frames of a scroll. */
export function ScrollBars({ controller }: { controller: DrawingCanvasController }): ReactElement {
  return (
    <>
      <ScrollBar controller={controller} axis="y" />
      <ScrollBar controller={controller} axis="x" />
    </>
  );
}

function ScrollBar({ controller, axis }: { controller: DrawingCanvasController; axis: "x" | "y" }): ReactElement {
  const thumb = useRef<HTMLDivElement>(null);
  // The last pointer position along the axis in window pixels, or undefined while nothing is
  // dragged.
  const grabbedAt = useRef<number>(undefined);
  const { zoomModule, store } = controller;
  const isUpright = axis === "y";

  useEffect(() => {
    const place = () => {
      const element = thumb.current!;
      const track = trackOf(controller, axis);
      element.hidden = !track;
      if (!track) return;
      element.style[isUpright ? "height" : "width"] = `${track.length}px`;
      element.style.translate = isUpright ? `0 ${track.offset}px` : `${track.offset}px 0`;
    };
    // Placed once right away, as the element starts hidden and the listeners speak up on changes.
    place();
    const stop = [zoomModule.moves.addListener(place), store.pageChanges.addListener(place)];
    return () => {
      for (const each of stop) each();
    };
  }, [controller, zoomModule, store, axis, isUpright]);

  const drag = (event: PointerEvent) => {
    const track = trackOf(controller, axis);
    const at = isUpright ? event.clientY : event.clientX;
    if (grabbedAt.current === undefined || !track) return;
    // Turns the way of the thumb into the way of the view. With a room of 400, a range of 1200 and
    // zoom 2, dragging by 10 pixels pans by 10 / 400 * 1200 * 2 = 60.
    const pixels = ((at - grabbedAt.current) / track.room) * track.range * zoomModule.zoomLevel;
    // The next move counts from here, so each one pans by its own small step.
    grabbedAt.current = at;
    zoomModule.panBy(isUpright ? 0 : pixels, isUpright ? pixels : 0);
  };
  return (
    <div
      ref={thumb}
      hidden
      aria-hidden
      data-test={`Canvas Scrollbar ${axis}`}
      onPointerDown={(event) => {
        // With the pointer captured, moves keep arriving when it slips off the narrow bar.
        event.currentTarget.setPointerCapture(event.pointerId);
        grabbedAt.current = isUpright ? event.clientY : event.clientX;
      }}
      onPointerMove={drag}
      onPointerUp={() => {
        grabbedAt.current = undefined;
      }}
      className={`absolute p-[3px] ${isUpright ? "top-0 right-0 w-[11px]" : "bottom-0 left-0 h-[11px]"}`}
    >
      <div className="size-full rounded-full bg-(--border-strong) hover:bg-(--border-control)" />
    </div>
  );
}

/** Nothing where all is in view, or the canvas has no end. */
function trackOf({ zoomModule, store }: DrawingCanvasController, axis: "x" | "y") {
  const bounds = store.getBounds();
  if (bounds.type === "infinite") return undefined;
  const { minPoint, maxPoint } = zoomModule.getBoundMinMaxPoints();
  const range = maxPoint[axis] - minPoint[axis];
  const visible = axis === "y" ? zoomModule.canvasHeight : zoomModule.canvasWidth;
  const content = (axis === "y" ? bounds.height : bounds.width) * zoomModule.zoomLevel;
  // The range is a divisor below, so it has to be above zero. A view that shows more than 98
  // percent of the content gets no bar either.
  if (range <= 0 || visible / content > 0.98) return undefined;
  // A view of 600 pixels on 2400 of content gives a thumb of 150, a quarter of the track. For
  // 30000 it would be 12 and is raised to 24.
  const length = Math.max(SHORTEST_THUMB, (visible * visible) / content);
  // Taken from the final length, so a raised thumb still ends exactly at the end of the track.
  // With 150 of 600 the room is 450, and halfway through the range the offset is 225.
  const room = visible - length;
  return { length, room, range, offset: ((zoomModule.getZoomDisplayRoot()[axis] - minPoint[axis]) / range) * room };
}
