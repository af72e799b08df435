const EDGE = 100;
/** Pixels for each 10 ms at the edge and beyond it. */
const FASTEST = 20;

/** Scrolls while the pointer is held near the upper or lower edge, also when it rests. */
export class EdgeScrolling {
  private timer: ReturnType<typeof setInterval> | undefined;
  private step = () => {};

  /** `scrolled`: the page has moved under the pointer. */
  constructor(private readonly scrolled: () => unknown) {}

  follow(scroller: HTMLElement, clientY: number): void {
    const { top, height } = scroller.getBoundingClientRect();
    const speed = edgeSpeed(clientY - top, height);
    this.step = () => {
      const before = scroller.scrollTop;
      scroller.scrollTop += speed * FASTEST;
      if (scroller.scrollTop !== before) this.scrolled();
    };
    if (speed === 0) this.stop();
    else this.timer ??= setInterval(() => this.step(), 10);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }
}

/** From -1, up, to 1, down: it grows over the last stretch before each edge. */
function edgeSpeed(y: number, height: number): number {
  const nearness = (distance: number) => Math.max(0, Math.min(1, (EDGE - distance) / EDGE));
  return y < height / 2 ? -nearness(y) : nearness(height - y);
}
