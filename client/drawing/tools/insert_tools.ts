import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingCanvasPointerEvent } from "../canvas/pointer_input.ts";
import type { ArrowItem, DrawingItem, ShapeItem, TextItem } from "../items/drawing_item.ts";
import { isPointOn } from "../items/hit_testing.ts";
import { DCClientPoint, DCWorkspaceFrameRect, type Point, roundCoordinate } from "../items/points.ts";
import { arrowBetween } from "../items/shape_paths.ts";
import { type ArrowEnd, arrowEndAt, onAngleStep, showArrowTargets, withEnd } from "./arrow_ends.ts";
import type { DrawingCanvasMode, ToolContext } from "./canvas_tool.ts";
import type { DrawingSelectionMode } from "./select_tool.ts";

export interface InsertOptions extends ToolContext {
  /** What was inserted is selected, and the next press moves it. */
  select(ids: readonly string[]): void;
  /** Puts the caret where the pointer is, or selects all of the text. Answers whether the item takes text. */
  editText(item: DrawingItem, at?: DCClientPoint): boolean;
  /** That of the words which are typed next. */
  setTextColor(color: number): void;
  getItemAtPoint(point: Point): DrawingItem | undefined;
  /** The press has taken the caret out of a text. */
  hasEndedWriting(): boolean;
  /** Takes presses on what is there already. */
  selectionMode: DrawingSelectionMode;
}

const base = () => ({ _id: generateId(), createdAt: currentTimeMs(), rotation: 0, opacity: 1 });
export const LEAST_DRAG = 6;
const REACH_PIXELS = 6;

/** A tool that draws one item from the press to the release. What it has drawn can be moved and sized while it is in the hand. */
abstract class DrawnItemMode<Item extends DrawingItem> implements DrawingCanvasMode {
  protected item?: Item;
  protected start: Point = { x: 0, y: 0 };
  private isSelecting = false;

  constructor(protected readonly options: InsertOptions) {}

  /** The item that reaches from the start to the point. */
  protected abstract drawn(point: Point, event: DrawingCanvasPointerEvent): Omit<Item, "zIndex">;
  /** Without a drag. */
  protected abstract placed(): Omit<Item, "zIndex"> | undefined;
  /** Whether a press there means an item that is there already. */
  protected abstract isOnItem(point: Point): boolean;

  getCursor(): string {
    return "crosshair";
  }

  onPointerDown(event: DrawingCanvasPointerEvent, isSelecting = this.isOnItem(this.toWorkspace(event))): void {
    const { selectionMode, store, undoRedo } = this.options;
    this.start = this.toWorkspace(event);
    this.isSelecting = isSelecting;
    if (isSelecting) {
      selectionMode.onPointerDown(event);
      return;
    }
    store.selectItems([]);
    undoRedo.closeStep();
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    if (this.isSelecting) this.options.selectionMode.onPointerMove(event);
    else this.draw(event);
  }

  protected draw(event: DrawingCanvasPointerEvent): void {
    const { store, zoomModule } = this.options;
    const point = this.toWorkspace(event);
    const length = Math.hypot(point.x - this.start.x, point.y - this.start.y);
    if (!this.item && length * zoomModule.zoomLevel < LEAST_DRAG) return;
    const { _id } = this.item ?? base();
    const zIndex = this.item?.zIndex ?? store.getZIndexForNewItem();
    this.item = { ...this.drawn(point, event), _id, zIndex } as Item;
    const { item } = this;
    store.withoutDiffTracking(() => store.addItem(item));
  }

  onPointerUp(event: DrawingCanvasPointerEvent): void {
    const { selectionMode, store, undoRedo, select } = this.options;
    if (this.isSelecting) {
      this.isSelecting = false;
      selectionMode.onPointerUp(event);
      return;
    }
    const placed = this.item ? undefined : this.placed();
    const item = this.item ?? (placed && ({ ...placed, zIndex: store.getZIndexForNewItem() } as Item));
    this.item = undefined;
    if (!item) return;
    if (placed) store.addItem(item);
    else store.recordDiff({ type: "add", item });
    undoRedo.closeStep();
    select([item._id]);
  }

