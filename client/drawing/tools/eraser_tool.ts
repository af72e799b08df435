/*
 * Turns pointer events into a path in the workspace and erases what that path touches while the
 * pointer is still moving. Each event goes on from the last point of the one before, and pointer
 * up closes the undo step. The same points feed a fading trail, which is drawn with the ring on
 * the ink overlay and keeps asking for frames until it has run out.
 */
import { generateId } from "#client/storage/ids/document_id.ts";
import type { FrameTask } from "../canvas/frame_scheduler.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { DrawingItem, PdfAreaHighlightItem } from "../items/drawing_item.ts";
import { doesPathTouch } from "../items/hit_testing.ts";
import { boxAround, DCClientPoint, type Point } from "../items/points.ts";
import type { ItemLayers } from "../render/item_layers.ts";
import { removeItems } from "../store/item_operations.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";
import { cutStroke, eraserFilterOf, isCuttable } from "./erasing.ts";

const TRAIL_MS = 100;
const TRAIL_WIDTH = 10;

/** Takes away what it goes over: whole items, or only the part of a stroke that it touches. */
export class DrawingEraseMode implements DrawingCanvasMode {
  /**
   * In the workspace. It is empty between two strokes, so that a new press isn't joined to where
   * the previous one ended.
   */
  private last?: Point;
  /** Where it went a moment ago. */
  private trail: (Point & { time: number })[] = [];
  /**
   * The frame that has been asked for, if there is one; `showRing` doesn't ask for a second.
   */
  private fading?: FrameTask;
  private ring: Point = { x: 0, y: 0 };
  private isRingShown = false;

  constructor(
    private readonly context: ToolContext & { layers: ItemLayers },
    /** A filter has kept an item from being erased. */
    private readonly onBlocked: () => void,
    /** What somebody has written about a marked area isn't rubbed out with the ink in it. */
    private readonly hasNotes: (area: PdfAreaHighlightItem) => boolean,
  ) {}

  getCursor(): string {
    return "none";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    this.last = undefined;
    this.erase(event);
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    this.erase(event);
  }

  onPointerUp(): void {
    this.last = undefined;
    this.context.undoRedo.closeStep();
  }

  /** What is gone is gone: the step takes it back. */
  onPointerCancel(): void {
    this.onPointerUp();
  }

  onHover(event: DrawingCanvasPointerEvent): void {
    this.showRing(this.context.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event)));
  }

  onHoverEnd(): void {
    // Another tool may be drawing on the same sheet.
    if (!this.isRingShown) return;
    this.isRingShown = false;
    // A frame still waiting would draw the ring again after the overlay has been cleared.
    this.context.frameScheduler.cancel(this.fading);
    this.fading = undefined;
    this.trail = [];
    this.context.inkOverlay.clear();
  }

  onModeExit(): void {
    this.onHoverEnd();
  }

  private get radius(): number {
    // The setting is a size on the screen: a radius of 10 at zoom level 2 covers 5 in the
    // workspace.
    return this.settings.radius / this.context.zoomModule.zoomLevel;
  }

  private get settings() {
    return this.context.toolSettingsManager.getToolSettings("eraser");
  }

  private erase({ samples }: DrawingCanvasPointerEvent): void {
    const { layers, store, zoomModule } = this.context;
    const points = samples.map((sample) => zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(sample)));
    // Joined to the last point, so that a quick movement leaves no gaps between events. The code
    // counts on at least one sample in each event.
    const path = this.last ? [this.last, ...points] : points;
    this.last = points.at(-1);
    const time = performance.now();
    this.trail.push(...points.map(({ x, y }) => ({ x, y, time })));
    const { radius, settings } = this;
    // Widened by the radius, so that the query also finds items that only the rim of the eraser
    // reaches.
    const around = boxAround(
      path.map(({ x, y }) => ({ x: x - radius, y: y - radius, width: 2 * radius, height: 2 * radius })),
    )!;
    store.batchItemChangeNotifications(() => {
      const gone: string[] = [];
      for (const item of store.queryRect(around)) {
        const filter = eraserFilterOf(item);
        if (!filter || !doesPathTouch(item, path, radius)) continue;
        // Touching the item isn't enough: the path must also touch the part of it that the layers
        // give as seen.
        if (!doesPathTouch(layers.seenPartOf(item), path, radius)) continue;
        if (item.type === "pdf_area_highlight" && this.hasNotes(item)) continue;
        // Comes after the tests for touching, so an item that is merely near doesn't report a
        // block.
        if (!settings[filter]) this.onBlocked();
        else if (!this.keepRest(item, path, radius)) gone.push(item._id);
      }
      if (gone.length > 0) removeItems(store, gone);
    });
    this.showRing(this.last!);
  }

  /** Answers false when all of the item is to go. */
  private keepRest(item: DrawingItem, path: readonly Point[], radius: number): boolean {
    if (this.settings.type === "stroke" || !isCuttable(item)) return false;
    const pieces = cutStroke(item, path, radius, generateId);
    // One of them has the id of the item, and takes its place.
    if (pieces) this.context.store.addItems(pieces);
    // No pieces at all means that the cut missed, and the item stays as it is. An empty list means
    // that nothing is left, and the caller removes the item.
    return pieces?.length !== 0;
  }

  private showRing(at: Point): void {
    this.ring = at;
    const { x, y } = at;
    const { radius } = this;
    const { frameScheduler, inkOverlay, zoomModule, isDark } = this.context;
    const now = performance.now();
    // Old points are dropped at every drawing. Once none is left no further frame is asked for,
    // and the ring stands alone.
    this.trail = this.trail.filter(({ time }) => now - time < TRAIL_MS);
    const { trail } = this;
    if (trail.length > 0) {
      this.fading ??= frameScheduler.write(() => {
        // Cleared first, or the call below could not ask for the next frame and the trail would
        // stop fading.
        this.fading = undefined;
        // It has moved on since this frame was asked for.
        this.showRing(this.ring);
      });
    }
    // Covers the trail as well as the ring, as both are drawn within it.
    const around = boxAround(
      [{ x, y }, ...trail].map((at) => ({ x: at.x - radius, y: at.y - radius, width: 2 * radius, height: 2 * radius })),
    )!;
    this.isRingShown = true;
    inkOverlay.draw(around, (context) => {
      context.lineCap = "round";
      context.lineJoin = "round";
      context.lineWidth = TRAIL_WIDTH / zoomModule.zoomLevel;
      context.strokeStyle = "rgb(128 128 128 / 0.3)";
      context.beginPath();
      // On an empty path the first `lineTo` only sets the starting point, so no `moveTo` is
      // needed.
      for (const at of trail) context.lineTo(at.x, at.y);
      context.stroke();
      context.beginPath();
      context.arc(x, y, radius, 0, 2 * Math.PI);
      context.fillStyle = isDark() ? "rgb(255 255 255 / 0.12)" : "rgb(128 128 128 / 0.15)";
      context.fill();
      context.lineWidth = 1.5 / zoomModule.zoomLevel;
      context.strokeStyle = "rgb(128 128 128 / 0.9)";
      context.stroke();
    });
  }
}
