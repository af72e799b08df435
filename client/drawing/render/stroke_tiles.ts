import type { FrameScheduler, FrameTask } from "../canvas/frame_scheduler.ts";
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import { compareZOrder, type DrawingItem, isSquiggleItem, type SquiggleItem } from "../items/drawing_item.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { drawStroke } from "./draw_stroke.ts";
import { type Tile, TileGrid } from "./tile_grid.ts";
import { onPixel } from "./workspace_transform.ts";

export interface StrokeTilesOptions {
  store: DrawingCanvasStore;
  zoomModule: DrawingZoomModule;
  frameScheduler: FrameScheduler;
  /** Strokes between two other items lie in tiles of their own. */
  holds(item: DrawingItem): boolean;
  /** Tapes whose card is not asked for. */
  isOff(item: DrawingItem): boolean;
  isDark(): boolean;
}

/** Time for drawing in one frame: scrolling stays smooth, and a page is there within a few frames. */
const SLICE_MS = 4;

interface Job {
  grid: TileGrid;
  tile: Tile;
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D;
  strokes: SquiggleItem[];
  next: number;
}

/**
 * Draws the strokes of a canvas into tiles, those in the middle of the view first and a few in each frame. What is on screen
 * stays until its successor is finished: nothing flashes, and a canvas full of strokes never holds the window up.
 */
export class StrokeTiles {
  readonly element = document.createElement("div");
  private grid: TileGrid;
  /** For the zoom of now, while `grid` is still shown, stretched. */
  private nextGrid?: TileGrid;
  private job?: Job;
  private frame?: FrameTask;
  private waiting: (() => void)[] = [];

  constructor(private readonly options: StrokeTilesOptions) {
    this.element.className = "pointer-events-none absolute inset-0";
    this.grid = this.makeGrid();
    this.element.append(this.grid.element);
    this.place();
    this.requestFrame();
  }

  dispose(): void {
    this.options.frameScheduler.cancel(this.frame);
    this.tellDrawn();
    this.grid.dispose();
    this.nextGrid?.dispose();
    this.element.remove();
  }

  /** In the frame in which the view moves. */
  place(): void {
    const { zoomModule } = this.options;
    const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint({ x: 0, y: 0 });
    const scale = zoomModule.zoomLevel / this.grid.zoom;
    const move = `translate(${onPixel(canvasX)}px,${onPixel(canvasY)}px)`;
    this.grid.element.style.transform = scale === 1 ? move : `${move} scale(${scale})`;
    this.requestFrame();
  }

  /** Something has changed there. */
  redraw(boxes: readonly Box[]): void {
    for (const grid of this.grids()) {
      for (const tile of grid.existingTiles()) {
        if (!boxes.some((box) => doBoxesMeet(tile, box))) continue;
        tile.isStale = true;
        if (this.job?.tile === tile) this.job = undefined;
      }
    }
    this.requestFrame();
  }

  redrawAll(): void {
    for (const grid of this.grids()) for (const tile of grid.existingTiles()) tile.isStale = true;
    this.job = undefined;
    this.requestFrame();
  }

  /** A new stroke in front of all others is there at once, whatever else waits to be drawn. */
  drawInFront(item: SquiggleItem, box: Box): void {
    for (const grid of this.grids()) {
      for (const tile of grid.tilesIn(box)) {
        const context = tile.canvas?.getContext("2d") ?? this.addCanvas(grid, tile);
        drawStroke(context, item, { zoom: grid.zoom, isDark: this.options.isDark() });
        if (this.job?.tile === tile) this.job.strokes.push(item);
      }
    }
  }

  /** Resolves when all that is in view shows what lies there. */
  whenDrawn(): Promise<void> {
    return new Promise((resolve) => {
      this.waiting.push(resolve);
      this.requestFrame();
    });
  }

  private tellDrawn(): void {
    for (const tell of this.waiting) tell();
    this.waiting = [];
  }

  private addCanvas(grid: TileGrid, tile: Tile): CanvasRenderingContext2D {
    const { canvas, context } = grid.makeCanvas(tile);
    grid.show(tile, canvas);
    return context;
  }

