const EDGE = 100;
/** Pixels for each 10 ms at the edge and beyond it. */
const FASTEST = 20;

/** Scrolls while the pointer is held near the upper or lower edge, also when it rests. */
export class EdgeScrolling {
  private timer: ReturnType<typeof setInterval> | undefined;
  private speed = 0;

  constructor(
    private readonly scroller: HTMLElement,
    /** The page has moved under the pointer. */
    private readonly scrolled: () => unknown,
  ) {}

  follow(clientY: number): void {
    const { top, height } = this.scroller.getBoundingClientRect();
    this.speed = edgeSpeed(clientY - top, height);
    if (this.speed !== 0) this.timer ??= setInterval(() => this.step(), 10);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private step(): void {
    const before = this.scroller.scrollTop;
    this.scroller.scrollTop += this.speed * FASTEST;
    if (this.speed === 0) this.stop();
    else if (this.scroller.scrollTop !== before) this.scrolled();
  }
}

/** From -1, up, to 1, down: it grows over the last stretch before each edge. */
export function edgeSpeed(y: number, height: number): number {
  const nearness = (distance: number) => Math.max(0, Math.min(1, (EDGE - distance) / EDGE));
  return y < height / 2 ? -nearness(y) : nearness(height - y);
}
