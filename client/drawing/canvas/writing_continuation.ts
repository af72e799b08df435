import type { Box, Point } from "../items/points.ts";

export interface WrittenStroke {
  zoom: number;
  /** What was seen of the page. */
  view: Box;
  start: Point;
  end: Point;
  timeMs: number;
}

type Kind = "horizontal" | "vertical";

const BETWEEN_STROKES_MS = 10_000;
const BETWEEN_MATCHES_MS = 30_000;
const isWithin = (value: number, from: number, to: number) => value >= from && value <= to;

/** Finds people who write to the edge of the view, move the page and write on: a window would do that for them. */
export class WritingContinuationDetector {
  private last?: WrittenStroke;
  private hasPanned = false;
  private match?: { kind: Kind; timeMs: number };

  onPan(): void {
    this.hasPanned = true;
  }

  /** Answers true when somebody has done so twice. */
  onStroke(stroke: WrittenStroke): boolean {
    const { hasPanned, last, match } = this;
    this.last = stroke;
    this.hasPanned = false;
    if (!last || !hasPanned) {
      if (last && last.zoom !== stroke.zoom) this.match = undefined;
      return false;
    }
    const kind = kindOf(last, stroke);
    this.match = kind && { kind, timeMs: stroke.timeMs };
    return kind !== undefined && match?.kind === kind && stroke.timeMs - match.timeMs <= BETWEEN_MATCHES_MS;
  }
}

/** All distances are pixels of the screen. */
function kindOf(before: WrittenStroke, after: WrittenStroke): Kind | undefined {
  const { view, zoom } = before;
  const isSameView =
    Math.abs(zoom - after.zoom) < 0.001 &&
    Math.abs(view.width - after.view.width) * zoom <= 1 &&
    Math.abs(view.height - after.view.height) * zoom <= 1;
  if (!isSameView || after.timeMs - before.timeMs > BETWEEN_STROKES_MS) return undefined;
  const pixels = (length: number) => length * zoom;
  const moved = { x: pixels(after.view.x - view.x), y: pixels(after.view.y - view.y) };
  const gap = { x: pixels(after.start.x - before.end.x), y: pixels(after.start.y - before.end.y) };
  const aside = 48 * Math.max(1, zoom);
  const isAtRight = isWithin(pixels(view.x + view.width - before.end.x), 0, 180);
  if (isAtRight && moved.x >= 32 && Math.abs(moved.y) <= 64 && Math.abs(gap.y) <= aside && isWithin(gap.x, -64, 240)) {
    return "horizontal";
  }
  const isAtBottom = isWithin(pixels(view.y + view.height - before.end.y), 0, 180);
  return isAtBottom && moved.y >= 32 && Math.abs(moved.x) <= 64 && isWithin(gap.y, -64, 240) ? "vertical" : undefined;
}
