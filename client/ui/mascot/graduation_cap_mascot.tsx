/*
 * Draws the mascot as one SVG. The pose picks the arms and what they hold, alters the eyes for a
 * wink and adds confetti for a trophy, while the rest of the body is shared. After mounting,
 * followPointer listens to the page and writes --pupil-x and --pupil-y on the svg; the group of
 * the eyes inherits them in its transform, so the eyes move without a render by React. pupilOffset
 * supplies the direction, and the function that followPointer returns stops it all on unmounting.
 */
import "./mascot.css";
import { type CSSProperties, type ReactElement, useEffect, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";

/** What Zibby does. */
export type MascotPose =
  | "hello"
  | "thinking"
  | "trophy"
  | "writing"
  | "your-turn"
  | "confused"
  | "surprised"
  | "streak-coin"
  | "wink"
  | "coin-cheer"
  | "goal-hit"
  | "streak-freeze";

const ink = "var(--content-primary)";
/**
 * Spread on the group, so that the paths within inherit it. "as const" keeps "round" a literal,
 * which the type of strokeLinecap asks for.
 */
const limb = { fill: "none", stroke: ink, strokeWidth: 2.5, strokeLinecap: "round" } as const;

/**
 * It has no centre, which each use adds. An r written after the spread wins, as in the smaller
 * coins of "coin-cheer".
 */
const coin = { r: 4, fill: "var(--mark-yellow)", stroke: "var(--hue-yellow)", strokeWidth: 2 } as const;
/**
 * Has no stroke of its own and must stand in a group with limb. The same element can serve several
 * poses, as React elements are not changed.
 */
const armDown = <path d="M8 33c-2 1-3 3-3 5" />;
const armWithPrize = <path d="M40 33c5 0 9-3 10-7" />;

/** Arms, and what is in the hands. The body is the same in all poses. */
const arms: Record<MascotPose, ReactElement> = {
  hello: (
    <g {...limb}>
      <path d="M8 33c-3-2-5-5-5-8" className="origin-[8px_33px] motion-safe:animate-[mascot-wave_1.6s_ease-in-out_3]" />
      <path d="M40 33c2 1 3 3 3 5" />
    </g>
  ),
  thinking: (
    <g {...limb}>
      <path d="M40 35c1 4-4 6-9 5" />
      <path d="M8 33c-2 1-3 3-3 5" />
      <g fill="var(--content-tertiary)" stroke="none">
        <circle cx="47" cy="17" r="1.4" />
        <circle cx="50" cy="12" r="1.9" />
        <circle cx="54" cy="6" r="2.6" />
      </g>
    </g>
  ),
  trophy: (
    <g {...limb}>
      <path d="M8 33c-2 1-3 3-3 5" />
      <path d="M40 32c4-1 7-4 8-7" />
      <path
        d="M45 12h9v5a4.5 4.5 0 0 1-9 0zM49.500 21.500v3M46.500 25h6"
        fill="var(--mark-yellow)"
        stroke="var(--hue-yellow)"
      />
    </g>
  ),
  writing: (
    <g {...limb}>
      <path d="M8 33c-2 1-3 3-3 5" />
      <g className="motion-safe:animate-[mascot-write_700ms_ease-in-out_infinite]">
        <path d="M40 33c3 1 5 3 5 6" />
        <path
          d="M43 41l9-15 2.500 1.500-9 15-3 1.500z"
          fill="var(--mark-yellow)"
          stroke="var(--hue-yellow)"
          strokeWidth={1.5}
        />
      </g>
    </g>
  ),
  "your-turn": (
    <g {...limb}>
      <path d="M8 33c-2 1-3 3-3 5" />
      <path d="M40 33c4 0 7-1 9-3" className="origin-[40px_33px] motion-safe:animate-[mascot-wave_2s_ease-in-out_2]" />
      <circle cx="52" cy="27" r="3" fill="var(--mark-blue)" stroke="var(--content-accent)" strokeWidth={1.5} />
      <path d="M50 16v4M48 18h4M56 20v3M54.500 21.500h3" stroke="var(--hue-yellow)" strokeWidth={1.3} />
    </g>
  ),
  confused: (
    <g {...limb}>
      <path d="M40 33c4-2 5-8 3-13" />
      <path d="M8 33c-2 1-3 3-3 5" />
      <path d="M49 11c0-5 7-5 7 0 0 3-3.500 3-3.500 6M52.500 21v.5" stroke="var(--content-tertiary)" strokeWidth={2} />
    </g>
  ),
  surprised: (
    <g {...limb}>
      <path d="M8 33c-4-1-6-4-7-8" />
      <path d="M40 33c4-1 6-4 7-8" />
      <path d="M52 8v6M52 18v.5" stroke="var(--hue-orange)" strokeWidth={2.5} />
    </g>
  ),
  "streak-coin": (
    <g {...limb}>
      {armDown}
      {armWithPrize}
      <circle cx="51" cy="20" {...coin} />
    </g>
  ),
  wink: (
    <g {...limb}>
      {armDown}
      <path d="M40 33c2 1 3 3 3 5" />
    </g>
  ),
  "coin-cheer": (
    <g {...limb}>
      <path d="M8 33c-4-1-5-4-4-8" />
      {armWithPrize}
      <circle cx="4.500" cy="19" {...coin} r={3} />
      <circle cx="51" cy="20" {...coin} />
      <circle cx="50" cy="9" {...coin} r={3} />
    </g>
  ),
  "goal-hit": (
    <g {...limb}>
      {armDown}
      {armWithPrize}
      <circle cx="51" cy="19" r="5.500" stroke="var(--hue-red)" strokeWidth={2} />
      <circle cx="51" cy="19" r="1.500" stroke="var(--hue-red)" strokeWidth={2} />
    </g>
  ),
  "streak-freeze": (
    <g {...limb}>
      {armDown}
      {armWithPrize}
      <path
        d="M51 13v11M46.200 15.800l9.600 5.400M55.800 15.800l-9.600 5.400"
        stroke="var(--hue-blue)"
        strokeWidth={2}
      />
    </g>
  ),
};

/** Thrown into the air with a trophy: where each piece flies, and its colour. */
const confetti = [
  { x: -16, y: -12, hue: "blue" },
  { x: -8, y: -20, hue: "orange" },
  { x: 2, y: -16, hue: "green" },
  { x: 10, y: -22, hue: "purple" },
  { x: 18, y: -14, hue: "red" },
  { x: 24, y: -6, hue: "yellow" },
];

/** The tutor, with its cap. Its eyes follow the pointer, unless people want no motion. */
export function GraduationCapMascot({
  pose = "hello",
  size = 64,
  decorative = false,
  className = "",
}: {
  pose?: MascotPose;
  /**
   * The height in pixels. The width is 1.2 times that, so 64 gives 76.8 by 64, close to the 58 by
   * 48 of the viewBox.
   */
  size?: number;
  /** It says nothing that isn't said beside it. */
  decorative?: boolean;
  className?: string;
}): ReactElement {
  const face = useRef<SVGSVGElement>(null);
  // Runs once, when the ref is set. The svg stays the same element when the pose changes, so
  // neither the listeners nor the place of the eyes are lost, and the returned function cleans up.
  useEffect(() => followPointer(face.current!), []);
  return (
    <svg
      ref={face}
      role="img"
      aria-hidden={decorative}
      aria-label={translate("Zibby")}
      data-pose={pose}
      width={size * 1.2}
      height={size}
      viewBox="0 0 58 48"
      fill="none"
      stroke={ink}
      strokeWidth={2.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={className}
    >
      {arms[pose]}
      {pose === "trophy" &&
        confetti.map(({ x, y, hue }) => (
          <rect
            key={hue}
            x={24}
            y={18}
            width={2.4}
            height={1.6}
            stroke="none"
            fill={`var(--hue-${hue})`}
            style={{ "--x": `${x}px`, "--y": `${y}px` } as CSSProperties}
            className="opacity-0 motion-safe:animate-[mascot-confetti_1.4s_ease-out_200ms]"
          />
        ))}
      <path d="M24 14c11 0 17 7 17 16 0 9-6 14-17 14S7 39 7 30c0-9 6-16 17-16z" fill="var(--mark-blue)" />
      <g data-eyes style={{ transform: "translate(var(--pupil-x, 0px), var(--pupil-y, 0px))" }}>
        <path d={pose === "wink" ? "M17.500 30v3" : "M17.500 30v3M30.500 30v3"} strokeWidth={4} />
        {pose === "wink" && <path d="M28 32.500c1.500-2 3.500-2 5 0" />}
      </g>
      <path d="M21.500 38c1.600 1 3.400 1 5 0" />
      <path d="M12 12h24v8c-6 3-18 3-24 0zM24 4l20 7-20 7-20-7z" fill={ink} />
      <path d="M43 12v10" stroke="var(--hue-orange)" strokeWidth={3} />
    </svg>
  );
}

/** How far the eyes go, in the units of the drawing. */
const REACH = 1.6;

/** Once for each frame, whatever the mouse does. Answers what ends it. */
function followPointer(face: SVGSVGElement): () => void {
  // One signal ends the listeners on the window, the root element and the media query together.
  const end = new AbortController();
  const { signal } = end;
  // Its matches is read at each move, so a changed setting counts without a reload.
  const isStill = matchMedia("(prefers-reduced-motion: reduce)");
  let frame = 0;
  /** Without a place, straight ahead. */
  const aim = (x?: number, y?: number) => {
    // Drops the frame that is still waiting, so that of several moves before a frame the last one
    // counts. At first frame is 0, which cancels nothing.
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      // Measured anew in each frame, since scrolling or layout may have moved the eyes. The
      // rectangle and clientX are both relative to the viewport.
      const eyes = face.querySelector("[data-eyes]")!.getBoundingClientRect();
      const offset = x === undefined || y === undefined ? { x: 0, y: 0 } : pupilOffset(eyes, x, y);
      // The offset is at most 1 long, so the eyes shift by 1.6 units of the viewBox at most, and
      // the shift grows with the drawing.
      face.style.setProperty("--pupil-x", `${(offset.x * REACH).toFixed(3)}px`);
      face.style.setProperty("--pupil-y", `${(offset.y * REACH).toFixed(3)}px`);
    });
  };
  addEventListener(
    "pointermove",
    ({ clientX, clientY, pointerType }) => {
      // A touch has no resting pointer to look at, and people who want less motion keep the eyes
      // still.
      if (pointerType !== "touch" && !isStill.matches) aim(clientX, clientY);
    },
    { signal, passive: true },
  );
  // Wrapped, because as a listener aim itself would receive the event as x.
  const lookAhead = () => aim();
  addEventListener("blur", lookAhead, { signal });
  // The pointer has left the page, and no further move would tell where it is.
  document.documentElement.addEventListener("pointerleave", lookAhead, { signal });
  // If less motion is asked for while the eyes are turned, they go back to the middle instead of
  // staying askew.
  isStill.addEventListener("change", lookAhead, { signal });
  // Removing the listeners does not stop a frame already requested, which would still measure and
  // write to the svg after unmounting.
  signal.addEventListener("abort", () => cancelAnimationFrame(frame));
  return () => end.abort();
}

/** The direction to the pointer, at its full length of 1 from one and a half widths of the eyes on. */
export function pupilOffset(eyes: Pick<DOMRect, "left" | "top" | "width" | "height">, x: number, y: number) {
  // From the middle of the eyes, in pixels of the screen.
  const [dx, dy] = [x - eyes.left - eyes.width / 2, y - eyes.top - eyes.height / 2];
  const distance = Math.hypot(dx, dy);
  // The reach is one and a half widths but at least 24 pixels. With eyes 20 wide it is 30: a
  // pointer 15 to the right gives 0.5 / 15 and so x = 0.5, one 60 to the right gives 1 / 60 and x
  // = 1. Dividing by at least 1 keeps a pointer right in the middle at 0 and not NaN.
  const share = Math.min(1, distance / Math.max(24, 1.5 * eyes.width)) / Math.max(distance, 1);
  return { x: dx * share, y: dy * share };
}
