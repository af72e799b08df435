/** For a tap, and between two of them. */
const QUICK_MS = 400;
/** Fingers that went further have moved the page. */
export const STILL_PIXELS = 12;

interface Touches {
  since: number;
  most: number;
  hasMoved: boolean;
}

/** Hears when somebody taps twice with several fingers at once. */
export class FingerTaps {
  private touches?: Touches;
  private lastTap?: { fingers: number; time: number };

  constructor(private readonly onDoubleTap: (fingers: number) => void) {}

  onDown(time: number, numFingers: number): void {
    this.touches ??= { since: time, most: 0, hasMoved: false };
    this.touches.most = Math.max(this.touches.most, numFingers);
  }

  onMove(pixels: number): void {
    if (this.touches && pixels > STILL_PIXELS) this.touches.hasMoved = true;
  }

  /** These were no fingers: the hand that writes touches the glass in several places, and often quickly. */
  forget(): void {
    this.touches = undefined;
    this.lastTap = undefined;
  }

  /** No finger is left on the glass. */
  onAllUp(time: number): void {
    const { touches, lastTap } = this;
    this.forget();
    if (!touches || touches.hasMoved || time - touches.since >= QUICK_MS) return;
    if (lastTap && time - lastTap.time < QUICK_MS) {
      if (lastTap.fingers === touches.most) this.onDoubleTap(touches.most);
    } else this.lastTap = { fingers: touches.most, time };
  }
}
