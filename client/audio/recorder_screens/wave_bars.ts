import type { WaveformData } from "../recording/sound_levels.ts";

export const BAR_WIDTH = 3;
const LEAST_HEIGHT = 4;
/** Quiet rooms are not blown up to a storm: whatever is quieter counts as this. */
const LEAST_MAXIMUM = 0.06;
/** Above and below the highest bar. */
const MARGIN = 6;
const DOT = 2;

export interface WaveBar {
  x: number;
  /** Its height. A bar stands around the middle. */
  size: number;
  opacity: number;
}

/** As many bars as there is room for, each as high as the loudest sound in its share of the time. Before any sound: dots. */
export function barsOf(
  { amplitudes, maxAmplitude, isActive }: WaveformData,
  width: number,
  height: number,
  spacing: number,
): WaveBar[] {
  if (amplitudes.length === 0) {
    const count = Math.max(1, Math.floor((width + 1) / 3));
    return Array.from({ length: count }, (_, index) => ({ x: index * 3, size: DOT, opacity: 0.55 }));
  }
  const count = Math.min(amplitudes.length, Math.floor((width + spacing) / (BAR_WIDTH + spacing)));
  const left = (width - (BAR_WIDTH * count + spacing * Math.max(0, count - 1))) / 2;
  const step = amplitudes.length / count;
  const loudest = Math.max(LEAST_MAXIMUM, maxAmplitude);
  return Array.from({ length: count }, (_, index) => {
    const value = Math.max(0, ...amplitudes.slice(Math.floor(index * step), Math.floor((index + 1) * step)));
    return {
      x: left + index * (BAR_WIDTH + spacing),
      size: Math.max(LEAST_HEIGHT, Math.min(1, value / loudest) * (height - MARGIN)),
      opacity: isActive ? 0.25 + (0.75 * index) / count : 0.45,
    };
  });
}