  onPointerCancel(): void {
    if (this.isSelecting) this.options.selectionMode.onPointerCancel();
    this.isSelecting = false;
    const { item } = this;
    this.item = undefined;
    if (item) this.options.store.withoutDiffTracking(() => this.options.store.removeItem(item._id));
  }

  onModeExit(): void {
    this.onPointerCancel();
  }

  protected toWorkspace(event: DrawingCanvasPointerEvent): Point {
    return this.options.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  }
}

const PLACED_SIZE = 120;

export class DrawingShapeMode extends DrawnItemMode<ShapeItem> {
  /** Another one can be drawn in an empty shape. */
  protected isOnItem(point: Point): boolean {
    const item = this.options.getItemAtPoint(point);
    const reach = REACH_PIXELS / this.options.zoomModule.zoomLevel;
    return item?.type === "shape" && !item.occlusionCard && isPointOn(item, point, reach);
  }

  protected drawn(point: Point, { shiftKey }: DrawingCanvasPointerEvent): ShapeItem {
    const { start } = this;
    let [width, height] = [Math.abs(point.x - start.x), Math.abs(point.y - start.y)];
    if (shiftKey) width = height = Math.max(width, height);
    return this.shapeAt({
      x: point.x < start.x ? start.x - width : start.x,
      y: point.y < start.y ? start.y - height : start.y,
      width,
      height,
    });
  }

  protected placed(): ShapeItem | undefined {
    const { x, y } = this.start;
    return this.shapeAt({ x: x - PLACED_SIZE / 2, y: y - PLACED_SIZE / 2, width: PLACED_SIZE, height: PLACED_SIZE });
  }

  protected shapeAt({ x, y, width, height }: Pick<ShapeItem, "x" | "y" | "width" | "height">): ShapeItem {
    const { shape, color, thickness } = this.options.toolSettingsManager.getToolSettings("shape");
    return {
      ...base(),
      type: "shape",
      shape,
      color,
      thickness,
      dashing: "solid",
      text: [],
      x: roundCoordinate(x),
      y: roundCoordinate(y),
      width: roundCoordinate(width),
      height: roundCoordinate(height),
    };
  }
}

/** Its ends hold on to the items on which they begin and end. */
export class DrawingArrowMode extends DrawnItemMode<ArrowItem> {
  override onPointerDown(event: DrawingCanvasPointerEvent): void {
    this.onHoverEnd();
    super.onPointerDown(event);
  }

  protected override draw(event: DrawingCanvasPointerEvent): void {
    super.draw(event);
    showArrowTargets(this.options, this.item);
  }

  override onPointerUp(event: DrawingCanvasPointerEvent): void {
    showArrowTargets(this.options);
    super.onPointerUp(event);
  }

  /** Shows where an arrow would begin. */
  onHover(event: DrawingCanvasPointerEvent): void {
    const { store, view } = this.options;
    const { itemId = "", point } = arrowEndAt(this.options, this.toWorkspace(event));
    const item = store.getItem(itemId);
    view.showTargets(item ? [DCWorkspaceFrameRect.fromDrawingItem(item)] : []);
    view.showDot(item && point);
  }

  onHoverEnd(): void {
    this.options.view.showTargets([]);
    this.options.view.showDot(undefined);
  }

  override onModeExit(): void {
    super.onModeExit();
    this.onHoverEnd();
  }

  /** On a box, another arrow begins. */
  protected isOnItem(point: Point): boolean {
    return this.options.getItemAtPoint(point)?.type === "arrow" && !arrowEndAt(this.options, point).itemId;
  }

  override onPointerCancel(): void {
    showArrowTargets(this.options);
    super.onPointerCancel();
  }