  private readonly grids = () => (this.nextGrid ? [this.grid, this.nextGrid] : [this.grid]);

  private makeGrid = () => new TileGrid(this.options.zoomModule.zoomLevel, devicePixelRatio || 1);

  private requestFrame(): void {
    this.frame ??= this.options.frameScheduler.write(() => {
      this.frame = undefined;
      this.drawSlice();
    });
  }

  private drawSlice(): void {
    const { zoomModule } = this.options;
    this.chooseGrid();
    const view = zoomModule.getVisibleWorkspaceRect();
    const grid = this.nextGrid ?? this.grid;
    const deadline = performance.now() + SLICE_MS;
    while (performance.now() < deadline) {
      this.job ??= this.nextJob(grid, view);
      if (!this.job) break;
      if (this.draw(this.job, deadline)) this.job = undefined;
    }
    if (this.nextGrid && !this.nextGrid.tilesIn(view).some(({ isStale }) => isStale)) this.showNextGrid();
    for (const each of this.grids()) each.keepOnly(grownBy(view, 0.5));
    if (this.job || this.nextTile(this.nextGrid ?? this.grid, view)) this.requestFrame();
    else this.tellDrawn();
  }

  /** A view that rests is drawn at its own zoom; one on its way only when its pixels have become too coarse or too many. */
  private chooseGrid(): void {
    const { zoomModule } = this.options;
    const current = this.nextGrid ?? this.grid;
    const ratio = zoomModule.zoomLevel / current.zoom;
    if (ratio === 1) return;
    if (zoomModule.getScrollOrZoomInteractionActive() && ratio > 0.5 && ratio < 2) return;
    this.nextGrid?.dispose();
    this.job = undefined;
    this.nextGrid = this.makeGrid();
  }

  private showNextGrid(): void {
    this.grid.dispose();
    this.grid = this.nextGrid!;
    this.nextGrid = undefined;
    this.element.append(this.grid.element);
    this.place();
  }

  private nextJob(grid: TileGrid, view: Box): Job | undefined {
    for (let tile = this.nextTile(grid, view); tile; tile = this.nextTile(grid, view)) {
      const strokes = this.strokesIn(tile);
      if (strokes.length > 0) return { grid, tile, strokes, next: 0, ...grid.makeCanvas(tile) };
      tile.isStale = false;
      grid.show(tile, undefined);
    }
    return undefined;
  }

  /** One row and column more than is in view, so that scrolling meets finished tiles. */
  private nextTile(grid: TileGrid, view: Box): Tile | undefined {
    const [centerX, centerY] = [view.x + view.width / 2, view.y + view.height / 2];
    const distance = (tile: Tile) => Math.hypot(tile.x + tile.width / 2 - centerX, tile.y + tile.height / 2 - centerY);
    let nearest: Tile | undefined;
    for (const tile of grid.tilesIn(grownBy(view, 0.25))) {
      if (tile.isStale && (!nearest || distance(tile) < distance(nearest))) nearest = tile;
    }
    return nearest;
  }

  private strokesIn(tile: Tile): SquiggleItem[] {
    const items = this.options.store.queryRect(tile);
    return items
      .filter((item) => isSquiggleItem(item) && this.options.holds(item))
      .sort(compareZOrder) as SquiggleItem[];
  }

  /** Answers whether the tile is finished. */
  private draw(job: Job, deadline: number): boolean {
    const look = { zoom: job.grid.zoom, isDark: this.options.isDark() };
    while (job.next < job.strokes.length) {
      const stroke = job.strokes[job.next++]!;
      drawStroke(job.context, stroke, { ...look, isOff: this.options.isOff(stroke) });
      if (performance.now() > deadline && job.next < job.strokes.length) return false;
    }
    job.tile.isStale = false;
    job.grid.show(job.tile, job.canvas);
    return true;
  }
}

const grownBy = ({ x, y, width, height }: Box, part: number): Box => ({
  x: x - width * part,
  y: y - height * part,
  width: width * (1 + 2 * part),
  height: height * (1 + 2 * part),
});
