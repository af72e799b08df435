/**
 * Makes, resizes and empties the offscreen canvases that a PDF library draws on.
 * `canvasFactoryFor` returns a class that holds on to `prepare`. Both `create` and `reset` check
 * the size first and then get their context through `contextOf`, which calls `prepare` before
 * handing it out.
 */
export interface CanvasAndContext {
  canvas: OffscreenCanvas;
  context: OffscreenCanvasRenderingContext2D;
}

/**
 * Canvases on which the library draws parts of a page. It makes the factory itself, from this class. `prepare` gets each
 * context before anything is drawn on it.
 */
export function canvasFactoryFor(prepare: (context: OffscreenCanvasRenderingContext2D) => void) {
  return class WorkerCanvasFactory {
    readonly willReadFrequently: boolean;

    constructor({ enableHWA }: { enableHWA?: boolean } = {}) {
      this.willReadFrequently = enableHWA !== true;
    }

    create(width: number, height: number): CanvasAndContext {
      checkSize(width, height);
      const canvas = new OffscreenCanvas(width, height);
      return { canvas, context: this.contextOf(canvas, "Failed to create worker canvas context.") };
    }

    reset(pair: CanvasAndContext, width: number, height: number): void {
      checkSize(width, height);
      // Setting a size clears the canvas, even if the size is the same. Its context stays the same
      // object, so `prepare` must bear getting one a second time.
      Object.assign(pair.canvas, { width, height });
      pair.context = this.contextOf(pair.canvas, "Failed to reset worker canvas context.");
    }

    destroy({ canvas }: CanvasAndContext): void {
      canvas.width = 0;
      canvas.height = 0;
    }

    private contextOf(canvas: OffscreenCanvas, failure: string): OffscreenCanvasRenderingContext2D {
      const context = canvas.getContext("2d", { willReadFrequently: this.willReadFrequently });
      if (!context) throw new Error(failure);
      prepare(context);
      return context;
    }
  };
}

function checkSize(width: number, height: number): void {
  // The comparison is negated so that NaN is refused too: `NaN <= 0` would be false and let it
  // pass.
  if (!(width > 0 && height > 0)) throw new Error("Invalid canvas size");
}
