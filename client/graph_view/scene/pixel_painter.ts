/** A colour as red, green and blue of 8 bits each: 0xrrggbb. */
export type Color = number;

/**
 * Draws lines and dots into a picture by itself: without a graphics card that is three times as fast as a canvas, once there
 * are tens of thousands. The picture is opaque.
 */
export class PixelPainter {
  /** One number for each pixel, as `ImageData` has them. */
  readonly pixels: Uint32Array<ArrayBuffer>;

  constructor(
    readonly width: number,
    readonly height: number,
  ) {
    this.pixels = new Uint32Array(width * height);
  }

  fill(color: Color): void {
    this.pixels.fill(toPixel(color));
  }

  /** With soft edges, one pixel wide. `dash`: how many pixels are drawn and then left out. */
  line(fromX: number, fromY: number, toX: number, toY: number, color: Color, opacity: number, dash = 0): void {
    const clipped = clipLine(fromX, fromY, toX, toY, this.width - 2, this.height - 2);
    if (!clipped) return;
    let [x0, y0, x1, y1] = clipped;
    const isSteep = Math.abs(y1 - y0) > Math.abs(x1 - x0);
    // Along the longer side: each step paints the two pixels that the line lies between.
    if (isSteep) [x0, y0, x1, y1] = [y0, x0, y1, x1];
    if (x0 > x1) [x0, y0, x1, y1] = [x1, y1, x0, y0];
    const slope = x1 === x0 ? 0 : (y1 - y0) / (x1 - x0);
    const { pixels, width } = this;
    const along = isSteep ? width : 1;
    const across = isSteep ? 1 : width;
    const source = toPixel(color);
    const weight = opacity * 256;
    const first = Math.round(x0);
    const last = Math.round(x1);
    let y = y0 + slope * (first - x0);
    for (let x = first; x <= last; x++, y += slope) {
      if (dash > 0 && (x - first) % (2 * dash) >= dash) continue;
      const row = y | 0;
      const share = y - row;
      const at = x * along + row * across;
      pixels[at] = blend(pixels[at]!, source, (weight * (1 - share)) | 0);
      pixels[at + across] = blend(pixels[at + across]!, source, (weight * share) | 0);
    }
  }

  dot(x: number, y: number, radius: number, color: Color, opacity = 1): void {
    const { pixels, width, height } = this;
    const left = Math.max(0, Math.floor(x - radius));
    const right = Math.min(width - 1, Math.ceil(x + radius));
    const top = Math.max(0, Math.floor(y - radius));
    const bottom = Math.min(height - 1, Math.ceil(y + radius));
    const source = toPixel(color);
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        const distance = Math.sqrt((column - x) ** 2 + (row - y) ** 2);
        const covered = Math.min(1, radius + 0.5 - distance);
        if (covered <= 0) continue;
        const at = row * width + column;
        pixels[at] = blend(pixels[at]!, source, (256 * covered * opacity) | 0);
      }
    }
  }
}

/** Red stands in the lowest byte. */
function toPixel(color: Color): number {
  return (0xff000000 | ((color & 0xff) << 16) | (color & 0xff00) | (color >>> 16)) >>> 0;
}

/** `weight`: from 0 to 256. Red and blue are mixed in one go. */
function blend(below: number, above: number, weight: number): number {
  const redBlue = below & 0xff00ff;
  const green = below & 0xff00;
  const mixedRedBlue = (redBlue + (Math.imul((above & 0xff00ff) - redBlue, weight) >> 8)) & 0xff00ff;
  const mixedGreen = (green + (Math.imul((above & 0xff00) - green, weight) >> 8)) & 0xff00;
  return 0xff000000 | mixedRedBlue | mixedGreen;
}

/** The part of a line between 0 and `right`, `bottom`. */
function clipLine(
  x0: number,
  y0: number,
  x1: number,
  y1: number,
  right: number,
  bottom: number,
): [number, number, number, number] | undefined {
  const [x, y] = [x1 - x0, y1 - y0];
  let from = 0;
  let to = 1;
  for (const [step, room] of [
    [-x, x0],
    [x, right - x0],
    [-y, y0],
    [y, bottom - y0],
  ] as const) {
    if (step === 0 && room < 0) return undefined;
    if (step < 0) from = Math.max(from, room / step);
    if (step > 0) to = Math.min(to, room / step);
  }
  return from < to ? [x0 + from * x, y0 + from * y, x0 + to * x, y0 + to * y] : undefined;
}
