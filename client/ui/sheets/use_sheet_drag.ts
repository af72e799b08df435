import { type PointerEvent, type RefObject, useEffect, useRef, useState } from "react";

const keepsItsPresses = 'input, textarea, select, button, [contenteditable="true"], [role=textbox], [tabindex]';

/** Less is a tap. */
const LEAST_DRAG_PX = 4;
/** A sheet that is flicked goes on as if the finger had moved for so much longer. */
const MOMENTUM_MS = 150;

interface SheetDragOptions {
  sheet: RefObject<HTMLElement | null>;
  header: RefObject<HTMLElement | null>;
  content: RefObject<HTMLElement | null>;
  headerOnlyDrag?: boolean;
  isFullyShown: boolean;
  /** By how many pixels it was sent down, or up. */
  onRelease(distance: number): void;
}

interface Drag {
  x: number;
  y: number;
  last: { y: number; time: number; speed: number };
  isMoving: boolean;
  /** Whether a first movement of this kind belongs to the content, which scrolls. */
  scrolls(right: number, down: number): boolean;
}

/** Handlers for a sheet, and how far down it is held now. */
export function useSheetDrag({ sheet, header, content, headerOnlyDrag, isFullyShown, onRelease }: SheetDragOptions) {
  const drag = useRef<Drag>(undefined);
  const [offset, setOffset] = useState<number>();

  useEffect(() => {
    const element = sheet.current;
    // Or the browser takes the finger for scrolling. React's own listeners are passive.
    const keepFinger = (event: TouchEvent) => drag.current?.isMoving && event.preventDefault();
    element?.addEventListener("touchmove", keepFinger, { passive: false });
    return () => element?.removeEventListener("touchmove", keepFinger);
  }, [sheet]);

  const end = () => {
    drag.current = undefined;
    setOffset(undefined);
  };
  const handlers = {
    onPointerDown({ target, currentTarget, clientX: x, clientY: y, timeStamp: time }: PointerEvent<HTMLElement>) {
      // Presses in a menu that was opened from here come through the component tree.
      if (!(target instanceof Element && currentTarget.contains(target))) return;
      if (target.closest(keepsItsPresses) !== currentTarget) return;
      const isInHeader = header.current!.contains(target);
      if (headerOnlyDrag && !isInHeader) return;
      const { scrollTop, clientHeight, scrollHeight } = content.current!;
      const isScrolled = !isInHeader && scrollTop > 0;
      if (isScrolled && scrollTop + clientHeight < scrollHeight - 1) return;
      const scrollsSideways = canScrollSideways(target, currentTarget);
      const scrolls = (right: number, down: number) =>
        (scrollsSideways && Math.abs(right) > Math.abs(down)) || (down > 0 ? isScrolled : isFullyShown && !isInHeader);
      drag.current = { x, y, last: { y, time, speed: 0 }, isMoving: false, scrolls };
    },
    onPointerMove({ currentTarget, pointerId, clientX, clientY, timeStamp }: PointerEvent<HTMLElement>) {
      const held = drag.current;
      if (!held) return;
      const [right, down] = [clientX - held.x, clientY - held.y];
      if (!held.isMoving) {
        if (Math.hypot(right, down) < LEAST_DRAG_PX) return;
        if (held.scrolls(right, down)) return end();
        held.isMoving = true;
        currentTarget.setPointerCapture(pointerId);
      }
      const speed = (clientY - held.last.y) / Math.max(1, timeStamp - held.last.time);
      held.last = { y: clientY, time: timeStamp, speed };
      setOffset(down);
    },
    onPointerUp({ clientY, timeStamp }: PointerEvent) {
      const held = drag.current;
      end();
      if (!held?.isMoving) return;
      const hasRested = timeStamp - held.last.time > MOMENTUM_MS;
      onRelease(clientY - held.y + (hasRested ? 0 : held.last.speed * MOMENTUM_MS));
    },
    onPointerCancel: end,
  };
  return { offset, handlers };
}

function canScrollSideways(from: Element, sheet: Element): boolean {
  for (let each: Element | null = from; each && each !== sheet; each = each.parentElement) {
    if (each.scrollWidth > each.clientWidth) return true;
  }
  return false;
}
