/*
 * A picture in a PDF can be masked by the light of another. The library leaves this to filters that only a page has, and
 * without them a soft shadow is a black box. Here its "filters" are names, and a context that is given one turns the next
 * picture into a mask itself.
 */

type Context = OffscreenCanvasRenderingContext2D;
/** How much of each level is let through. */
type TransferMap = ArrayLike<number> | null | undefined;

interface SoftMask {
  ofLight: boolean;
  map: TransferMap;
}

const PREFIX = "soft-mask-";

export class SoftMasks {
  private readonly masks: SoftMask[] = [];

  /** The library makes its factory itself. */
  readonly FilterFactory = filterFactoryFor((mask) => PREFIX + (this.masks.push(mask) - 1));

  applyTo(context: Context): void {
    let waiting: SoftMask | undefined;
    const native = Object.getOwnPropertyDescriptor(OffscreenCanvasRenderingContext2D.prototype, "filter")!;
    Object.defineProperty(context, "filter", {
      configurable: true,
      get: () => native.get!.call(context),
      set: (filter: string) => {
        waiting = filter.startsWith(PREFIX) ? this.masks[Number(filter.slice(PREFIX.length))] : undefined;
        if (!waiting) native.set!.call(context, filter);
      },
    });
    const drawImage = context.drawImage as (...args: unknown[]) => void;
    context.drawImage = (...args: unknown[]) => {
      const mask = waiting;
      waiting = undefined;
      const [picture, x, y, width, height, ...place] = args as [OffscreenCanvas, ...number[]];
      if (!mask || place.length === 0) return drawImage.apply(context, args);
      drawImage.call(context, stencilOf(picture, [x!, y!, width!, height!], mask), 0, 0, width, height, ...place);
    };
  }
}

function stencilOf(picture: OffscreenCanvas, [x, y, width, height]: number[], mask: SoftMask): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width!, height!);
  const context = canvas.getContext("2d", { willReadFrequently: true })!;
  context.drawImage(picture, -x!, -y!);
  const pixels = context.getImageData(0, 0, width!, height!);
  const { data } = pixels;
  for (let i = 0; i < data.length; i += 4) {
    const light = 0.3 * data[i]! + 0.59 * data[i + 1]! + 0.11 * data[i + 2]!;
    const level = mask.ofLight ? Math.round((light * data[i + 3]!) / 255) : data[i + 3]!;
    data[i + 3] = mask.map ? mask.map[level]! : level;
  }
  context.putImageData(pixels, 0, 0);
  return canvas;
}

function filterFactoryFor(nameOf: (mask: SoftMask) => string) {
  return class WorkerFilterFactory {
    private readonly names = new Map<unknown, string>();

    addAlphaFilter(map: TransferMap): string {
      return this.nameFor(map, { ofLight: false, map });
    }

    addLuminosityFilter(map: TransferMap): string {
      return this.nameFor(map ?? "light", { ofLight: true, map });
    }

    // Colours of printers, and of systems with high contrast.
    addFilter = () => "none";
    addHCMFilter = () => "none";
    addHighlightHCMFilter = () => "none";
    destroy(): void {}

    private nameFor(key: unknown, mask: SoftMask): string {
      const name = this.names.get(key) ?? nameOf(mask);
      this.names.set(key, name);
      return name;
    }
  };
}
