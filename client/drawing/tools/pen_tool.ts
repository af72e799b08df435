import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { FrameTask } from "../canvas/frame_scheduler.ts";
import type { DrawingCanvasPointerEvent, PointerSample } from "../canvas/pointer_input.ts";
import { NIB_INK_STROKE_DEFAULTS } from "../ink/nib_ink_stroke.ts";
import { recogniseShape } from "../ink/recognise_shape.ts";
import { baseSizeOf, buildCanvasPath, inkBox } from "../ink/squiggle_path.ts";
import { CURRENT_STROKE_CONFIG_VERSION } from "../ink/stroke_config.ts";
import { getColorToUse } from "../items/colours.ts";
import { isSeeThrough, type SquiggleItem, type StrokePoint, StrokeType } from "../items/drawing_item.ts";
import { DCClientPoint, type Point, roundCoordinate } from "../items/points.ts";
import { markerBlending } from "../render/draw_stroke.ts";
import { removeItems } from "../store/item_operations.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";
import { scribbledOut } from "./scribble_erasing.ts";
import { SnappedShape, type StrokeLook } from "./snapped_shape.ts";
import { chosenSizeOf } from "./tool_settings.ts";

/** Fast pens report a thousand places a second. Curves look the same with these, and speed is measured by their distance. */
const SAMPLE_GAP_MS = 8;
/** A window that was busy gets what the pen did meanwhile all at once. */
const SAMPLE_GAP_PIXELS = 4;

/** A pen that rests this long at the end of a stroke asks for a clean shape. */
const HOLD_MS = 600;
const HOLD_PIXELS = 4;
/** Of the screen: who writes letters rests on them too. */
const SMALLEST_SHAPE_PIXELS = 50;

/** So long a finished stroke takes to run out into its point. */
const RUN_OUT_MS = 120;

interface StrokeInProgress {
  look: StrokeLook;
  /** In the workspace. */
  points: StrokePoint[];
  /** The latest place stands at the end of `points` until a later one is far enough away. */
  isLastSettled: boolean;
  lastTime: number;
  /** Drawn ahead of the pen, and never kept. */
  predicted: readonly PointerSample[];
  isPen: boolean;
}

/**
 * Draws strokes. One in progress belongs to the tool alone and is drawn anew in each frame; the store gets it when the pen
 * lifts.
 */
export class DrawingPenMode implements DrawingCanvasMode {
  private stroke?: StrokeInProgress;
  private snapped?: SnappedShape;
  private heldAt: Point = { x: 0, y: 0 };
  private readonly holdTimer = new NamedTimer("drawing-hold-to-snap", () => this.snap(), HOLD_MS);
  private frame?: FrameTask;

  constructor(
    private readonly context: ToolContext,
    private readonly tool: "pen" | "highlight" | "occlusion_tape",
    /** The pen was held for a clean shape, and the tool makes none. */
    private readonly onSnappingIsOff?: () => void,
  ) {}

  getCursor(): string {
    return "crosshair";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    this.clear();
    this.context.store.selectItems([]);
    const settings = this.context.toolSettingsManager.getToolSettings(this.tool);
    const { thickness, dashing } = chosenSizeOf(settings);
    this.stroke = {
      look: {
        type: "squiggle",
        color: settings.color,
        thickness,
        dashing,
        penType: "ink",
        strokeType: settings.strokeType,
        strokeConfigVersion: CURRENT_STROKE_CONFIG_VERSION,
        hasRealPressure: false,
        rotation: 0,
        opacity: 1,
      },
      points: [],
      isLastSettled: true,
      lastTime: Number.NEGATIVE_INFINITY,
      predicted: [],
      isPen: event.pointerType === "pen",
    };
    this.take(event.samples);
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    if (this.snapped) this.snapped.moveTo(this.toWorkspace(event));
    else this.take(event.samples, event.predicted);
  }

  onPointerUp(): void {
    const stroke = this.complete();
    if (stroke) this.runOut(stroke);
  }

  /** The system has taken the pointer away, as for a gesture of its own: what was drawn was not meant. */
  onPointerCancel(): void {
    this.snapped?.cancel();
    this.snapped = undefined;
    this.stroke = undefined;
    this.clear();
  }

  onModeExit(): void {
    this.complete();
  }

  private take(samples: readonly PointerSample[], predicted: readonly PointerSample[] = []): void {
    const { stroke } = this;
    if (!stroke) return;
    stroke.predicted = stroke.isPen ? predicted : [];
    for (const sample of samples) {
      const { x, y } = this.toWorkspace(sample);
      const point: StrokePoint = [x, y, sample.pressure || stroke.points.at(-1)?.[2] || 0.5];
      const last = stroke.points.at(-1);
      // The first move repeats the press, and a still hand its place: two equal points would make a larger dot.
      if (last && Math.hypot(x - last[0], y - last[1]) < 0.01) continue;
      if (!stroke.isLastSettled) stroke.points.pop();
      stroke.points.push(point);
      const before = stroke.points.at(-2);
      const pixels = before ? Math.hypot(x - before[0], y - before[1]) * this.context.zoomModule.zoomLevel : 0;
      stroke.isLastSettled = sample.timeStamp - stroke.lastTime >= SAMPLE_GAP_MS || pixels >= SAMPLE_GAP_PIXELS;
      if (stroke.isLastSettled) stroke.lastTime = sample.timeStamp;
      // A mouse reports one and the same pressure, and so do some pens.
      stroke.look.hasRealPressure ||=
        stroke.isPen && stroke.points.length < 8 && Math.abs(point[2] - stroke.points[0]![2]) > 0.001;
    }
    this.watchForHold(stroke);
    this.frame ??= this.context.frameScheduler.write(() => {
      this.frame = undefined;
      this.draw();
    });
  }

