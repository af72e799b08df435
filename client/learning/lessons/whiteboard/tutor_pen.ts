import { useEffect, useMemo, useState } from "react";
import type { Rect } from "./rectangles.ts";

export interface TutorPenState {
  x: number;
  y: number;
  /** How long the way to this point takes. */
  moveMs: number;
  action: string;
  isVisible: boolean;
}

const STAYS_MS = 1200;

/** Where the pen goes over something that is being drawn, and when. */
function penPoints({ x, y, width, height }: Rect, lengthMs: number, isStill: boolean) {
  const end = { x: x + width - 12, y: y + height - 12 };
  if (isStill) return [{ ...end, at: 0 }];
  return [
    { x: x + 12, y: y + 12, at: 0 },
    { x: x + 0.55 * width, y: y + 0.45 * height, at: lengthMs / 2 },
    { ...end, at: lengthMs },
  ];
}

/** The pen shows only while the tutor draws. `atSpeed` makes a time of one at speed 1. */
export function useTutorPen(): {
  pen: TutorPenState | undefined;
  draw(rect: Rect, action: string, lengthMs: number, atSpeed: (ms: number) => number): void;
  hide(): void;
} {
  const [pen, setPen] = useState<TutorPenState>();
  const timers = useMemo(() => new Set<ReturnType<typeof setTimeout>>(), []);
  const cancel = () => {
    for (const timer of timers) clearTimeout(timer);
    timers.clear();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the board goes
  useEffect(() => cancel, []);
  return {
    pen,
    draw(rect, action, lengthMs, atSpeed) {
      cancel();
      const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
      const points = penPoints(rect, lengthMs, isStill);
      const after = (ms: number, act: () => void) => timers.add(setTimeout(act, atSpeed(ms)));
      for (const [i, { x, y, at }] of points.entries()) {
        const before = points[i - 1]?.at ?? 0;
        // It sets out when the time of the last point comes, and arrives at its own.
        const go = () => setPen({ x, y, moveMs: atSpeed(at - before), action, isVisible: true });
        if (i === 0) go();
        else after(before, go);
      }
      after(points.at(-1)!.at + STAYS_MS, () => setPen((last) => last && { ...last, isVisible: false }));
    },
    hide() {
      cancel();
      setPen((last) => last && { ...last, isVisible: false });
    },
  };
}
