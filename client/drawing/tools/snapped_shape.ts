/*
 * Turns a recognised stroke into an item that follows the pointer until it is finished or
 * cancelled. The constructor puts a first item in the store, and each move builds a new one from
 * the recognised points under the same id and z-index. These previews bypass diff tracking, so
 * finishing has to record the last one as a single addition, while cancelling takes it out without
 * a trace in the diffs. Depending on kind, pen and what lies at the ends, the item is an arrow,
 * line segments or a shape.
 */
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { levelLine, type RecognisedShape } from "../ink/recognise_shape.ts";
import { baseSizeOf, inkBox } from "../ink/squiggle_path.ts";
import { type DrawingItem, type SquiggleItem, StrokeType } from "../items/drawing_item.ts";
import { type Point, roundCoordinate } from "../items/points.ts";
import { arrowBetween } from "../items/shape_paths.ts";
import { arrowEndAt, withEnd } from "./arrow_ends.ts";
import type { ToolContext } from "./canvas_tool.ts";

export type StrokeLook = Omit<SquiggleItem, "p" | "x" | "y" | "width" | "height" | "_id" | "createdAt">;

/** In units. A hand that draws a line from one shape to another seldom touches both. */
const ARROW_REACH = 50;

/** The clean shape that a held stroke has become. Until the pen lifts, it sizes the shape. */
export class SnappedShape {
  private readonly id = generateId();
  private readonly zIndex: number;
  private item: DrawingItem;

  constructor(
    private readonly context: ToolContext,
    private readonly look: StrokeLook,
    private readonly shape: RecognisedShape,
    private readonly heldAt: Point,
  ) {
    // Must be set before `show`, which reads it to build the item.
    this.zIndex = context.store.getZIndexForNewItem();
    this.item = this.show(shape);
  }

  moveTo(point: Point): void {
    const { points, kind } = this.shape;
    if (kind === "line") {
      // The first point stays where the stroke began; only the other end follows the pointer.
      this.item = this.show({ kind, points: levelLine(points[0]!, point) });
      return;
    }
    const center = {
      x: points.reduce((sum, { x }) => sum + x, 0) / points.length,
      y: points.reduce((sum, { y }) => sum + y, 0) / points.length,
    };
    // A stroke held exactly at the centre would give 0 here and a division by zero below, hence
    // the 1.
    const from = Math.hypot(this.heldAt.x - center.x, this.heldAt.y - center.y) || 1;
    // Held 100 units from the centre and now 150 away, the shape is 1.5 times as large. The lower
    // bound keeps it from shrinking to a point. Scaling starts from the recognised points, not
    // from the last preview, so moves do not add up.
    const scale = Math.max(0.05, Math.hypot(point.x - center.x, point.y - center.y) / from);
    const scaled = points.map(({ x, y }) => ({
      x: center.x + (x - center.x) * scale,
      y: center.y + (y - center.y) * scale,
    }));
    this.item = this.show({ kind, points: scaled });
  }

  finish(): void {
    const { store, undoRedo } = this.context;
    // The item is already in the store, but no diff tells of it yet. This has to come before the
    // step is closed, so that the addition belongs to it.
    store.recordDiff({ type: "add", item: this.item });
    undoRedo.closeStep();
    // Its corners can be taken until the next stroke.
    store.selectItems([this.id]);
  }

  cancel(): void {
    const { store } = this.context;
    store.withoutDiffTracking(() => store.removeItem(this.id));
  }

  private show(shape: RecognisedShape): DrawingItem {
    const { store } = this.context;
    const item = this.itemFor(shape);
    // A line may have become an arrow, or an arrow a line again.
    const isOtherKind = this.item && this.item.type !== item.type;
    store.withoutDiffTracking(() => {
      if (isOtherKind) store.removeItem(this.id);
      store.addItem(item);
    });
    return item;
  }

  private itemFor({ kind, points }: RecognisedShape): DrawingItem {
    const { look, id: _id, zIndex } = this;
    const base = { _id, zIndex, createdAt: currentTimeMs(), rotation: 0, opacity: 1 };
    const isMarker = look.strokeType === StrokeType.DEFAULT_HIGHLIGHTER;
    const thickness = roundCoordinate(baseSizeOf(look));
    const { color, dashing } = look;
    if (kind === "line" && !isMarker) {
      const [tail, head] = points.map((point) =>
        arrowEndAt(this.context, point, { pixels: ARROW_REACH * this.context.zoomModule.zoomLevel }),
      );
      // Only a line between two different items becomes an arrow. With one end free, or both at
      // the same item, it stays a line.
      if (tail!.itemId && head!.itemId && tail!.itemId !== head!.itemId) {
        const place = arrowBetween(tail!.point, head!.point, thickness);
        const look = { type: "arrow", color, thickness, arrowType: "single", shape: "straight" } as const;
        return withEnd(withEnd({ ...base, ...look, ...place }, "tail", tail!), "head", head!);
      }
    }
    // With a marker, rectangles, diamonds and ellipses come here too and are kept as strokes along
    // their outline.
    if (kind === "line" || kind === "polygon" || isMarker) {
      const way = kind === "line" ? points : closedWay({ kind, points });
      const box = inkBox(
        way.map(({ x, y }) => [x, y, 1]),
        baseSizeOf(look),
      );
      // Rounded before the points are made relative to it, so that the rounding of the origin does
      // not shift them.
      const [x, y] = [roundCoordinate(box.x), roundCoordinate(box.y)];
      return {
        ...look,
        ...base,
        type: "line_segments",
        penType: "line_segments",
        x,
        y,
        width: roundCoordinate(box.width),
        height: roundCoordinate(box.height),
        p: way.map((point) => [roundCoordinate(point.x - x), roundCoordinate(point.y - y), 1]),
      };
    }
    // What is left is a rectangle, diamond or ellipse, given by two opposite corners.
    const [from, to] = points;
    return {
      ...base,
      type: "shape",
      shape: kind,
      color,
      thickness,
      dashing,
      text: [],
      x: roundCoordinate(from!.x),
      y: roundCoordinate(from!.y),
      width: roundCoordinate(to!.x - from!.x),
      height: roundCoordinate(to!.y - from!.y),
    };
  }
}

const ELLIPSE_SIDES = 48;

/** The outline as a stroke that ends where it began: a marker has no shapes of its own. */
function closedWay({ kind, points }: RecognisedShape): Point[] {
  const [from, to] = [points[0]!, points[1]!];
  const middle = { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 };
  const corners = {
    line: () => points,
    polygon: () => points,
    rect: () => [from, { x: to.x, y: from.y }, to, { x: from.x, y: to.y }],
    diamond: () => [
      { x: middle.x, y: from.y },
      { x: to.x, y: middle.y },
      { x: middle.x, y: to.y },
      { x: from.x, y: middle.y },
    ],
    ellipse: () =>
      Array.from({ length: ELLIPSE_SIDES }, (_, i) => {
        // Steps of 7.5 degrees, beginning at the right end of the ellipse.
        const angle = (i / ELLIPSE_SIDES) * 2 * Math.PI;
        return {
          x: middle.x + (Math.cos(angle) * (to.x - from.x)) / 2,
          y: middle.y + (Math.sin(angle) * (to.y - from.y)) / 2,
        };
      }),
  }[kind]();
  // The first corner comes again to close the outline, so a rectangle has 5 points and an ellipse
  // 49.
  return [...corners, corners[0]!];
}