  private watchForHold({ points }: StrokeInProgress): void {
    const [x, y] = points.at(-1)!;
    const moved = Math.hypot(x - this.heldAt.x, y - this.heldAt.y) * this.context.zoomModule.zoomLevel;
    if (moved < HOLD_PIXELS && this.holdTimer.isRunning) return;
    this.heldAt = { x, y };
    this.holdTimer.startOrRestart();
  }

  private snap(): void {
    const { stroke, context, tool } = this;
    if (!stroke || tool === "occlusion_tape") return;
    const points = stroke.points.map(([x, y]) => ({ x, y }));
    const shape = recogniseShape(points, SMALLEST_SHAPE_PIXELS / context.zoomModule.zoomLevel);
    if (!shape) return;
    if (!context.toolSettingsManager.getToolSettings(tool).snapToShapeEnabled) {
      this.onSnappingIsOff?.();
      return;
    }
    this.stroke = undefined;
    this.snapped = new SnappedShape(context, stroke.look, shape, points.at(-1)!);
    this.clear();
  }

  private toWorkspace(event: { clientX: number; clientY: number }): Point {
    return this.context.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  }

  private draw(): void {
    const { stroke } = this;
    if (!stroke || stroke.points.length === 0) return;
    const { inkOverlay, isDark } = this.context;
    const { strokeType, color } = stroke.look;
    const baseSize = baseSizeOf(stroke.look);
    const pressure = stroke.points.at(-1)![2];
    const ahead = stroke.predicted.map((sample): StrokePoint => {
      const { x, y } = this.toWorkspace(sample);
      return [x, y, pressure];
    });
    const points = [...stroke.points, ...ahead];
    const box = inkBox(points, baseSize * 2);
    const path = buildCanvasPath({ ...stroke.look, p: points }, 0);
    const blending = isSeeThrough(strokeType) ? markerBlending(isDark()) : "";
    inkOverlay.draw(
      box,
      (context) => {
        context.fillStyle = getColorToUse(color, isDark());
        context.fill(path, "nonzero");
      },
      blending,
    );
  }

  /** Answers the stroke that is on the canvas now. */
  private complete(): SquiggleItem | undefined {
    const { stroke } = this;
    this.stroke = undefined;
    this.snapped?.finish();
    this.snapped = undefined;
    this.clear();
    if (!stroke || stroke.points.length === 0) return undefined;
    const { store, undoRedo } = this.context;
    // Drawn for good in this same task, so that the ink never goes out in between.
    const item = { ...toItem(stroke), zIndex: store.getZIndexForNewItem() };
    store.addItem(item);
    undoRedo.closeStep();
    const gone = this.tool === "pen" ? scribbledOut(item, store) : [];
    if (gone.length === 0) return item;
    // A step of its own: undone, the scribble is there as ink, in case it was meant so.
    removeItems(store, [item._id, ...gone]);
    undoRedo.closeStep();
    return undefined;
  }

  /** The ink on the canvas ends in its point already. Over that, the blunt end which the pen has left becomes as thin. */
  private runOut(item: SquiggleItem): void {
    const { frameScheduler, inkOverlay, isDark } = this.context;
    const isPlain = item.dashing === "solid" && !isSeeThrough(item.strokeType);
    if (!isPlain || matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const [x, y] = item.p.at(-1)!;
    const reach = baseSizeOf(item) * (NIB_INK_STROKE_DEFAULTS.maxTaperLengthFactor + 1);
    const end = { x: item.x + x - reach, y: item.y + y - reach, width: 2 * reach, height: 2 * reach };
    const start = performance.now();
    const draw = () => {
      const progress = (performance.now() - start) / RUN_OUT_MS;
      if (progress >= 1) {
        this.clear();
        return;
      }
      const path = buildCanvasPath(item, progress);
      inkOverlay.draw(end, (context) => {
        context.beginPath();
        context.rect(end.x, end.y, end.width, end.height);
        context.clip();
        context.translate(item.x, item.y);
        context.fillStyle = getColorToUse(item.color, isDark());
        context.fill(path, "nonzero");
      });
      this.frame = frameScheduler.write(draw);
    };
    draw();
  }

  private clear(): void {
    this.holdTimer.cancel();
    this.context.frameScheduler.cancel(this.frame);
    this.frame = undefined;
    this.context.inkOverlay.clear();
  }
}

function toItem({ look, points }: StrokeInProgress): SquiggleItem {
  const box = inkBox(points, baseSizeOf(look));
  const [x, y] = [roundCoordinate(box.x), roundCoordinate(box.y)];
  return {
    ...look,
    // Tape covers words as a box does, and makes a card as well.
    ...(look.strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE && { occlusionCard: { cId: generateId() } }),
    _id: generateId(),
    createdAt: currentTimeMs(),
    x,
    y,
    width: roundCoordinate(box.width),
    height: roundCoordinate(box.height),
    p: points.map(([px, py, pressure]) => [
      roundCoordinate(px - x),
      roundCoordinate(py - y),
      roundCoordinate(pressure),
    ]),
  };
}
