/* Runs in the page. */

export interface PageLook {
  /** Whether each page that can be seen shows something, and whether it is its own picture or a stretched one. */
  look(): { isBlank: boolean; isSharp: boolean; first: number };
  /** Resolves with the milliseconds until all of them are sharp. */
  untilSharp(act: () => unknown, first?: number): Promise<number>;
  blanks: boolean[];
}

declare global {
  var pageLook: PageLook;
}

/** `attribute` holds the number of a page. */
export function installPageLook(attribute: string): void {
  const [width, height] = [40, 50];
  const sample = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
  const showsSomething = (canvas: HTMLCanvasElement) => {
    if (canvas.hidden || canvas.width === 0) return false;
    sample.clearRect(0, 0, width, height);
    sample.drawImage(canvas, 0, 0, width, height);
    const pixels = new Uint32Array(sample.getImageData(0, 0, width, height).data.buffer);
    return pixels.some((pixel) => pixel !== pixels[0]);
  };
  const look = () => {
    const seen = [...document.querySelectorAll(`[${attribute}]`)].filter((page) => {
      const { top, bottom } = page.getBoundingClientRect();
      return bottom > 60 && top < innerHeight - 60;
    });
    const canvases = seen.map((page) => [...page.querySelectorAll("canvas")].filter(showsSomething));
    return {
      isBlank: seen.length === 0 || canvases.some((shown) => shown.length === 0),
      isSharp: seen.length > 0 && canvases.every((shown) => shown.some((one) => !one.matches(".is-placeholder"))),
      first: Math.min(...seen.map((page) => Number(page.getAttribute(attribute)))),
    };
  };
  globalThis.pageLook = {
    look,
    blanks: [],
    async untilSharp(act, first) {
      const startedAt = performance.now();
      await act();
      for (;;) {
        const now = look();
        if (now.isSharp && (first === undefined || Math.abs(now.first - first) <= 1)) break;
        await new Promise(requestAnimationFrame);
      }
      return performance.now() - startedAt;
    },
  };
}
