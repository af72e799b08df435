import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { RecordLectureIcon } from "../icons/icons.ts";

const STILL_LEVELS = [0.3, 0.6, 0.9, 0.6, 0.3];
const isCalm = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

interface AudioLevelBarsProps {
  /** From 0 to 1, one for each bar. */
  levels: readonly number[];
  size: number;
  /** Else a microphone takes their place. */
  flatWhenSilent?: boolean;
}

/** How loud a microphone is. */
export function AudioLevelBars({ levels, size, flatWhenSilent }: AudioLevelBarsProps): ReactElement {
  const isSilent = levels.every((level) => level === 0);
  if (isSilent && !flatWhenSilent) return <RecordLectureIcon size={size} />;
  const bars = levels.length > 0 ? levels : [0, 0, 0, 0, 0];
  const scaleOf = (level: number, index: number) =>
    isCalm() && !isSilent ? STILL_LEVELS[index]! : (4 + 20 * level) / 24;
  return (
    <svg aria-hidden viewBox="0 0 27 27" width={size} height={size} fill="currentColor">
      {bars.map((level, index) => (
        <rect
          // biome-ignore lint/suspicious/noArrayIndexKey: each bar stays where it is
          key={index}
          x={6 * index}
          y={1.5}
          width={3}
          height={24}
          rx={1.5}
          className="origin-center transition-transform duration-100 ease-out [transform-box:fill-box] motion-reduce:transition-none"
          style={{ transform: `scaleY(${scaleOf(level, index)})` }}
        />
      ))}
    </svg>
  );
}

interface LevelTracker {
  /** Reactive. */
  getWaveFormData(): { amplitudes: readonly number[]; isActive: boolean };
}

const QUIET = 0.04;
const LOUD = 0.35;
/** The middle one moves most. */
const ranges = [
  [0.3, 0.7],
  [0.25, 1],
  [0.3, 0.8],
] as const;

/** From 0 to 1, as one hears it: what is quiet counts more than its share. */
function driveOf(amplitudes: readonly number[]): number {
  const latest = amplitudes.slice(-3);
  const mean = latest.reduce((sum, each) => sum + each, 0) / Math.max(1, latest.length);
  return Math.sqrt(Math.min(1, Math.max(0, (mean - QUIET) / (LOUD - QUIET))));
}

/** The same of a recording, where there is no room for a wave. */
export function AudioLevelIndicator({ tracker, isPaused }: { tracker: LevelTracker; isPaused: boolean }): ReactElement {
  const { amplitudes, isActive } = useReactive(() => tracker.getWaveFormData(), [tracker], "audio-level-indicator");
  const drive = isPaused || !isActive || isCalm() ? 0 : driveOf(amplitudes);
  return (
    <span
      role="img"
      aria-label={isPaused ? translate("Paused") : translate("Recording")}
      className={`flex h-6 w-5 items-center justify-center gap-[3px] ${isPaused ? "zq-clr-content-tertiary" : "zq-clr-content-accent"}`}
    >
      {ranges.map(([low, high]) => (
        <i
          key={high}
          className="h-full w-[3px] rounded-full bg-current transition-transform duration-150 ease-out motion-reduce:transition-none"
          style={{ transform: `scaleY(${low + (high - low) * drive})` }}
        />
      ))}
    </span>
  );
}
