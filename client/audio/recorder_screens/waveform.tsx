/*
 * Paints sound levels as rounded bars on a canvas. An autorun draws once on mounting and again
 * when the tracked levels change, while `barsOf` decides place, height and opacity and `draw`
 * turns them into pixels.
 */
import { type ReactElement, useLayoutEffect, useRef } from "react";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import type { WaveformData } from "../recording/sound_levels.ts";
import { BAR_WIDTH, barsOf } from "./wave_bars.ts";

interface RecordingWaveformProps {
  tracker: { getWaveFormData(): WaveformData };
  width: number;
  height: number;
  barSpacing?: number;
  className?: string;
}

/** How loud it was lately, the newest at the right, in the colour of the text around it. */
export function RecordingWaveform({
  tracker,
  width,
  height,
  barSpacing = 4,
  className,
}: RecordingWaveformProps): ReactElement {
  const canvas = useRef<HTMLCanvasElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the class gives the colour
  useLayoutEffect(() => {
    // Started in a layout effect, so the first picture is there before the browser paints.
    const watch = Tracker.autorun(
      () => draw(canvas.current!, tracker.getWaveFormData(), { width, height, barSpacing }),
      "RecordingWaveform",
    );
    return () => watch.stop();
  }, [tracker, width, height, barSpacing, className]);
  return <canvas ref={canvas} aria-hidden className={className} style={{ width, height }} />;
}

function draw(
  canvas: HTMLCanvasElement,
  data: WaveformData,
  { width, height, barSpacing }: { width: number; height: number; barSpacing: number },
): void {
  const ratio = window.devicePixelRatio || 1;
  // Setting the size clears the canvas and resets its scale, so each drawing starts empty and
  // `scale` does not add up. At a ratio of 2 a width of 300 becomes 600 pixels.
  canvas.width = width * ratio;
  canvas.height = height * ratio;
  const context = canvas.getContext("2d")!;
  context.scale(ratio, ratio);
  context.fillStyle = getComputedStyle(canvas).color;
  for (const { x, size, opacity } of barsOf(data, width, height, barSpacing)) {
    // A dot of size 2 is narrowed to 2, which with a radius of 1 makes it a circle.
    const barWidth = Math.min(BAR_WIDTH, size);
    context.globalAlpha = opacity;
    context.beginPath();
    context.roundRect(x, (height - size) / 2, barWidth, size, barWidth / 2);
    context.fill();
  }
}
