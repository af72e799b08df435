import { clamp, type Point } from "../items/points.ts";

export interface StrokeInputPoint extends Point {
  pressure: number;
}

/** What makes one pen differ from another. All but the angle go from 0 to 1. */
export interface NibInk {
  /** How thin a quick flick ends. */
  sharpness: number;
  /** 1 is a round nib, less a broad one that draws thin lines along its edge. */
  flatness: number;
  nibAngle?: number;
  pressureSensitivity: number;
  /** How much a trembling hand is calmed. */
  stabilization: number;
}

export interface NibInkStrokeOptions extends NibInk {
  baseSize: number;
  /** Without it the width follows the hand's way. */
  hasRealPressure: boolean;
  /** How far the stroke has run out: 0 until the pen lifts, 1 for good. */
  completionTaperProgress: number;
}

/** Tried on loops, dots, commas and flicks from the thinnest to the broadest pen. */
export const NIB_INK_STROKE_DEFAULTS = {
  stabilizerSlowInputBlend: 0.55,
  stabilizerSpeedRelease: 0.5,
  stabilizerPressureBlend: 0.5,
  pressureWidthMin: 0.35,
  pressureWidthMax: 1.45,
  pressureDeadZone: 0.03,
  pressureGammaAtMinSensitivity: 0.6,
  pressureGammaAtMaxSensitivity: 1.5,
  maxTaperLengthFactor: 6,
  speedWindowFactor: 4,
  // Below 1: a stroke shorter than the window gets the smallest of its widths, and a fast comma would be a hair.
  flareWindowFactor: 0.75,
  taperStartSlowFactor: 0.6,
  taperStartFastFactor: 2,
  taperEndSlowFactor: 0.6,
  taperEndFastFactor: 2,
};
const tuning = NIB_INK_STROKE_DEFAULTS;

/** The line that the middle of the nib takes, and half the ink's width at each of its points. */
export interface InkLine {
  points: readonly Point[];
  halfWidths: readonly number[];
}

/**
 * From the samples of a pen to ink: calmed, spaced evenly, as wide as the hand pressed, and thin where it came and went
 * fast. The whole stroke is built anew for each frame in which it grows, so that it looks the same in progress, released
 * and read from storage; three thousand points take about a millisecond.
 */
export function buildNibInkStroke(input: readonly StrokeInputPoint[], options: NibInkStrokeOptions): InkLine {
  if (input.length === 0) return { points: [], halfWidths: [] };
  const size = Math.max(0.1, options.baseSize);
  const calmed = stabilize(input, options.stabilization, size);
  // Of a prepared drawing, two points may lie a million pixels apart.
  const mostPoints = Math.max(2000, 300 * input.length);
  const spacing = Math.max(clamp(size / 2, 0.3, 1.5), lengthsAlong(calmed).at(-1)! / mostPoints);
  const points = resample(calmed, spacing);
  const halfWidths = smooth(widthFactors(points, size, options)).map((factor) => (size / 2) * factor);
  const lengths = lengthsAlong(points);
  applyTapers(halfWidths, lengths, taperOf(input, size, options, "start"), taperOf(input, size, options, "end"));
  limitEndFlares(halfWidths, lengths, size * tuning.flareWindowFactor);
  return { points, halfWidths };
}

/** Slow, small movements are damped most; a fast hand is followed at once. The line still ends where the pen is. */
function stabilize(input: readonly StrokeInputPoint[], strength: number, size: number): StrokeInputPoint[] {
  const s = clamp(strength, 0, 1);
  if (s === 0) return [...input];
  const leastFollow = 1 - tuning.stabilizerSlowInputBlend * s;
  const release = Math.max(1, 2 * size) * (1 + tuning.stabilizerSpeedRelease * s);
  let previous: StrokeInputPoint | undefined;
  const calmed = input.map((point) => {
    if (previous) {
      const step = distance(point, previous);
      const follow = leastFollow + (step / (step + release)) * (1 - leastFollow);
      previous = {
        x: previous.x + (point.x - previous.x) * follow,
        y: previous.y + (point.y - previous.y) * follow,
        pressure: previous.pressure + (point.pressure - previous.pressure) * (1 - tuning.stabilizerPressureBlend * s),
      };
    } else previous = point;
    return previous;
  });
  const tip = input.at(-1)!;
  return distance(calmed.at(-1)!, tip) > 0.01 ? [...calmed, { ...tip, pressure: calmed.at(-1)!.pressure }] : calmed;
}

