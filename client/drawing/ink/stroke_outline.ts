import type { Point } from "../items/points.ts";
import type { InkLine, NibInk } from "./nib_ink_stroke.ts";

/** Takes the outline: a `Path2D`, or the text of an SVG path. */
export interface PathSink {
  moveTo(x: number, y: number): void;
  lineTo(x: number, y: number): void;
  quadraticCurveTo(controlX: number, controlY: number, x: number, y: number): void;
  /** All of it, against the clock. */
  ellipse(x: number, y: number, radiusX: number, radiusY: number, rotation: number): void;
  closePath(): void;
}

const BROAD_NIB_ANGLE = -Math.PI / 4;

/**
 * Outlines the ink as pieces that all turn the same way, to be filled with the rule "nonzero": where they overlap, in tight
 * loops and sharp corners, the ink is neither darker nor holed.
 */
export function outlineInk({ points, halfWidths }: InkLine, nib: NibInk, sink: PathSink): void {
  const { flatness, nibAngle = BROAD_NIB_ANGLE } = nib;
  const along = { x: Math.cos(nibAngle), y: Math.sin(nibAngle) };
  const last = points.length - 1;
  const nibAt = (i: number) => {
    const { x, y } = points[i]!;
    sink.ellipse(x, y, halfWidths[i]!, Math.max(0.05, halfWidths[i]! * flatness), nibAngle);
  };

  /** From the middle to where the nib's edge touches the side of the ink, for a pen that moves this way. */
  const sideOf = (i: number, dx: number, dy: number): Point => {
    const length = Math.hypot(dx, dy) || 1;
    const [nx, ny] = [-dy / length, dx / length];
    const [a, b] = [nx * along.x + ny * along.y, -nx * along.y + ny * along.x];
    const reach = halfWidths[i]! / (Math.hypot(a, flatness * b) || 1);
    const [u, v] = [a * reach, b * flatness * flatness * reach];
    return { x: u * along.x - v * along.y, y: u * along.y + v * along.x };
  };

  if (last >= 0) nibAt(0);
  if (last < 1) return;
  const sides = points.map((_, i) => {
    const [before, after] = [points[Math.max(0, i - 1)]!, points[Math.min(last, i + 1)]!];
    return sideOf(i, after.x - before.x, after.y - before.y);
  });
  let start = 0;
  for (let i = 0; i < last; i++) {
    const [from, to] = [points[i]!, points[i + 1]!];
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    // Where the pen turns within its own width, the inner side would run backwards.
    const turn = (sides[i + 1]!.x - sides[i]!.x) * dx + (sides[i + 1]!.y - sides[i]!.y) * dy;
    if (Math.abs(turn) < dx * dx + dy * dy) continue;
    outlineRun(points, sides, start, i, sink);
    nibAt(i);
    const [a, b] = [sideOf(i, dx, dy), sideOf(i + 1, dx, dy)];
    sink.moveTo(from.x + a.x, from.y + a.y);
    sink.lineTo(to.x + b.x, to.y + b.y);
    sink.lineTo(to.x - b.x, to.y - b.y);
    sink.lineTo(from.x - a.x, from.y - a.y);
    sink.closePath();
    nibAt(i + 1);
    start = i + 1;
  }
  outlineRun(points, sides, start, last, sink);
  nibAt(last);
}

function outlineRun(
  points: readonly Point[],
  sides: readonly Point[],
  start: number,
  end: number,
  sink: PathSink,
): void {
  if (end <= start) return;
  const edge = (i: number, sign: 1 | -1) => ({
    x: points[i]!.x + sign * sides[i]!.x,
    y: points[i]!.y + sign * sides[i]!.y,
  });
  const follow = (from: number, to: number, sign: 1 | -1) => {
    const step = Math.sign(to - from);
    for (let i = from + step; i !== to; i += step) {
      const [here, next] = [edge(i, sign), edge(i + step, sign)];
      sink.quadraticCurveTo(here.x, here.y, (here.x + next.x) / 2, (here.y + next.y) / 2);
    }
    const { x, y } = edge(to, sign);
    sink.lineTo(x, y);
  };
  const first = edge(start, 1);
  sink.moveTo(first.x, first.y);
  follow(start, end, 1);
  const back = edge(end, -1);
  sink.lineTo(back.x, back.y);
  follow(end, start, -1);
  sink.closePath();
}

/** For the screen. Several strokes may go into one path. */
export class CanvasPathSink implements PathSink {
  readonly path = new Path2D();

  moveTo(x: number, y: number): void {
    this.path.moveTo(x, y);
  }
  lineTo(x: number, y: number): void {
    this.path.lineTo(x, y);
  }
  quadraticCurveTo(controlX: number, controlY: number, x: number, y: number): void {
    this.path.quadraticCurveTo(controlX, controlY, x, y);
  }
  ellipse(x: number, y: number, radiusX: number, radiusY: number, rotation: number): void {
    this.path.moveTo(x + radiusX * Math.cos(rotation), y + radiusX * Math.sin(rotation));
    this.path.ellipse(x, y, radiusX, radiusY, rotation, 2 * Math.PI, 0, true);
  }
  closePath(): void {
    this.path.closePath();
  }
}

/** For export. */
export class SvgPathSink implements PathSink {
  private readonly parts: string[] = [];

  get text(): string {
    return this.parts.join("");
  }

  moveTo(x: number, y: number): void {
    this.parts.push(`M${formatTo3Decimals(x)} ${formatTo3Decimals(y)}`);
  }
  lineTo(x: number, y: number): void {
    this.parts.push(`L${formatTo3Decimals(x)} ${formatTo3Decimals(y)}`);
  }
  quadraticCurveTo(...numbers: [number, number, number, number]): void {
    this.parts.push(`Q${numbers.map(formatTo3Decimals).join(" ")}`);
  }
  ellipse(x: number, y: number, radiusX: number, radiusY: number, rotation: number): void {
    const [dx, dy] = [radiusX * Math.cos(rotation), radiusX * Math.sin(rotation)];
    const arc = `A${[radiusX, radiusY, (rotation * 180) / Math.PI].map(formatTo3Decimals).join(" ")} 0 0 `;
    this.moveTo(x + dx, y + dy);
    for (const sign of [-1, 1]) {
      this.parts.push(`${arc}${formatTo3Decimals(x + sign * dx)} ${formatTo3Decimals(y + sign * dy)}`);
    }
    this.closePath();
  }
  closePath(): void {
    this.parts.push("Z");
  }
}

/** The nearest multiple of 0.001, in its shortest form. */
const formatTo3Decimals = (value: number): string => String(Math.round(value * 1000) / 1000 || 0);