  protected drawn(point: Point, event: DrawingCanvasPointerEvent): ArrowItem {
    const { start } = this;
    const tail: ArrowEnd = event.altKey ? { point: start } : arrowEndAt(this.options, start);
    const head: ArrowEnd =
      event.altKey || event.shiftKey
        ? { point: event.shiftKey ? onAngleStep(start, point) : point }
        : arrowEndAt(this.options, point);
    // From one place in a picture to another it may lead, but not from a box to itself.
    const isSame = tail.itemId !== undefined && tail.itemId === head.itemId && !(tail.anchor && head.anchor);
    const { color, thickness, arrowType, shape } = this.options.toolSettingsManager.getToolSettings("arrow");
    const place = arrowBetween(tail.point, isSame ? point : head.point, thickness);
    const arrow: ArrowItem = { ...base(), type: "arrow", color, thickness, arrowType, shape, ...place };
    return withEnd(withEnd(arrow, "tail", tail), "head", isSame ? { point } : head);
  }

  protected placed(): undefined {
    return undefined;
  }
}

const TEXT_WIDTH = 240;

const LEAST_DRAG_OF_TEXT = 12;

/** A press on words writes in them, one beside begins a text. A drag moves the words, or selects what it goes around. */
export class DrawingTextMode implements DrawingCanvasMode {
  private pressed?: Point;
  private press?: DrawingCanvasPointerEvent;
  private isSelecting = false;

  constructor(private readonly options: InsertOptions) {}

  getCursor(): string {
    return "text";
  }

  onPointerDown(event: DrawingCanvasPointerEvent): void {
    this.press = event;
    this.pressed = this.options.zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  }

  onPointerMove(event: DrawingCanvasPointerEvent): void {
    const { press } = this;
    const { hasEndedWriting, selectionMode } = this.options;
    if (press) {
      const distance = DCClientPoint.fromEvent(press).distanceToOther(DCClientPoint.fromEvent(event));
      if (distance <= LEAST_DRAG_OF_TEXT) return;
      const words = (this.pressed && selectionMode.getWordsAtPoint(this.pressed)) ?? null;
      this.press = undefined;
      this.pressed = undefined;
      // Whoever wrote until now has only left the words.
      if (!words && hasEndedWriting() && !selectionMode.isOnHandle(press)) return;
      this.isSelecting = true;
      selectionMode.onPointerDown(press, words);
    }
    if (this.isSelecting) selectionMode.onPointerMove(event);
  }

  /** Not before the release: the press would take the caret away again. */
  onPointerUp(event: DrawingCanvasPointerEvent): void {
    if (this.isSelecting) {
      this.isSelecting = false;
      this.options.selectionMode.onPointerUp(event);
      return;
    }
    this.press = undefined;
    const { pressed } = this;
    this.pressed = undefined;
    if (pressed) this.write(pressed, DCClientPoint.fromEvent(event));
  }

  /** In the words that are there, or in a new text. */
  write(pressed: Point, released: DCClientPoint): void {
    const { store, toolSettingsManager, undoRedo, editText, setTextColor, selectionMode } = this.options;
    const words = selectionMode.getWordsAtPoint(pressed);
    if (words && editText(words, released)) return;
    store.selectItems([]);
    undoRedo.closeStep();
    const { fontSize, color } = toolSettingsManager.getToolSettings("text");
    const height = Math.round(fontSize * 1.4);
    const text: TextItem = {
      ...base(),
      type: "text",
      text: [],
      fontSize,
      x: roundCoordinate(pressed.x),
      y: roundCoordinate(pressed.y - height / 2),
      width: TEXT_WIDTH,
      height,
      zIndex: store.getZIndexForNewItem(),
    };
    store.addItem(text);
    editText(text);
    if (color !== undefined) setTextColor(color);
  }

  onPointerCancel(): void {
    if (this.isSelecting) this.options.selectionMode.onPointerCancel();
    this.isSelecting = false;
    this.press = undefined;
    this.pressed = undefined;
  }
}
