/*
 * Draws a short burst of small pieces that fly out from one point and fade. Each kind has a
 * function that makes one random piece, with two places to pass and a turn. When the component
 * mounts or its kind changes, an effect adds the pieces to the host span itself, outside of React,
 * and lets the browser animate them.
 */
import { type ReactElement, useEffect, useRef } from "react";

export type CelebrationKind = "Firework" | "Confetti" | "Stars";

interface Piece {
  shape: string;
  /** Where it goes, in pixels from where it starts: first to the one place, then to the other. */
  path: [x: number, y: number][];
  /**
   * In degrees, reached at the end of the flight.
   */
  turn: number;
}

const NUM_PIECES = 36;
const DURATION_MS = 1600;
const colors = ["var(--content-accent)", "var(--success)", "var(--warning)", "var(--danger)"];

const between = (from: number, to: number): number => from + Math.random() * (to - from);

const makePiece: Record<CelebrationKind, () => Piece> = {
  Firework() {
    // A random direction and distance give a ring. The second place lies a little further out and
    // 40 pixels lower, as y grows downwards: [100, 0] leads to [110, 40].
    const angle = between(0, 2 * Math.PI);
    const distance = between(60, 150);
    const [x, y] = [Math.cos(angle) * distance, Math.sin(angle) * distance];
    const path: Piece["path"] = [
      [x, y],
      [x * 1.1, y * 1.1 + 40],
    ];
    return { shape: "size-1.5 rounded-full bg-current", path, turn: 0 };
  },
  Confetti() {
    const x = between(-150, 150);
    // Thrown up first, then falling below the start.
    const path: Piece["path"] = [
      [x * 0.7, between(-90, -30)],
      [x, between(90, 170)],
    ];
    return { shape: "h-2.5 w-1.5 rounded-xs bg-current", path, turn: between(-900, 900) };
  },
  Stars() {
    const x = between(-130, 130);
    const path: Piece["path"] = [
      [x * 0.8, between(-50, 30)],
      [x, between(-90, -50)],
    ];
    return { shape: "text-md before:content-['★']", path, turn: between(-90, 90) };
  },
};

/** Bursts once from the middle of what it stands in, which needs a position. */
export function Celebration({ kind }: { kind: CelebrationKind }): ReactElement {
  const host = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const element = host.current!;
    // Nothing has been added yet, so there is nothing to tidy up.
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    for (let i = 0; i < NUM_PIECES; i++) {
      const { path, shape, turn } = makePiece[kind]();
      const piece = element.appendChild(document.createElement("span"));
      piece.className = `absolute ${shape}`;
      piece.style.color = colors[i % colors.length]!;
      const at = ([x, y]: [number, number], part: number) => `translate(${x}px, ${y}px) rotate(${turn * part}deg)`;
      const steps = [
        { transform: at([0, 0], 0), opacity: 1, easing: "ease-out" },
        { transform: at(path[0]!, 0.4), opacity: 1, offset: 0.4, easing: "ease-in" },
        { transform: at(path[1]!, 1), opacity: 0 },
      ];
      // Lasts 1120 to 1600 ms, so the pieces don't vanish all at once. Without the removal a
      // finished piece would be seen again at the start, as the animation keeps no end state.
      piece.animate(steps, { duration: DURATION_MS * between(0.7, 1) }).onfinish = () => piece.remove();
    }
    // Clears pieces still in flight, so a new kind doesn't mix with the old one.
    return () => element.replaceChildren();
  }, [kind]);
  return <span ref={host} className="pointer-events-none absolute top-1/2 left-1/2" />;
}