/** Points at equal distances on a curve through the given ones, and the last one itself. */
function resample(points: readonly StrokeInputPoint[], spacing: number): StrokeInputPoint[] {
  if (points.length <= 2 && lengthsAlong(points).at(-1)! <= spacing) return [...points];
  const resampled = [points[0]!];
  let toNext = spacing;
  let from = points[0]!;
  for (let k = 1; k < points.length; k++) {
    const [a, b] = [points[k - 1]!, points[k]!];
    const steps = Math.max(1, Math.ceil(distance(a, b) / (0.5 * spacing)));
    const curve = curveBetween(points[k - 2] ?? a, a, b, points[k + 1] ?? b);
    for (let j = 1; j <= steps; j++) {
      const part = j / steps;
      const pressure = a.pressure + (b.pressure - a.pressure) * part;
      const to = { ...(j === steps ? b : curve(part)), pressure };
      for (let rest = distance(from, to); rest >= toNext; rest = distance(from, to)) {
        from = between(from, to, toNext / rest);
        resampled.push(from);
        toNext = spacing;
      }
      toNext -= distance(from, to);
      from = to;
    }
  }
  const [last, end] = [resampled.at(-1)!, points.at(-1)!];
  if (distance(last, end) > 1e-6) resampled.push(end);
  return resampled;
}

/** A centripetal Catmull-Rom curve from `a` to `b`: it neither loops nor overshoots, however uneven the samples are. */
function curveBetween(p: Point, a: Point, b: Point, n: Point): (part: number) => Point {
  const t0 = 0;
  const t1 = t0 + Math.sqrt(distance(p, a));
  const t2 = t1 + Math.sqrt(distance(a, b));
  const t3 = t2 + Math.sqrt(distance(b, n));
  const mix = (u: Point, v: Point, from: number, to: number, t: number): Point => {
    const share = to - from < 1e-9 ? 0 : (t - from) / (to - from);
    return { x: u.x + (v.x - u.x) * share, y: u.y + (v.y - u.y) * share };
  };
  if (t2 - t1 < 1e-9) return () => b;
  return (part) => {
    const t = t1 + (t2 - t1) * part;
    const [first, second, third] = [
      t1 - t0 < 1e-9 ? a : mix(p, a, t0, t1, t),
      mix(a, b, t1, t2, t),
      t3 - t2 < 1e-9 ? b : mix(b, n, t2, t3, t),
    ];
    return mix(mix(first, second, t0, t2, t), mix(second, third, t1, t3, t), t1, t2, t);
  };
}

/** How wide the ink is at each point, as a multiple of the pen's size. */
function widthFactors(points: readonly StrokeInputPoint[], size: number, options: NibInkStrokeOptions): number[] {
  const sensitivity = clamp(options.pressureSensitivity, 0, 1);
  if (sensitivity === 0) return points.map(() => 1);
  const narrowest = 1 + (tuning.pressureWidthMin - 1) * sensitivity;
  const widest = 1 + (tuning.pressureWidthMax - 1) * sensitivity;
  const { pressureGammaAtMinSensitivity: gamma0, pressureGammaAtMaxSensitivity: gamma1 } = tuning;
  const gamma = gamma0 * (gamma1 / gamma0) ** sensitivity;
  let synthesized = 0.7;
  return points.map((point, i) => {
    const way = i === 0 ? 0 : distance(point, points[i - 1]!);
    synthesized += (1 - Math.min(1, way / size) - synthesized) * 0.275;
    const pressure = clamp(options.hasRealPressure ? point.pressure : synthesized, 0, 1);
    const felt = Math.max(0, (pressure - tuning.pressureDeadZone) / (1 - tuning.pressureDeadZone)) ** gamma;
    return Math.max(0.15, narrowest + felt * (widest - narrowest));
  });
}

