/*
 * Draws a slider for the place in a film and turns pointer and arrow keys into fractions from 0 to
 * 1. During a drag `scrub` keeps the place in `dragged`, which is shown instead of `fraction`, and
 * reports it as a preview. `seek` ends the drag and asks for the jump; arrow keys go straight to
 * it.
 */
import { type KeyboardEvent, type PointerEvent, type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";

/**
 * A twentieth of the film for each press. From 0.98 a step to the right gives 1.03, which `clamp`
 * brings back to 1.
 */
const KEY_STEP = 0.05;

interface VideoScrubBarProps {
  /** What has been played, from 0 to 1. */
  fraction: number;
  /** How far one can jump. */
  seekableFraction: number;
  small?: boolean;
  /** While it is dragged, at most once a frame. */
  onScrub?(fraction: number): void;
  onSeek(fraction: number): void;
}

/** The place in a film. It jumps when the pointer lets go. */
export function VideoScrubBar({
  fraction,
  seekableFraction,
  small,
  onScrub,
  onSeek,
}: VideoScrubBarProps): ReactElement {
  // Undefined while nothing is dragged. As 0 is a real place, it is compared with undefined and
  // not tested for truth.
  const [dragged, setDragged] = useState<number>();
  const frame = useRef<number>(undefined);
  const shown = dragged ?? fraction;
  const fractionAt = ({ clientX, currentTarget }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect();
    // On a bar 400 px wide that starts at 100, a pointer at 200 gives 0.25; one beyond the ends
    // gives 0 or 1.
    return clamp((clientX - left) / width);
  };
  const scrub = (next: number) => {
    setDragged(next);
    // Drops the report still waiting, so of several moves within a frame only the last reaches
    // `onScrub`.
    cancelAnimationFrame(frame.current!);
    frame.current = requestAnimationFrame(() => onScrub?.(next));
  };
  const seek = (next: number) => {
    // A preview still waiting would otherwise arrive after the jump.
    cancelAnimationFrame(frame.current!);
    setDragged(undefined);
    void recordUsage("InteractiveLearnVideoInteraction", { component: "VideoScrubBar", control: "seek" });
    onSeek(next);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    seek(clamp(fraction + step));
  };
  const percent = (part: number) => `${100 * clamp(part)}%`;
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={translate("Video position")}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * shown)}
      className="relative flex h-5 cursor-pointer touch-none items-center"
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        // Moves and the release then reach the bar even when the pointer has left it.
        event.currentTarget.setPointerCapture(event.pointerId);
        scrub(fractionAt(event));
      }}
      onPointerMove={(event) => dragged !== undefined && scrub(fractionAt(event))}
      onPointerUp={(event) => dragged !== undefined && seek(fractionAt(event))}
      onPointerCancel={() => dragged !== undefined && seek(dragged)}
    >
      <span className="absolute h-1 w-full rounded-full bg-(--border)" />
      <span className="absolute h-1 rounded-full bg-(--border-strong)" style={{ width: percent(seekableFraction) }} />
      <span className="absolute h-1 rounded-full bg-(--content-accent)" style={{ width: percent(shown) }} />
      <span
        className={`-translate-x-1/2 absolute rounded-full bg-(--content-accent) ${small ? "size-2.5" : "size-4"}`}
        style={{ left: percent(shown) }}
      />
    </div>
  );
}

const clamp = (part: number) => Math.min(1, Math.max(0, part));
