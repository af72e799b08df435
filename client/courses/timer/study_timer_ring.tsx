/*
 * Draws the timer as an icon inside a ring whose arc shrinks as the phase runs out. It keeps no
 * state: the caller passes the status, the fraction left and the size, and the status picks the
 * icon, the colour and the circles. A break shows its icon alone, and an idle timer only the faint
 * full circle.
 */
import type { ReactElement } from "react";
import { BookOpenTextIcon, CheckIcon, PauseOutlineIcon, SunIcon, TargetIcon } from "#client/ui/icons/icons.ts";
import type { TimerStatus } from "./timer_record.ts";

const RADIUS = 18;
const CIRCLE = 2 * Math.PI * RADIUS;
const icons = {
  idle: TargetIcon,
  running: BookOpenTextIcon,
  paused: PauseOutlineIcon,
  break: SunIcon,
  done: CheckIcon,
};
/**
 * A running phase and a break are left out, so they take the accent colour from the fallback in
 * the class name.
 */
const colors: Partial<Record<TimerStatus, string>> = {
  done: "zq-clr-content-success",
  paused: "zq-clr-content-tertiary",
  idle: "zq-clr-content-tertiary",
};

interface StudyTimerRingProps {
  status: TimerStatus;
  /** The part of the phase that is still to go, from 0 to 1. */
  remaining: number;
  /** In pixels. */
  size: number;
}

export function StudyTimerRing({ remaining, size, status }: StudyTimerRingProps): ReactElement {
  const Icon = icons[status];
  // A finished phase has nothing left and would lose its arc, so it is drawn full. With 0.25 left,
  // the dash offset is 113.1 × 0.75, about 84.8, and a quarter of the circle shows.
  const arc = status === "done" ? 1 : remaining;
  return (
    <span
      className={`relative inline-flex items-center justify-center ${colors[status] ?? "zq-clr-content-accent"}`}
      style={{ width: size, height: size }}
    >
      {status !== "break" && (
        <svg aria-hidden viewBox="0 0 40 40" className="-rotate-90 absolute inset-0" fill="none" stroke="currentColor">
          <circle cx={20} cy={20} r={RADIUS} strokeWidth={2.5} opacity={0.15} />
          {status !== "idle" && (
            <circle
              cx={20}
              cy={20}
              r={RADIUS}
              strokeWidth={2.5}
              strokeLinecap="round"
              strokeDasharray={CIRCLE}
              strokeDashoffset={CIRCLE * (1 - arc)}
              style={{ transition: "stroke-dashoffset 1000ms linear" }}
            />
          )}
        </svg>
      )}
      <Icon size={Math.round(0.56 * size)} />
    </span>
  );
}
