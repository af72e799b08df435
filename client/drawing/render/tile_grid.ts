import { type Box, doBoxesMeet } from "../items/points.ts";

/** A square of the workspace and its pixels. */
export interface Tile extends Box {
  key: string;
  /** Absent where nothing lies. */
  canvas?: HTMLCanvasElement;
  /** What it shows is not what lies there. */
  isStale: boolean;
}

const BLOCK = 100;

/** About 400 pixels at any zoom: smaller tiles are too many, larger ones take too long to draw anew. */
const sideAt = (zoom: number) => BLOCK * Math.max(1, 2 ** Math.floor(Math.log2(5.12 / zoom)));

/**
 * Tiles for one zoom. Each covers whole pixels of the screen, so that neighbours leave no line between them. At another zoom
 * the grid can be stretched.
 */
export class TileGrid {
  readonly element = document.createElement("div");
  private readonly tiles = new Map<string, Tile>();
  private readonly side: number;

  constructor(
    readonly zoom: number,
    private readonly pixelRatio: number,
  ) {
    this.side = sideAt(zoom);
    this.element.className = "absolute left-0 top-0 origin-top-left";
  }

  /** The tiles that meet the box, made where there were none. */
  tilesIn({ x, y, width, height }: Box): Tile[] {
    const found: Tile[] = [];
    for (let row = Math.floor(y / this.side); row * this.side < y + height; row++) {
      for (let column = Math.floor(x / this.side); column * this.side < x + width; column++) {
        const key = `${column} ${row}`;
        let tile = this.tiles.get(key);
        if (!tile) {
          tile = {
            key,
            x: column * this.side,
            y: row * this.side,
            width: this.side,
            height: this.side,
            isStale: true,
          };
          this.tiles.set(key, tile);
        }
        found.push(tile);
      }
    }
    return found;
  }

  existingTiles(): Iterable<Tile> {
    return this.tiles.values();
  }

  /** Makes the pixels for a tile, not on the page yet, with a context that draws in workspace units. */
  makeCanvas(tile: Tile): { canvas: HTMLCanvasElement; context: CanvasRenderingContext2D } {
    const scale = this.zoom * this.pixelRatio;
    const [left, top] = [Math.round(tile.x * scale), Math.round(tile.y * scale)];
    const canvas = document.createElement("canvas");
    canvas.width = Math.round((tile.x + tile.width) * scale) - left;
    canvas.height = Math.round((tile.y + tile.height) * scale) - top;
    canvas.style.cssText = `position:absolute;left:${left / this.pixelRatio}px;top:${top / this.pixelRatio}px;width:${canvas.width / this.pixelRatio}px;height:${canvas.height / this.pixelRatio}px`;
    const context = canvas.getContext("2d")!;
    context.setTransform(scale, 0, 0, scale, -left, -top);
    return { canvas, context };
  }

  show(tile: Tile, canvas: HTMLCanvasElement | undefined): void {
    if (canvas) this.element.append(canvas);
    release(tile.canvas);
    tile.canvas = canvas;
  }

  /** Forgets what lies outside. */
  keepOnly(box: Box): void {
    for (const tile of this.tiles.values()) {
      if (doBoxesMeet(tile, box)) continue;
      release(tile.canvas);
      this.tiles.delete(tile.key);
    }
  }

  dispose(): void {
    for (const { canvas } of this.tiles.values()) release(canvas);
    this.tiles.clear();
    this.element.remove();
  }
}

/** Its memory goes at once, not when the page is next cleaned up. */
function release(canvas: HTMLCanvasElement | undefined): void {
  if (!canvas) return;
  canvas.width = 0;
  canvas.height = 0;
  canvas.remove();
}