const SMOOTHED_NEIGHBOURS = 2;

function smooth(values: readonly number[]): number[] {
  if (values.length <= SMOOTHED_NEIGHBOURS) return [...values];
  return values.map((_, i) => {
    let [sum, weights] = [0, 0];
    for (let offset = -SMOOTHED_NEIGHBOURS; offset <= SMOOTHED_NEIGHBOURS; offset++) {
      const value = values[i + offset];
      if (value === undefined) continue;
      const weight = SMOOTHED_NEIGHBOURS + 1 - Math.abs(offset);
      sum += value * weight;
      weights += weight;
    }
    return sum / weights;
  });
}

interface Taper {
  length: number;
  /** How much of the width is left at the very end. */
  tip: number;
}

/** A quick flick into or out of a stroke thins it over a longer way; a slow end stays blunt. */
function taperOf(
  input: readonly StrokeInputPoint[],
  size: number,
  { sharpness, completionTaperProgress }: NibInkStrokeOptions,
  end: "start" | "end",
): Taper {
  const [slow, fast] =
    end === "start"
      ? [tuning.taperStartSlowFactor, tuning.taperStartFastFactor]
      : [tuning.taperEndSlowFactor, tuning.taperEndFastFactor];
  const mean = meanStepAt(input, end, size * tuning.speedWindowFactor);
  const ramp = clamp((mean - size * slow) / (size * fast - size * slow), 0, 1);
  const progress = end === "end" ? completionTaperProgress : 1;
  return { length: size * tuning.maxTaperLengthFactor * ramp, tip: 1 - clamp(sharpness, 0, 1) * ramp * progress };
}

/** Samples come at even times (`SAMPLE_GAP_MS` of the pen), so the length of a step is a speed. */
function meanStepAt(input: readonly Point[], end: "start" | "end", window: number): number {
  let [sum, steps] = [0, 0];
  while (steps < input.length - 1 && sum < window) {
    const i = end === "start" ? steps + 1 : input.length - 1 - steps;
    sum += distance(input[i]!, input[i - 1]!);
    steps++;
  }
  return steps === 0 ? 0 : sum / steps;
}

function applyTapers(halfWidths: number[], lengths: readonly number[], start: Taper, end: Taper): void {
  const total = lengths.at(-1)!;
  const taper = (i: number, { length, tip }: Taper, way: number) => {
    if (length <= 0 || tip >= 1) return;
    const u = Math.min(1, way / Math.max(1e-6, Math.min(length, total / 2)));
    halfWidths[i] = Math.max(0.05, halfWidths[i]! * (tip + (1 - tip) * u * (2 - u)));
  };
  for (const [i, length] of lengths.entries()) {
    taper(i, start, length);
    taper(i, end, total - length);
  }
}

/** Near its ends a stroke can only become narrower: a pen that lifts slowly would leave a blob. */
function limitEndFlares(halfWidths: number[], lengths: readonly number[], window: number): void {
  if (halfWidths.length < 3) return;
  const total = lengths.at(-1)!;
  const startOfEnd = Math.max(
    0,
    lengths.findLastIndex((length) => total - length > window),
  );
  for (let i = startOfEnd + 1; i < halfWidths.length; i++) {
    halfWidths[i] = Math.min(halfWidths[i]!, halfWidths[i - 1]!);
  }
  const found = lengths.findIndex((length) => length > window);
  const endOfStart = found < 0 ? halfWidths.length - 1 : found;
  for (let i = endOfStart - 1; i >= 0; i--) halfWidths[i] = Math.min(halfWidths[i]!, halfWidths[i + 1]!);
}

function lengthsAlong(points: readonly Point[]): number[] {
  let length = 0;
  return points.map((point, i) => (length += i === 0 ? 0 : distance(point, points[i - 1]!)));
}

const distance = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y);

const between = (a: StrokeInputPoint, b: StrokeInputPoint, part: number): StrokeInputPoint => ({
  x: a.x + (b.x - a.x) * part,
  y: a.y + (b.y - a.y) * part,
  pressure: a.pressure + (b.pressure - a.pressure) * part,
});
